// Which papers a business must show, and handing one in.
import { type BusinessDocument, registerBusinessDocument } from '#services/cloud/business/profile.ts';
import { type KycUploadOptions, uploadKycDocument } from './kyc-upload.ts';

export const DOCUMENT_LABELS: Record<string, string | undefined> = {
  photo_id: 'Government-issued photo ID',
  business_registration: 'Business registration certificate',
  operating_permit: 'Operating permit / license',
  tin_certificate: 'TIN certificate',
  other: 'Supporting document',
};

export const requiredDocumentTypes = (entityType: string): string[] =>
  entityType === 'business' ? ['photo_id', 'business_registration'] : ['photo_id'];

/** An operating permit stands in for the registration. */
export function documentFor(docType: string, documents: readonly BusinessDocument[]): BusinessDocument | undefined {
  const own = documents.find(({ doc_type }) => doc_type === docType);
  return own ?? (docType === 'business_registration' ? documentFor('operating_permit', documents) : undefined);
}

export const isImageDocument = ({ mime_type, original_filename }: BusinessDocument): boolean =>
  mime_type?.startsWith('image/') || /\.(jpe?g|png|gif|webp|heic|bmp)$/i.test(original_filename ?? '');

export const isKycSubmitted = (status?: string | null): boolean => status === 'approved' || status === 'pending';

interface HandedIn {
  kycStatus: string;
  entityType: string;
  documents: readonly BusinessDocument[];
}

/** A business waits for its review from the first paper on, and the review for the last. */
export const hasHandedInAll = ({ kycStatus, entityType, documents }: HandedIn): boolean =>
  kycStatus === 'approved' ||
  (kycStatus === 'pending' && requiredDocumentTypes(entityType).every((docType) => documentFor(docType, documents)));

/** Registered under the picked name and type, also when a compressed copy was sent. */
export async function submitBusinessDocument(
  businessId: string,
  docType: string,
  uri: string,
  picked: KycUploadOptions,
): Promise<BusinessDocument> {
  const uploaded = await uploadKycDocument(businessId, uri, docType, picked);
  const named = { original_filename: picked.fileName || uploaded.fileName, mime_type: picked.mimeType || null };
  const { document } = await registerBusinessDocument(businessId, {
    doc_type: docType,
    file_key: uploaded.path,
    ...named,
  });
  return {
    id: document.id,
    doc_type: docType,
    status: document.status ?? 'pending',
    original_filename: document.original_filename ?? named.original_filename,
    mime_type: document.mime_type ?? named.mime_type,
  };
}
