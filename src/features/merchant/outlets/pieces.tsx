/*
 * Building blocks shared by the outlet settings sections: muted hints, titled cards, a read-only
 * wrapper, a gate for failed sources and a foldable list of stores. Sections put the gate around
 * controls and name the sources these depend on; it then renders either the controls or a banner
 * with a retry. The foldable list keeps its own open flag, while the settings themselves arrive as
 * props or children.
 */
import { type ReactNode, useState } from 'react';
import { router } from '#features/shell/navigation.tsx';
import { type OutletSource, SOURCE_NAMES } from '#services/merchant/outlet-config/sources.ts';
import { summarizeAssignedStores } from '#services/merchant/outlet-wizard/options.ts';
import { Banner, Button, Card, Icon, LinkButton, Pressable, Stack, Text, useAction } from '#ui/index.ts';
import styles from './outlets.module.css';

export const Hint = ({ children }: { children: ReactNode }) => (
  <Text as="p" variant="sm" tone="muted">
    {children}
  </Text>
);

/** Where the business's catalogs, warehouses and suppliers are made. The menu's short form leaves it out. */
export const SetupLink = () => (
  <LinkButton onPress={() => router.push('/merchant/merchant-hub/assets')}>Setup</LinkButton>
);

export function SettingsCard({ title, hint, children }: { title: string; hint?: ReactNode; children: ReactNode }) {
  return (
    <Card>
      <Stack gap="lg">
        <div>
          <Text as="h2" variant="lg" weight="bold">
            {title}
          </Text>
          {hint && <Hint>{hint}</Hint>}
        </div>
        {children}
      </Stack>
    </Card>
  );
}

/** Shows settings to those who may not change them. */
export const ReadOnly = ({ when, children }: { when: boolean; children: ReactNode }) => (
  <fieldset disabled={when} className={styles.settings}>
    {children}
  </fieldset>
);

export const ONLY_THE_OWNER_CHANGES = 'You can look at these settings. Only the owner can change them.';

/** A caption over a control that draws none of its own. */
export const Captioned = ({ label, children }: { label: string; children: ReactNode }) => (
  <Stack gap="sm">
    <Text variant="sm" weight="semiBold">
      {label}
    </Text>
    {children}
  </Stack>
);

/**
 * A source that is not in `failed` passes the gate, so one that is still loading is not held back
 * by IfLoaded.
 */
export interface Sources {
  failed: readonly OutletSource[];
  reload(): Promise<void>;
}

/** Controls whose source did not load would show made-up values, so they make way for a retry. */
export function IfLoaded({
  sources,
  needs,
  children,
}: {
  sources: Sources;
  needs: OutletSource[];
  children: ReactNode;
}) {
  // This hook has to stay above the early return, because React needs the same hooks in the same
  // order on every render.
  const retry = useAction(sources.reload);
  // Takes the first failure in the order of `needs`. If a control needs warehouses and assignments
  // and both failed, the banner names warehouses; assignments is named only if it is still failing
  // once warehouses has loaded.
  const missing = needs.find((source) => sources.failed.includes(source));
  if (!missing) return children;
  return (
    <Banner
      tone="warning"
      title={`${SOURCE_NAMES[missing]} could not be loaded`}
      action={<Button size="sm" variant="secondary" title="Try again" loading={retry.busy} onPress={retry.run} />}
    >
      A save leaves this as it is.
    </Banner>
  );
}

interface DisclosureProps {
  names: readonly string[];
  emptyLabel?: string;
  previewCount?: number;
}

export function AssignedStoresDisclosure({ names: all, emptyLabel = 'None assigned', previewCount }: DisclosureProps) {
  const [expanded, setExpanded] = useState(false);
  // An undefined previewCount is passed on as it is, which leaves the number of previewed names to
  // the helper.
  const { names, expandable, previewNames, hiddenCount } = summarizeAssignedStores(all, previewCount);
  // A list with nothing to unfold comes back as plain text without a button. Names A and B give
  // "A, B", and no names at all fall through to emptyLabel.
  if (!expandable) return previewNames.join(', ') || emptyLabel;
  // Unfolded, the names are joined by line breaks, which HTML folds into spaces unless the style
  // preserves them. Keep that in mind when changing the disclosure class.
  return (
    <Pressable
      className={styles.disclosure}
      aria-expanded={expanded}
      aria-label={expanded ? 'Hide assigned stores' : `Show assigned stores, ${hiddenCount} more`}
      onClick={(event) => {
        // Keeps the press from also triggering a pressable row or card that this list may sit in.
        event.stopPropagation();
        setExpanded(!expanded);
      }}
    >
      <Icon name={expanded ? 'chevron-up' : 'chevron-down'} size={16} />
      <span>
        {expanded ? names.join('\n') : previewNames.join(', ')}
        {!expanded && <b>{` +${hiddenCount} more`}</b>}
      </span>
    </Pressable>
  );
}
