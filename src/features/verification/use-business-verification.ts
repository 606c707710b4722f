/*
 * Keeps the state of one business's verification and makes its changes on the server. The profile
 * is the last saved values with the unsaved edits laid over them, so a save can tell what was sent
 * from what was typed since. Saving, uploading, previewing and removing all run through reporting,
 * which turns a failure into one shared error and a toast. Uploads and removals then read the
 * summary again, so that the status and the payout block follow the server.
 */
import { useState } from 'react';
import { useDraft } from '#features/shared/use-draft.ts';
import { attempt } from '#lib/attempt.ts';
import { UserError } from '#lib/user-error.ts';
import { changedFields, errorMessage } from '#lib/values.ts';
import { openSecureAddress } from '#platform/open-address.ts';
import {
  type BusinessDocument,
  type BusinessEntityType,
  type BusinessIdentity,
  deleteBusinessDocument,
  getBusinessDocumentUrl,
  getBusinessKycSummary,
  type KycStatus,
  saveBusinessIdentity,
} from '#services/cloud/business/profile.ts';
import {
  DOCUMENT_LABELS,
  isImageDocument,
  submitBusinessDocument,
} from '#services/outlets/verification/business-papers.ts';
import { showErrorToast, showSuccessToast, useAction, useOnShown } from '#ui/index.ts';
import { withPickedPaper } from './pick-paper.ts';

export interface VerifiedBusiness {
  businessId: string;
  initialEntityType?: BusinessEntityType;
  initialLegalName?: string | null;
  initialTin?: string | null;
  initialKycStatus?: KycStatus;
  initialDocuments?: BusinessDocument[];
  /** After each save, upload and removal. */
  onUpdated?(): void;
}

export function useBusinessVerification({ businessId, onUpdated, ...given }: VerifiedBusiness) {
  const [loaded, setLoaded] = useDraft<BusinessIdentity>({
    entityType: given.initialEntityType ?? 'individual',
    legalName: given.initialLegalName ?? '',
    tin: given.initialTin ?? '',
  });
  // Holds only the fields that were touched: with { tin: 'A1' } here, entityType and legalName
  // still come from loaded.
  const [edits, setEdits] = useState<Partial<BusinessIdentity>>({});
  const profile = { ...loaded, ...edits };
  const [status, setStatus] = useDraft(given.initialKycStatus ?? 'not_started');
  const [documents, setDocuments] = useDraft(given.initialDocuments ?? []);
  const [blocksPayouts, setBlocksPayouts] = useState(false);
  const [uploading, setUploading] = useState<string[]>([]);
  const [preview, setPreview] = useState<{ url: string; title: string }>();
  const [error, setError] = useState<string>();

  // Catches whatever the work throws, so the returned promise does not reject and callers can
  // clean up after it without a try of their own. Each new piece of work clears the previous
  // error.
  async function reporting(failure: string, work: () => Promise<void>): Promise<void> {
    setError(undefined);
    try {
      await work();
    } catch (cause) {
      const message = errorMessage(cause, failure);
      setError(message);
      showErrorToast(message);
    }
  }

  function announce(message: string) {
    showSuccessToast(message);
    onUpdated?.();
  }

  async function refreshSummary() {
    const summary = await getBusinessKycSummary(businessId);
    setBlocksPayouts(summary.blocks_payouts);
    setStatus(summary.kyc_status);
  }

  // A failure of this first read goes to attempt and not to reporting, so it puts no error in the
  // form.
  useOnShown(() => void attempt('[BusinessVerification] The summary was not read', refreshSummary));

  const save = useAction(() =>
    reporting('Failed to save profile', async () => {
      const { entityType, legalName, tin, kycStatus } = await saveBusinessIdentity(businessId, loaded, profile);
      // The server's answer becomes the new base. If 'A1' was sent as the TIN and 'A12' has been
      // typed since, 'A12' stays as an edit, while fields left alone since the press drop out and
      // show the saved value.
      setLoaded({ entityType, legalName, tin });
      // What was typed while it was on its way is not saved yet.
      setEdits((now) => changedFields(edits, now));
      setStatus(kycStatus);
      announce('Business profile saved');
    }),
  );

  async function upload(docType: string) {
    // Works on the current list, as uploads of several types may overlap.
    setUploading((types) => [...types, docType]);
    await reporting('Upload failed', async () => {
      // A name of only spaces counts as missing. The check comes before the dialog, so nobody
      // picks a file in vain.
      if (profile.entityType === 'business' && !profile.legalName.trim())
        throw new UserError('Enter the registered legal name before uploading business documents.');
      // A browser opens the file dialog only just after a press, so it cannot wait for the save.
      const saving = save.run();
      const paper = await withPickedPaper(async (uri, picked) => {
        // The paper is sent only once the save has settled, so the two requests do not overtake
        // each other.
        await saving;
        return submitBusinessDocument(businessId, docType, uri, picked);
      });
      // Closing the dialog leaves the documents and the status as they were; the save that was
      // started still runs its course.
      if (!paper) return;
      // One paper is kept for each type, so uploading a rejected one again replaces it and leaves
      // the others.
      setDocuments((all) => [paper, ...all.filter(({ doc_type }) => doc_type !== docType)]);
      // Shown at once; the summary read next puts the server's own status in its place.
      setStatus('pending');
      await refreshSummary();
      announce('Document submitted for review');
    });
    // Reached after a failure too, since reporting does not throw. Otherwise the row would stay
    // loading and saving would stay disabled.
    setUploading((types) => types.filter((type) => type !== docType));
  }

  const show = (id: string, paper: BusinessDocument) =>
    reporting('Failed to open document', async () => {
      const { url } = await getBusinessDocumentUrl(businessId, id);
      // Only images fit the preview sheet. Other papers, such as a PDF, are opened by their
      // address, and preview stays unset.
      if (!isImageDocument(paper)) return openSecureAddress(url);
      setPreview({ url, title: paper.original_filename || DOCUMENT_LABELS[paper.doc_type] || 'Document' });
    });

  const remove = (id: string) =>
    reporting('Failed to remove document', async () => {
      const { kyc_status } = await deleteBusinessDocument(businessId, id);
      setDocuments((all) => all.filter((paper) => paper.id !== id));
      setStatus(kyc_status);
      await refreshSummary();
      announce('Document removed');
    });

  return {
    profile,
    status,
    documents,
    blocksPayouts,
    uploading,
    preview,
    error,
    save,
    upload,
    show,
    remove,
    // Merges into the latest edits, so two changes in a row both survive, and the later one wins
    // on the same field.
    edit: (changes: Partial<BusinessIdentity>) => setEdits((now) => ({ ...now, ...changes })),
    closePreview: () => setPreview(undefined),
  };
}

export type BusinessVerification = ReturnType<typeof useBusinessVerification>;
