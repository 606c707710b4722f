/*
 * Draws one required document with its standing and the actions open to it. The paper is looked up
 * in the shared form by type, and preview, upload and removal all go back through that form, which
 * changes the list and reports failures. Only the question before a removal and the two busy
 * states belong to the row.
 */
import { useState } from 'react';
import { dotted } from '#lib/values.ts';
import { DOCUMENT_LABELS, documentFor } from '#services/outlets/verification/business-papers.ts';
import { Button, ConfirmModal, IconButton, Row, Text, useAction } from '#ui/index.ts';
import type { BusinessVerification } from './use-business-verification.ts';
import styles from './verification.module.css';

interface RowProps {
  /**
   * Serves as the key for the label, for the paper and for the form's list of running uploads.
   */
  docType: string;
  form: BusinessVerification;
}

export function DocumentRow({ docType, form }: RowProps) {
  const paper = documentFor(docType, form.documents);
  const id = paper?.id;
  // An approved business can only preview. Otherwise the paper's own status decides: a rejected
  // one can be removed or replaced at once, an approved one stays, and one with another status
  // must be removed before a new upload.
  const mayChange = form.status !== 'approved';
  const [asking, setAsking] = useState(false);
  const showing = useAction(() => id && form.show(id, paper));
  // form.remove reports its own failure and does not reject, so the question closes in either
  // case, and an error appears in the form.
  const removing = useAction(async () => {
    if (id) await form.remove(id);
    setAsking(false);
  });
  // A paper with an empty status reads as "submitted". Without a paper this stays undefined, and
  // the row says "Not uploaded".
  const standing = paper && dotted(paper.status || 'submitted', paper.original_filename);

  // Removal waits for uploads of any type, while the upload button shows as loading only for its
  // own type.
  return (
    <section className={styles.paper} aria-label={DOCUMENT_LABELS[docType]}>
      <div className={styles.paperText}>
        <Text weight="semiBold">{DOCUMENT_LABELS[docType]}</Text>
        <Text variant="sm" tone={paper?.status === 'rejected' ? 'danger' : 'muted'}>
          {standing ?? 'Not uploaded'}
        </Text>
        {!paper && docType === 'business_registration' && (
          <Text variant="xs" tone="muted">
            Operating permit is accepted instead.
          </Text>
        )}
      </div>
      <Row gap="xs">
        {id && (
          <IconButton
            icon="eye-outline"
            label="Preview document"
            loading={showing.busy}
            disabled={removing.busy}
            onPress={showing.run}
          />
        )}
        {id && mayChange && paper.status !== 'approved' && (
          <IconButton
            icon="trash-outline"
            label="Remove document"
            loading={removing.busy}
            disabled={showing.busy || form.uploading.length > 0}
            onPress={() => setAsking(true)}
          />
        )}
        {mayChange && (!paper || paper.status === 'rejected') && (
          <Button
            variant="secondary"
            icon="cloud-upload-outline"
            title={paper ? 'Re-upload' : 'Upload'}
            loading={form.uploading.includes(docType)}
            disabled={removing.busy}
            onPress={() => form.upload(docType)}
          />
        )}
      </Row>
      <ConfirmModal
        visible={asking}
        icon="trash-outline"
        title="Remove document?"
        message="This removes the uploaded file so you can upload a different one. Review will restart after you submit again."
        confirmText="Remove"
        cancelText="Keep"
        confirmStyle="destructive"
        busy={removing.busy}
        onConfirm={removing.run}
        onCancel={() => setAsking(false)}
      />
    </section>
  );
}
