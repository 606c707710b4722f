/*
 * Shows a page's header actions as a row of buttons or, on a phone, folded into one menu.
 * PageHeaderActions drops the actions that stand in the page there, settles `needsNetwork` into
 * `disabled`, and has overflowItems turn the rest and the export entries into menu items. That
 * list also decides whether there is anything to show. An action with `inPageOnPhone` must be
 * handed to PhoneAction too, or a phone shows it nowhere.
 */
import type { ReactNode } from 'react';
import { sumBy } from '#lib/values.ts';
import { useNetworkStatus } from '#platform/use-network-status.ts';
import { CountBadge } from '../controls/badge.tsx';
import { Button, type PressableProps } from '../controls/button.tsx';
import type { IconName } from '../controls/icon.tsx';
import { IconButton } from '../controls/icon-button.tsx';
import { cx } from '../cx.ts';
import { useResponsive } from '../hooks/use-responsive.ts';
import { AnchoredMenu, type MenuAction } from '../overlays/anchored-menu.tsx';
import styles from './page-header.module.css';
import { Row } from './stack.tsx';

interface Look {
  label: string;
  icon: IconName;
  loading?: boolean;
  /** Switched on. */
  active?: boolean;
  primary?: boolean;
  badgeCount?: number;
}

export interface PageHeaderAction extends Look {
  key: string;
  onPress: () => void;
  disabled?: boolean;
  /** As for a `Button`. */
  needsNetwork?: boolean;
  /** On a phone it stands in the page alone, as its `PhoneAction`. */
  inPageOnPhone?: boolean;
}

export interface PageHeaderExportMenu {
  items: readonly MenuAction[];
  isLoading?: boolean;
  /**
   * Heeded only where the export has a button of its own; the folded phone menu sets this to
   * false.
   */
  runSingleItemDirectly?: boolean;
  /**
   * Goes to the folded phone menu as well, so there it belongs to the whole menu, not to the
   * export alone.
   */
  onOpen?: () => void;
  buttonLabel?: string;
}

interface PageHeaderActionsProps {
  actions?: readonly PageHeaderAction[];
  exportMenu?: PageHeaderExportMenu;
  extra?: ReactNode;
  variant?: 'chrome' | 'icon';
  moreAccessibilityLabel?: string;
}

/**
 * A missing or negative count is zero, so it can't lower the sum on the phone's menu button: 3 and
 * -1 give 3.
 */
const countOf = ({ badgeCount = 0 }: Look): number => Math.max(0, badgeCount);

/**
 * A menu item has no badge, so the count moves into its label: "Orders" with 3 reads "Orders (3)".
 * The `export:` prefix keeps an export's key from clashing with an action of the same key.
 */
function overflowItems(actions: readonly PageHeaderAction[], exportMenu?: PageHeaderExportMenu): MenuAction[] {
  return [
    ...actions.map((action) => ({
      ...action,
      label: countOf(action) > 0 ? `${action.label} (${action.badgeCount})` : action.label,
      disabled: action.disabled || action.loading,
    })),
    ...(exportMenu?.items ?? []).map((item) => ({
      ...item,
      key: `export:${item.key}`,
      icon: item.icon ?? 'download-outline',
      disabled: item.disabled || exportMenu?.isLoading,
    })),
  ];
}

type HeaderButtonProps = Look & PressableProps & { variant: 'chrome' | 'icon'; labelled: boolean };

function HeaderButton({ label, active, primary, badgeCount = 0, variant, labelled, ...button }: HeaderButtonProps) {
  // The count is a description, so the button's accessible name stays the same while the number
  // changes.
  const description = badgeCount > 0 ? String(badgeCount) : undefined;
  // A primary action stays a full Button even in the icon variant; `labelled` is false there, so
  // only `aria-label` names it.
  if (variant === 'icon' && !primary) {
    return (
      <IconButton
        {...button}
        variant="framed"
        label={label}
        aria-description={description}
        title={label}
        iconSize={18}
        pressed={active}
      >
        <CountBadge count={badgeCount} corner="calm" className={styles.count} />
      </IconButton>
    );
  }
  return (
    <Button
      {...button}
      size="chrome"
      className={cx(button.className, active && styles.on)}
      variant={primary ? 'primary' : 'secondary'}
      aria-label={label}
      aria-description={description}
      aria-pressed={active}
    >
      {labelled && label}
      {badgeCount > 0 && <CountBadge count={badgeCount} className={styles.count} />}
    </Button>
  );
}

/** The buttons at the right of a page's title. On a phone, two or more fold into one menu. */
export function PageHeaderActions(props: PageHeaderActionsProps) {
  const { exportMenu, extra, variant = 'chrome', moreAccessibilityLabel = 'More actions' } = props;
  const { isMobile } = useResponsive();
  const { isOnline } = useNetworkStatus();
  // Both `needsNetwork` and `inPageOnPhone` are taken out here, so that row and menu get plain
  // button props and share one `disabled`.
  const actions = (props.actions ?? [])
    .filter(({ inPageOnPhone }) => !(inPageOnPhone && isMobile))
    .map(({ needsNetwork, inPageOnPhone: _, ...action }) => ({
      ...action,
      disabled: action.disabled || (needsNetwork && !isOnline),
    }));
  const items = overflowItems(actions, exportMenu);
  // Counts export items, not the export menu itself: an empty one without actions or `extra` shows
  // nothing, even while it loads.
  if (items.length === 0 && !extra) return null;

  const look = { variant, labelled: variant === 'chrome' && !isMobile };
  // The export menu counts as one, however many items it has: one action beside it makes two and
  // folds, one action alone stays a button. Any `extra` folds too.
  if (isMobile && (extra || actions.length + (exportMenu ? 1 : 0) > 1)) {
    return (
      <AnchoredMenu items={items} runSingleItemDirectly={false} extra={extra} onOpen={exportMenu?.onOpen}>
        <HeaderButton
          {...look}
          label={moreAccessibilityLabel}
          icon="ellipsis-horizontal"
          className={styles.more}
          badgeCount={sumBy(actions, countOf)}
        />
      </AnchoredMenu>
    );
  }
  return (
    <Row justify="flex-end" wrap>
      {actions.map(({ key, ...action }) => (
        <HeaderButton key={key} {...look} {...action} />
      ))}
      {extra}
      {exportMenu && (
        <AnchoredMenu {...exportMenu} disabled={exportMenu.isLoading}>
          <HeaderButton
            {...look}
            label={exportMenu.buttonLabel ?? 'Export'}
            icon="download-outline"
            loading={exportMenu.isLoading}
          />
        </AnchoredMenu>
      )}
    </Row>
  );
}

/** What a page is opened for. A phone's header would fold it away, so there it stands in the page. */
export function PhoneAction({ action }: { action: PageHeaderAction | false | undefined }) {
  const { isMobile } = useResponsive();
  // Takes `false` so that a caller can pass `condition && action`.
  if (!action || !isMobile) return null;
  // Loading, active state and badge are not carried over. `needsNetwork` goes to the Button as it
  // is, while the header settles it beforehand.
  const { label, icon, disabled, needsNetwork, onPress } = action;
  return (
    <Button
      variant="outline"
      fullWidth
      icon={icon}
      title={label}
      disabled={disabled}
      needsNetwork={needsNetwork}
      onPress={onPress}
    />
  );
}
