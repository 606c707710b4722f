import { useState } from 'react';
import { errorMessage } from '#lib/values.ts';
import { copyText } from '#platform/share.ts';
import {
  type BrandingKind,
  pickStoreBrandingImage,
  STORE_BRANDING_CONFIG,
  uploadStoreBrandingAsset,
} from '#services/outlets/branding.ts';
import {
  Button,
  Choices,
  Icon,
  Row,
  Spinner,
  Stack,
  StatusBadge,
  showErrorToast,
  showInfo,
  showSuccessToast,
  Text,
  TextField,
  useAction,
} from '#ui/index.ts';
import styles from '../outlets.module.css';
import { Captioned, Hint, IfLoaded, SettingsCard, type Sources } from '../pieces.tsx';
import type { FormProps } from '../use-outlet-draft.ts';

interface ImageFieldProps {
  label: string;
  kind: BrandingKind;
  url: string;
  storeId: string;
  onChange(url: string): void;
}

function StorefrontImageField({ label, kind, url, storeId, onChange }: ImageFieldProps) {
  const [uploading, setUploading] = useState<string | null>(null);
  const upload = useAction(async () => {
    try {
      const picked = await pickStoreBrandingImage(kind);
      if (!picked) return;
      setUploading(picked);
      onChange(await uploadStoreBrandingAsset(storeId, kind, picked));
    } catch (error) {
      showInfo('Upload failed', errorMessage(error, 'Could not upload image.'));
    } finally {
      setUploading(null);
    }
  });
  const { aspectLabel, hint } = STORE_BRANDING_CONFIG[kind];
  const shown = uploading ?? url;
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
        {uploading && (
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
          disabled={upload.busy}
          onPress={upload.run}
        />
        {shown && (
          <Button size="sm" variant="ghost" title="Remove" disabled={upload.busy} onPress={() => onChange('')} />
        )}
      </Row>
    </Stack>
  );
}

const IMAGES = [
  ['Logo', 'logo', 'logoUrl'],
  ['Banner', 'banner', 'bannerUrl'],
  ['Placeholder', 'placeholder', 'placeholderUrl'],
] as const;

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

const VISIBILITIES = [
  { id: 'public', label: 'Public', meta: 'Any shopper can find and open this store.' },
  { id: 'ask_access', label: 'Ask for access', meta: 'Shoppers find it, and wait for your approval.' },
  { id: 'hidden', label: 'Hidden', meta: 'Not listed. Only shoppers you approve can open it.' },
] as const;

export function StorefrontSection(props: FormProps & { storeId: string; isOwner: boolean; sources: Sources }) {
  const { form, onChange, isOwner, sources } = props;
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
