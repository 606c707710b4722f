/*
 * Lets a store's logo and banner be chosen, uploaded and saved. The upload hook hands back a URL
 * for each picture, which goes into a draft, and save sends both draft URLs together. The initial
 * props are the baseline that decides the wording, whether there is a change to save, and whether
 * skipping is offered.
 */
import { useDraft } from '#features/shared/use-draft.ts';
import { SignupPrimaryButton, SignupSection } from '#features/signup/kit/index.ts';
import { errorMessage } from '#lib/values.ts';
import { STORE_BRANDING_CONFIG, saveStoreBranding } from '#services/outlets/branding.ts';
import { useAuthStore } from '#state/auth-store.ts';
import { Button, Icon, Row, Spinner, Stack, StatusBadge, showInfo, Text, useAction } from '#ui/index.ts';
import { useBrandingUpload } from '../use-branding-upload.ts';
import styles from './setup.module.css';

type Kind = 'logo' | 'banner';

const REVIEW = 'You already added these during setup. Review them or swap photos, then continue.';
const INVITE = 'Add a cropped store icon and banner so customers recognize you on the marketplace.';

interface CardProps {
  kind: Kind;
  picture: string | null;
  uploading: boolean;
  disabled: boolean;
  onChoose(): void;
}

function BrandingCard({ kind, picture, uploading, disabled, onChoose }: CardProps) {
  const { title, hint, aspectLabel } = STORE_BRANDING_CONFIG[kind];
  const empty = kind === 'logo' ? <Icon name="storefront-outline" size={32} /> : 'Crop preview — 16:9 banner';
  // Without "as const" the variant would widen to a plain string when spread into the button.
  const button = { variant: 'secondary', disabled } as const;
  return (
    <SignupSection title={title} helper={hint} badge={<StatusBadge label={`${aspectLabel} crop`} />}>
      <Row wrap gap="md" role="group" aria-label={title}>
        <div className={styles.picture} data-kind={kind}>
          {picture ? <img src={picture} alt={title} /> : empty}
          {uploading && (
            <span className={styles.veil}>
              <Spinner />
            </span>
          )}
        </div>
        <Button {...button} title="Choose photo" needsNetwork onPress={onChoose} />
      </Row>
    </SignupSection>
  );
}

interface PickerProps {
  initialLogoUrl?: string | null;
  initialBannerUrl?: string | null;
  onContinue(): void;
  onSkip?(): void;
  showSkip?: boolean;
  /** Inside a step's frame, which has a title of its own. */
  embedded?: boolean;
}

export function StoreBrandingPicker(props: PickerProps) {
  const { onContinue, onSkip, showSkip = true, embedded } = props;
  const storeId = useAuthStore((state) => state.selectedStore?.id);
  // Empty strings become null, so a missing picture has one form in the comparisons below.
  const saved = { logo: props.initialLogoUrl || null, banner: props.initialBannerUrl || null };
  const [urls, setUrls] = useDraft(saved);
  // The updater works from the latest draft and replaces one kind, so a finished logo upload can't
  // undo a banner set in the meantime.
  const { uploading, choose } = useBrandingUpload(storeId ?? '', (kind, url) =>
    setUrls((now) => ({ ...now, [kind]: url })),
  );
  const hasSaved = Boolean(saved.logo || saved.banner);
  // With logo A saved and no banner, adding banner B makes this true, and the button reads "Save
  // changes" and needs the network. An upload that has a preview counts before its URL arrives.
  const changed = urls.logo !== saved.logo || urls.banner !== saved.banner || Boolean(uploading?.preview);

  // The upload hook is given an empty id when no store is selected, so this check keeps an upload
  // from starting without one.
  function pick(kind: Kind): void {
    if (storeId) void choose.run(kind);
    else showInfo('Store unavailable', 'Select a store before uploading branding images.');
  }

  const save = useAction(async () => {
    try {
      // With nothing changed no request is made and the step just continues. After a failure the
      // return skips onContinue, so the user stays here and can press again.
      if (storeId && changed) await saveStoreBranding(storeId, urls.logo, urls.banner);
    } catch (error) {
      return showInfo('Save failed', errorMessage(error, 'Could not save storefront branding.'));
    }
    onContinue();
  });

  // onSkip needs a selected store, but continuing happens either way.
  function skip() {
    if (storeId) onSkip?.();
    onContinue();
  }

  // An upload and a save block each other: while one runs, the photo buttons, save and skip are
  // all disabled.
  const busy = choose.busy || save.busy;
  const keepLabel = changed ? 'Save changes' : 'Continue';
  // Each card prefers the preview of its own upload to the draft URL. Skip depends on the initial
  // pictures, not the draft, so a photo added just now doesn't hide it.
  return (
    <Stack gap="group">
      {(!embedded || hasSaved) && (
        <Stack gap="xs">
          {!embedded && (
            <Text as="h2" variant="lg" weight="bold">
              Storefront branding
            </Text>
          )}
          <Text as="p" variant="sm" tone="muted">
            {hasSaved ? REVIEW : INVITE}
          </Text>
        </Stack>
      )}
      {(['logo', 'banner'] as const).map((kind) => (
        <BrandingCard
          key={kind}
          kind={kind}
          picture={(uploading?.kind === kind && uploading.preview) || urls[kind]}
          uploading={uploading?.kind === kind}
          disabled={busy}
          onChoose={() => pick(kind)}
        />
      ))}
      <Stack>
        <SignupPrimaryButton
          label={hasSaved ? keepLabel : 'Save and continue'}
          needsNetwork={changed}
          loading={save.busy}
          disabled={busy}
          onPress={save.run}
        />
        {showSkip && !hasSaved && (
          <SignupPrimaryButton variant="secondary" label="Skip for now" disabled={busy} onPress={skip} />
        )}
      </Stack>
    </Stack>
  );
}
