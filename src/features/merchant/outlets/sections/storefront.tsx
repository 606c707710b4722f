/*
 * Edits what shoppers see of an outlet: its marketplace visibility, its storefront link and its
 * branding images. Each image field runs its own upload and passes the resulting url to the form
 * through onChange, the same way the visibility choice travels. The link can be read and copied
 * but not edited. Only the visibility choice sits behind the load gate.
 */
import { useBrandingUpload } from '#features/outlets/use-branding-upload.ts';
import { copyText } from '#platform/share.ts';
import { type BrandingKind, STORE_BRANDING_CONFIG } from '#services/outlets/branding.ts';
import {
  Button,
  Choices,
  Icon,
  Row,
  Spinner,
  Stack,
  StatusBadge,
  showErrorToast,
  showSuccessToast,
  Text,
  TextField,
} from '#ui/index.ts';
import styles from '../outlets.module.css';
import { Captioned, Hint, IfLoaded, SettingsCard, type Sources } from '../pieces.tsx';
import type { FormProps } from '../use-outlet-draft.ts';

interface ImageFieldProps {
  label: string;
  kind: BrandingKind;
  /**
   * The image now in the form. Without one, the field shows "No image yet" and its button reads
   * Upload instead of Change.
   */
  url: string;
  storeId: string;
  onChange(url: string): void;
}

function StorefrontImageField({ label, kind, url, storeId, onChange }: ImageFieldProps) {
  // The callback's first argument is ignored, since every field has its own hook and its own
  // onChange and the url can only be meant for this image.
  const { uploading, choose } = useBrandingUpload(storeId, (_, url) => onChange(url));
  const { aspectLabel, hint } = STORE_BRANDING_CONFIG[kind];
  const preview = uploading?.preview;
  // While an upload runs, its preview wins over the form's url, so the new picture already shows
  // beneath the spinner. With url "a.png" and preview "b.png", "b.png" is drawn. Once `uploading`
  // clears, the form's url counts again, which brings the old picture back if no new url arrived.
  const shown = preview ?? url;
  // Both buttons are disabled while `choose` is busy. Otherwise a Remove pressed during an upload
  // could be undone when the upload delivers its url.
  return (
    <Stack gap="sm" role="group" aria-label={label}>
      <Row>
        <Text weight="semiBold">{label}</Text>
        <StatusBadge label={aspectLabel} />
      </Row>
      <Hint>{hint}</Hint>
      <div className={styles.preview} data-kind={kind}>
        {shown ? (
          <img src={shown} alt={label} />
        ) : (
          <>
            <Icon name="image-outline" size={22} />
            <Text variant="xs">No image yet</Text>
          </>
        )}
        {preview && (
          <span className={styles.veil}>
            <Spinner label="Uploading" />
          </span>
        )}
      </div>
      <Row>
        <Button
          size="sm"
          variant="secondary"
          title={shown ? 'Change' : 'Upload'}
          needsNetwork
          disabled={choose.busy}
          onPress={() => choose.run(kind)}
        />
        {shown && (
          <Button size="sm" variant="ghost" title="Remove" disabled={choose.busy} onPress={() => onChange('')} />
        )}
      </Row>
    </Stack>
  );
}

/**
 * Each row ties a caption to the branding kind and to the form field that holds the url. `as
 * const` keeps the field names literal, so form[name] type-checks.
 */
const IMAGES = [
  ['Logo', 'logo', 'logoUrl'],
  ['Banner', 'banner', 'bannerUrl'],
  ['Placeholder', 'placeholder', 'placeholderUrl'],
] as const;

/**
 * Returns a bare array without a wrapper, so the caller decides the layout. The kinds are unique
 * in IMAGES and can serve as keys.
 */
export const BrandingFields = ({ form, onChange, storeId }: FormProps & { storeId: string }) =>
  IMAGES.map(([label, kind, name]) => (
    <StorefrontImageField
      key={kind}
      label={label}
      kind={kind}
      storeId={storeId}
      url={form[name]}
      onChange={(url) => onChange({ [name]: url })}
    />
  ));

/**
 * The ids are the values stored in form.marketplaceVisibility; label and meta are only shown.
 */
const VISIBILITIES = [
  { id: 'public', label: 'Public', meta: 'Any shopper can find and open this store.' },
  { id: 'ask_access', label: 'Ask for access', meta: 'Shoppers find it, and wait for your approval.' },
  { id: 'hidden', label: 'Hidden', meta: 'Not listed. Only shoppers you approve can open it.' },
] as const;

/**
 * isOwner affects the visibility choice and its hint. The link and the images depend neither on it
 * nor on the visibility source, so they remain in place when that source fails to load.
 */
export function StorefrontSection(props: FormProps & { storeId: string; isOwner: boolean; sources: Sources }) {
  const { form, onChange, isOwner, sources } = props;
  // Both handlers are given to a single `then`, so the error toast answers a failed copy and not
  // an error thrown while showing the success toast.
  const copy = () =>
    copyText(form.storefrontUrl).then(
      () => showSuccessToast('Link copied'),
      () => showErrorToast('Could not copy the link.'),
    );
  return (
    <SettingsCard title="Online Storefront" hint="Branding assets and customer-facing store link.">
      <IfLoaded sources={sources} needs={['visibility']}>
        <Captioned label="Marketplace visibility">
          <Choices
            label="Marketplace visibility"
            options={VISIBILITIES}
            disabled={!isOwner}
            value={form.marketplaceVisibility}
            onChange={(marketplaceVisibility) => onChange({ marketplaceVisibility })}
          />
          <Hint>
            {isOwner
              ? 'Only the outlet owner can change this. Save the outlet to apply.'
              : 'Only the outlet owner can change marketplace visibility.'}
          </Hint>
        </Captioned>
      </IfLoaded>
      <TextField
        label="Storefront link"
        readOnly
        selectOnFocus
        style={{ fontFamily: 'monospace' }}
        value={form.storefrontUrl}
        onChange={() => {}}
        suffix={<Button size="sm" variant="ghost" title="Copy" onPress={copy} />}
      />
      <BrandingFields {...props} />
    </SettingsCard>
  );
}
