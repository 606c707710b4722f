// A user's own photo ID, and how many products a personal account may list without one.
import * as v from 'valibot';
import { withTimeoutOr } from '#lib/async.ts';
import { attempt } from '#lib/attempt.ts';
import { SECOND_MS } from '#lib/time.ts';
import { apiClient } from '#services/cloud/api-client.ts';
import { checked, flag, listOf, numericOrNull, textOrNull } from '#services/cloud/reply.ts';
import { type KycUploadOptions, uploadUserIdentityDocument } from './kyc-upload.ts';

export const DEFAULT_PERSONAL_PRODUCT_LIMIT = 10;
/** Adding a product works offline, so a poor line must not hold it up. */
const LIMIT_CHECK_WAIT_MS = 3 * SECOND_MS;

const Document = v.looseObject({ doc_type: v.string(), status: textOrNull, original_filename: textOrNull });

const Summary = v.looseObject({
  account_kind: textOrNull,
  documents: listOf(Document),
  has_photo_id: flag,
  can_add_unlimited_products: flag,
  personal_product_limit: numericOrNull,
});

export const getIdentitySummary = () => checked(Summary, apiClient.get('/auth/identity-summary'));

/**
 * The body refers to the file by the path its upload returned, so this can run only after an
 * upload.
 */
const registerIdentityDocument = (body: {
  doc_type: 'photo_id';
  file_key: string;
  original_filename: string;
  mime_type?: string;
}) => checked(v.looseObject({ document: Document }), apiClient.post('/auth/identity-documents', body));

/**
 * If the upload fails nothing is registered, and if the registration fails the caller gets the
 * error with the file already uploaded. The picked name and type win over those the upload
 * reports.
 */
export async function uploadAndRegisterPhotoId(uri: string, options: KycUploadOptions = {}) {
  const uploaded = await uploadUserIdentityDocument(uri, options);
  const { document } = await registerIdentityDocument({
    doc_type: 'photo_id',
    file_key: uploaded.path,
    original_filename: options.fileName || uploaded.fileName,
    mime_type: options.mimeType || uploaded.mimeType || undefined,
  });
  return document;
}

/** Passes when the summary cannot be read. */
export async function assertCanAddPersonalProduct(
  count: number,
): Promise<{ ok: true } | { ok: false; message: string }> {
  const reading = attempt('[Identity] The product limit was not checked', getIdentitySummary);
  // A reading slower than LIMIT_CHECK_WAIT_MS counts as null, the same as no summary.
  const summary = await withTimeoutOr(reading, LIMIT_CHECK_WAIT_MS, null);
  // With a null summary account_kind reads as undefined, which is not 'personal', so an unread
  // summary leaves through this return too.
  if (summary?.account_kind !== 'personal' || summary.has_photo_id || summary.can_add_unlimited_products)
    return { ok: true };
  // A limit of 0 in the summary is kept, since ?? replaces only null and undefined.
  const limit = summary.personal_product_limit ?? DEFAULT_PERSONAL_PRODUCT_LIMIT;
  // The count is taken before the new product is added: with a limit of 10, a count of 9 still
  // allows the tenth, and 10 is refused.
  if (count < limit) return { ok: true };
  const message = `Personal accounts can list up to ${limit} products without a photo ID. Upload your ID in Settings to add more.`;
  return { ok: false, message };
}
