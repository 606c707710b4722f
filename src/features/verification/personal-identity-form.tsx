/*
 * Shows whether a photo ID is on file and lets the user upload or replace it. The identity summary
 * supplies the badge, the file name, the product limit and the wording. An upload goes through the
 * file picker to the service, then the summary is read again, so what is drawn comes from the
 * server's record and not from a local guess.
 */
import { useState } from 'react';
import { useCloudQuery } from '#features/shared/use-cloud-query.ts';
import { SignupSection } from '#features/signup/kit/controls.tsx';
import { errorMessage } from '#lib/values.ts';
import { kycStatusLabel, kycStatusTone } from '#services/merchant/identity.ts';
import { identitySummaryQuery } from '#services/outlets/setup/queries.ts';
import { DOCUMENT_LABELS } from '#services/outlets/verification/business-papers.ts';
import { DEFAULT_PERSONAL_PRODUCT_LIMIT, uploadAndRegisterPhotoId } from '#services/outlets/verification/identity.ts';
import {
  Banner,
  Button,
  Icon,
  Placeholder,
  ReadNotice,
  StatusBadge,
  showErrorToast,
  showSuccessToast,
  Text,
  useAction,
} from '#ui/index.ts';
import { withPickedPaper } from './pick-paper.ts';
import styles from './verification.module.css';

/**
 * compact shortens the title to "Status" and leaves out the purpose line; the badge, the footnote
 * and the upload stay.
 */
export function PersonalIdentityForm({ compact, onUpdated }: { compact?: boolean; onUpdated?(): void }) {
  const identity = useCloudQuery(identitySummaryQuery, {});
  const [failure, setFailure] = useState<string>();
  const upload = useAction(async () => {
    setFailure(undefined);
    try {
      // Null means the dialog was closed without a choice. That is no failure, so nothing is read
      // again or announced, though an earlier error is already cleared.
      if (!(await withPickedPaper(uploadAndRegisterPhotoId))) return;
      // Read again before the toast and onUpdated, so that the summary is asked for anew before
      // anyone is told of the upload.
      await identity.reload();
      showSuccessToast('Photo ID submitted for review');
      onUpdated?.();
    } catch (error) {
      // Kept in the form as well as in the toast, as the toast goes away by itself.
      const message = errorMessage(error, 'Upload failed');
      setFailure(message);
      showErrorToast(message);
    }
  });

  if (identity.loading) return <Placeholder of="form" />;

  const summary = identity.data;
  const photoId = summary?.documents.find(({ doc_type }) => doc_type === 'photo_id');
  // Without a photo ID the status is undefined. The badge goes by the tone: a neutral one reads
  // "Not uploaded", and others get the status label.
  const tone = kycStatusTone(photoId?.status);
  // Unread is not "Not uploaded".
  const badge = summary && (
    <StatusBadge tone={tone} label={tone === 'neutral' ? 'Not uploaded' : kycStatusLabel(photoId?.status)} />
  );
  // Only a missing limit takes the default; a limit of 0 from the server is kept.
  const limit = summary?.personal_product_limit ?? DEFAULT_PERSONAL_PRODUCT_LIMIT;
  const purpose =
    summary?.account_kind === 'business'
      ? 'Required before selling online, along with business documents.'
      : `Required after ${limit} products if you have not uploaded it yet.`;
  // True only when the summary says so. While it is unread the footnote stays away, though the
  // purpose line already uses the default limit.
  const isLimited = summary?.account_kind === 'personal' && !summary.has_photo_id;

  return (
    <SignupSection
      title={compact ? 'Status' : 'Photo ID'}
      helper={!compact && purpose}
      badge={badge}
      footnote={isLimited && `You can add up to ${limit} products before uploading your ID.`}
    >
      <ReadNotice of={identity} />
      {failure && <Banner tone="danger">{failure}</Banner>}
      <div className={styles.paper}>
        <Icon name="id-card-outline" size={28} />
        <div className={styles.paperText}>
          <Text weight="semiBold">{DOCUMENT_LABELS.photo_id}</Text>
          <Text variant="sm" tone="muted">
            {photoId?.original_filename || "Passport, national ID, or driver's license."}
          </Text>
        </div>
        <Button
          variant={photoId ? 'secondary' : 'primary'}
          title={photoId ? 'Replace photo ID' : 'Upload photo ID'}
          needsNetwork
          loading={upload.busy}
          onPress={upload.run}
        />
      </div>
    </SignupSection>
  );
}
