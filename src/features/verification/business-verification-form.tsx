/*
 * Draws the verification of a business: its profile, the papers it needs and a preview of an
 * uploaded image. All state and every request live in useBusinessVerification, whose result is
 * handed whole to the profile fields and to each document row, so they share one status, one list
 * of uploads and one error. The verification status decides which parts appear. Screens that
 * already hold a business record turn it into starting props with startingFrom.
 */
import { SignupPrimaryButton, SignupSection } from '#features/signup/kit/controls.tsx';
import type { extractBusinessProfileState } from '#services/cloud/business/profile.ts';
import { kycStatusLabel, kycStatusTone } from '#services/merchant/identity.ts';
import { documentFor, isKycSubmitted, requiredDocumentTypes } from '#services/outlets/verification/business-papers.ts';
import { Banner, Button, Segmented, Sheet, Stack, StatusBadge, Text, TextField } from '#ui/index.ts';
import { DocumentRow } from './document-row.tsx';
import {
  type BusinessVerification,
  useBusinessVerification,
  type VerifiedBusiness,
} from './use-business-verification.ts';
import styles from './verification.module.css';

/**
 * The ids are the values kept in profile.entityType. "as const" keeps them literal, so that edit
 * accepts what the control reports.
 */
const ENTITY_TYPES = [
  { id: 'individual', label: 'Individual' },
  { id: 'business', label: 'Registered business' },
] as const;

/** The form's starting values. */
export const startingFrom = (business: ReturnType<typeof extractBusinessProfileState>) => ({
  businessName: business.businessName,
  initialEntityType: business.entityType,
  initialLegalName: business.legalName,
  initialTin: business.tin,
  initialKycStatus: business.kycStatus,
  initialDocuments: business.documents,
});

/**
 * Each change goes into the form's edits and reaches the server with a save. Choosing "Individual"
 * hides the legal name but does not clear it, so it is back when "Registered business" is chosen
 * again. Saving by hand is disabled during an upload, since upload starts a save itself.
 */
function ProfileFields({ form: { profile, edit, save, uploading } }: { form: BusinessVerification }) {
  return (
    <SignupSection title="Entity type">
      <Segmented
        fullWidth
        label="Entity type"
        options={ENTITY_TYPES}
        value={profile.entityType}
        onChange={(entityType) => edit({ entityType })}
      />
      {profile.entityType === 'business' && (
        <TextField
          label="Legal business name"
          placeholder="As shown on registration"
          autoCapitalize="words"
          value={profile.legalName}
          onChange={(legalName) => edit({ legalName })}
        />
      )}
      <TextField
        label="TIN (optional)"
        placeholder="Tax identification number"
        autoCapitalize="characters"
        value={profile.tin}
        onChange={(tin) => edit({ tin })}
      />
      <Button
        variant="secondary"
        title="Save profile"
        loading={save.busy}
        disabled={uploading.length > 0}
        onPress={save.run}
      />
    </SignupSection>
  );
}

/**
 * Extends the hook's own input, so that the component can pass its props on whole; the hook does
 * not read the fields added here.
 */
interface FormProps extends VerifiedBusiness {
  businessName?: string;
  /** Without the title row. */
  compact?: boolean;
  /**
   * Has an effect only together with onSkip; with just one of them there is no skip button.
   */
  showSkip?: boolean;
  onSkip?(): void;
}

export function BusinessVerificationForm(props: FormProps) {
  const { businessName, compact, showSkip, onSkip } = props;
  const form = useBusinessVerification(props);
  const { status, preview } = form;
  // Follows the profile with its unsaved edits, so the list of papers changes as soon as another
  // entity type is chosen, before any save.
  const required = requiredDocumentTypes(form.profile.entityType);
  const badge = <StatusBadge label={kycStatusLabel(status)} tone={kycStatusTone(status)} />;

  // Who is verified has nothing to send any more.
  const papers = status === 'approved' ? required.filter((docType) => documentFor(docType, form.documents)) : required;

  // With two papers required and one on file, an approved business sees one row, and any other
  // status sees both. An approved business with none on file gets no documents section at all.
  // While the status is pending, the banner speaks of a review only if each required type has a
  // paper; with one of two it asks for the rest.
  return (
    <Stack gap="group">
      {!compact && <SignupSection title="Identity verification" helper={businessName} badge={badge} />}
      {form.blocksPayouts && status !== 'approved' && (
        <Text as="p" variant="sm" tone="warning">
          Verification is required before payouts and marketplace go-live.
        </Text>
      )}
      {!isKycSubmitted(status) && <ProfileFields form={form} />}
      {papers.length > 0 && (
        <SignupSection title="Required documents">
          {papers.map((docType) => (
            <DocumentRow key={docType} docType={docType} form={form} />
          ))}
          {status === 'pending' && (
            <Banner>
              {required.every((docType) => documentFor(docType, form.documents))
                ? 'Your documents are being reviewed. You can continue using POS while you wait.'
                : 'Upload the remaining documents below. Review starts once everything required is submitted.'}
            </Banner>
          )}
          {status === 'rejected' && (
            <Banner tone="warning">
              One or more documents were rejected. Update your profile if needed and re-upload.
            </Banner>
          )}
          {form.error && <Banner tone="danger">{form.error}</Banner>}
        </SignupSection>
      )}
      {showSkip && onSkip && <SignupPrimaryButton variant="secondary" label="Skip for now" onPress={onSkip} />}
      <Sheet
        visible={preview !== undefined}
        title={<Text lines={1}>{preview?.title ?? 'Document'}</Text>}
        closeLabel="Close preview"
        width={720}
        onClose={form.closePreview}
      >
        {preview && <img className={styles.preview} src={preview.url} alt={preview.title} />}
      </Sheet>
    </Stack>
  );
}
