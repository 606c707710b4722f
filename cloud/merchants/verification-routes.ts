// A business's legal identity and the papers that prove it. Nobody reviews them here: they stay pending.
import { wordsOf } from '#db/schema/index.ts';
import { MINUTE_MS } from '#lib/time.ts';
import type { Right } from '#lib/trade/people/rights.ts';
import { firstText } from '#lib/values.ts';
import { type Call, described, open, type Route } from '../core/call.ts';
import type { Cloud } from '../core/cloud.ts';
import { pick, pickTyped, requireOneOf, requireText } from '../core/input.ts';
import { conflict, found, invalid } from '../core/refusal.ts';
import { create, remove, save } from '../core/rows.ts';
import { readToken, signToken } from '../core/signing.ts';
import type { Row } from '../core/tables.ts';
import { wire } from '../core/wire.ts';
import { admitToBusiness } from '../devices/admission.ts';
import { servePaper, uploadPermit } from '../media/files.ts';
import { businessActorOf } from '../members/access.ts';
import { verificationCalls } from './calls.ts';

const DOC_TYPES = ['photo_id', 'business_registration', 'operating_permit', 'tin_certificate', 'other'];
/**
 * What clients learn about a paper. The file key is not among these fields; a client that wants
 * the file asks the url route by document id.
 */
const DOCUMENT_FIELDS = ['id', 'doc_type', 'status', 'original_filename', 'mime_type'];
const LINK_LIFE_MS = 5 * MINUTE_MS;

/**
 * The row that forMerchant has already looked up, so an answer can use it without another query or
 * another check of access.
 */
interface MerchantCall extends Call {
  merchant: Row<'merchants'>;
}

/** The owner has every right, also while the business has no outlet yet. */
const forMerchant = (right: Right, answer: (call: MerchantCall) => unknown): Route => ({
  right: [right],
  answer(call) {
    const { cloud, caller, params } = call;
    const merchant = found(cloud.db.get('merchants', params.merchantId), 'Business');
    // Neither result is used, so these calls can stop a request only by throwing. They must stay
    // ahead of answer, which may write at once.
    if (merchant.owner_user_id === caller.userId) admitToBusiness(cloud, merchant.id, caller.deviceId);
    else businessActorOf(call, merchant.id, right);
    return answer({ ...call, merchant });
  },
});

const papersOf = (cloud: Cloud, merchant_id: string) => cloud.db.where('business_documents', { merchant_id }).reverse();

/**
 * Searching by business as well as id keeps the paper of another business from being found through
 * this one's path.
 */
const paperOf = ({ cloud, params }: Call, merchant_id: string) =>
  found(cloud.db.find('business_documents', { id: params.documentId, merchant_id }), 'Document');

/**
 * Any status but 'approved' blocks payouts, so a business that has not started is held back like
 * one that was rejected.
 */
const summaryOf = (cloud: Cloud, { id, kyc_status }: Row<'merchants'>) => ({
  kyc_status,
  blocks_payouts: kyc_status !== 'approved',
  documents: papersOf(cloud, id).map((paper) => pick(paper, DOCUMENT_FIELDS)),
});

/**
 * Call it before the first write: an approved business keeps the identity and papers it was
 * approved with.
 */
function assertOpen({ kyc_status }: Row<'merchants'>): void {
  if (kyc_status === 'approved') throw conflict('This business is verified. Contact support to change its details.');
}

/**
 * Reads the papers anew, so call it after they have changed. One rejected paper among three makes
 * the whole business 'rejected'; with none rejected it is 'pending'. The first submission time is
 * kept through later uploads, and cleared once no paper is left. The saved row is returned because
 * the one passed in still has the old status.
 */
function settleStatus(cloud: Cloud, merchant: Row<'merchants'>) {
  const papers = papersOf(cloud, merchant.id);
  if (papers.length === 0)
    return save(cloud, 'merchants', { id: merchant.id, kyc_status: 'not_started', kyc_submitted_at: null });
  return save(cloud, 'merchants', {
    id: merchant.id,
    kyc_status: papers.some(({ status }) => status === 'rejected') ? 'rejected' : 'pending',
    kyc_submitted_at: merchant.kyc_submitted_at ?? cloud.nowIso(),
  });
}

export const verificationRoutes = described(verificationCalls, {
  'GET /merchants/:merchantId': forMerchant('store_profile:read', (call) => {
    const { merchant } = call;
    return {
      merchant: wire(call.cloud.db, 'merchants', merchant),
      documents: summaryOf(call.cloud, merchant).documents,
    };
  }),

  'PATCH /merchants/:merchantId': forMerchant('settings:update', (call) => {
    const { cloud, body, merchant } = call;
    const identity = pickTyped(body, ['legal_name', 'tin']);
    if (body.entity_type !== undefined)
      identity.entity_type = requireOneOf(body, 'entity_type', wordsOf('merchants', 'entity_type'));
    // A verified business can still change its display name: a body with nothing but a name leaves
    // identity empty and skips the check, while one that also has a tin is refused as a whole.
    if (Object.keys(identity).length > 0) assertOpen(merchant);
    const name = body.name === undefined ? undefined : requireText(body, 'name', 1, 255);
    return wire(cloud.db, 'merchants', save(cloud, 'merchants', { ...identity, name, id: merchant.id }));
  }),

  'GET /merchants/:merchantId/kyc': forMerchant('store_profile:read', ({ cloud, merchant }) =>
    summaryOf(cloud, merchant),
  ),

  'GET /merchants/:merchantId/imagekit-auth': forMerchant('settings:update', (call) =>
    uploadPermit(call, `/merchants/${call.merchant.id}`),
  ),

  'POST /merchants/:merchantId/documents': forMerchant('settings:update', (call) => {
    const { cloud, body, merchant } = call;
    assertOpen(merchant);
    // Doubles as the filter for what this upload replaces, so a business has one paper of a type
    // at a time. A second 'other' takes the place of the first.
    const kind = { merchant_id: merchant.id, doc_type: requireOneOf(body, 'doc_type', DOC_TYPES) };
    // The key has to lie in the folder that the imagekit-auth route gives its upload permit for.
    const file_key = requireText(body, 'file_key');
    // Otherwise a business could name another's file, and then ask for its address.
    if (!file_key.startsWith(`/merchants/${merchant.id}/`) || !cloud.db.get('media_files', file_key))
      throw invalid('file_key', 'This file was not uploaded for this business.');
    // The same upload may be sent twice. Without this comparison the second request would delete
    // the file that its own new row points to.
    for (const earlier of cloud.db.where('business_documents', kind)) {
      if (earlier.file_key !== file_key) remove(cloud, 'media_files', { id: earlier.file_key });
    }
    // Comes after the loop, which still needs these rows to know the file keys.
    remove(cloud, 'business_documents', kind);
    const paper = create(cloud, 'business_documents', {
      ...pickTyped(body, ['original_filename', 'mime_type']),
      ...kind,
      file_key,
    });
    settleStatus(cloud, merchant);
    return { document: pick(paper, DOCUMENT_FIELDS) };
  }),

  'DELETE /merchants/:merchantId/documents/:documentId': forMerchant('settings:update', (call) => {
    const { cloud, merchant } = call;
    assertOpen(merchant);
    // The file key is read before the row goes, as nothing else here leads to the file. An
    // approved paper stays even while the business as a whole is not yet approved.
    const { id, status, file_key } = paperOf(call, merchant.id);
    if (status === 'approved') throw conflict('An approved document cannot be removed.');
    remove(cloud, 'business_documents', { id });
    remove(cloud, 'media_files', { id: file_key });
    return summaryOf(cloud, settleStatus(cloud, merchant));
  }),

  'GET /merchants/:merchantId/documents/:documentId/url': forMerchant('settings:update', (call) => {
    const { cloud, merchant } = call;
    const { file_key } = paperOf(call, merchant.id);
    // The pass carries the file key and its own end: one signed at 12:00 ends at 12:05. The open
    // papers route asks for no sign-in and reads the key from the pass, so the word 'paper' must
    // be the same in both places.
    const pass = signToken(cloud, 'paper', { file_key }, cloud.now() + LINK_LIFE_MS);
    // Drops the 'imagekit.' label from the host, so the link leads to the papers route and not to
    // the media host itself.
    return { url: new URL(`papers?pass=${pass}`, cloud.mediaUrl.replace('//imagekit.', '//')).href };
  }),

  'GET /media/papers': open(({ cloud, query }) =>
    servePaper(cloud, firstText(readToken(cloud, 'paper', query.pass)?.file_key)),
  ),
});
