/*
 * Describes the calls about businesses, their papers, role packs and suppliers as plain data: what
 * goes in, what comes back and which refusals to expect. The route files pass merchantCalls and
 * rolePackCalls to described, together with a handler under the same method and path. Lists of
 * words and columns are drawn from the database schema where it has them, and records such as
 * paper and pack are shared between calls so that their replies agree. The satisfies clauses check
 * the shapes while keeping the exact keys.
 */
import { wordsOf } from '#db/schema/index.ts';
import { columnsOf, row, typedColumnsOf } from '../contract/rows.ts';
import {
  asOpened,
  type CallShapes,
  file,
  flag,
  integer,
  maybe,
  note,
  ONLY_LOCAL,
  oneOf,
  orNull,
  record,
  text,
} from '../contract/words.ts';
import { onceOnly, uploadPermit } from '../media/calls.ts';

/**
 * Used for members of an outlet and for the unassigned alike. When a user has no row, personOf
 * leaves username, phone and email undefined, which is why these are wrapped in maybe.
 */
const PERSON = {
  userId: text,
  username: maybe(text),
  displayName: orNull(text),
  phone: maybe(text),
  email: maybe(text),
  memberId: text,
  role: text,
};

export const merchantCalls = {
  'GET /merchants/mine': {
    reply: [{ ...columnsOf('merchants'), is_owner: flag, member_role_key: orNull(text) }],
  },
  'GET /merchants/:merchantId/team': {
    about: 'At the outlets where the caller may see the staff.',
    reply: {
      outlets: [
        {
          id: text,
          name: text,
          storeCode: orNull(text),
          members: [{ ...PERSON, storeId: text, status: text, packs: [{ id: text, name: text }] }],
        },
      ],
      unassigned: note([PERSON], 'those who belong to no outlet'),
    },
  },
} satisfies CallShapes;

/**
 * The kinds in doc_type stand again in the body of the call that adds a paper. A new kind has to
 * go into both lists, or one side will not know what the other accepts.
 */
const paper = record('BusinessPaper', {
  id: text,
  doc_type: oneOf('photo_id', 'business_registration', 'operating_permit', 'tin_certificate', 'other'),
  status: text,
  original_filename: orNull(text),
  mime_type: orNull(text),
});

/**
 * Both the kyc call and the removal of a paper reply with this, so a client has the new state
 * after a removal without asking again.
 */
const verification = record('BusinessVerification', {
  kyc_status: oneOf(...wordsOf('merchants', 'kyc_status')),
  blocks_payouts: flag,
  documents: [paper],
});

const VERIFIED = { 409: 'The business is verified.' };

/**
 * A paper takes three steps: imagekit-auth signs the upload, the upload stores the file, and the
 * POST to documents then names its place as file_key.
 */
export const verificationCalls = {
  'GET /merchants/:merchantId': { reply: { merchant: row('merchants'), documents: [paper] } },
  'PATCH /merchants/:merchantId': {
    body: {
      name: maybe(text),
      entity_type: maybe(oneOf(...wordsOf('merchants', 'entity_type'))),
      legal_name: maybe(text),
      tin: maybe(text),
      loaded: asOpened(),
    },
    reply: row('merchants'),
    refuses: { 409: 'The business is verified, and only its name can be changed.' },
  },
  'GET /merchants/:merchantId/kyc': { reply: verification },
  'GET /merchants/:merchantId/imagekit-auth': {
    about: 'Signs an upload of a business paper.',
    query: onceOnly,
    reply: uploadPermit,
  },
  'POST /merchants/:merchantId/documents': {
    about: 'Replaces the paper of this kind. With the first one the business waits for its verification.',
    body: {
      doc_type: oneOf('photo_id', 'business_registration', 'operating_permit', 'tin_certificate', 'other'),
      file_key: note(text, 'where the upload put it'),
      original_filename: maybe(text),
      mime_type: maybe(text),
    },
    reply: { document: paper },
    refuses: VERIFIED,
  },
  'DELETE /merchants/:merchantId/documents/:documentId': {
    reply: verification,
    refuses: { 409: 'The business or the paper is verified.' },
  },
  'GET /merchants/:merchantId/documents/:documentId/url': { reply: { url: note(text, 'for 5 minutes') } },
  'GET /media/papers': {
    about: `The paper to which such an address leads. ${ONLY_LOCAL}`,
    query: { pass: text },
    reply: file('*/*'),
  },
} satisfies CallShapes;

/**
 * For a role this speaks of its own rights, for a pack of the rights of its roles together. A pack
 * with two roles is not grantable if the caller lacks a right from either one.
 */
const grantable = note(flag, 'the caller may give it to somebody');

const pack = record('RolePack', {
  id: text,
  name: text,
  description: orNull(text),
  grantable,
  items: [{ role_id: text, role_key: text, display_name: text }],
});

/**
 * The minimum is kept by microRoleIds in role-packs.ts, which refuses an empty list after
 * duplicates are gone.
 */
const roleIds = note([text], 'micro-roles, at least one');

/**
 * Belongs to the two calls that can put roles into a pack. Renaming a pack gives nobody a right,
 * so its PATCH does not list this refusal.
 */
const LACKS = { 403: 'The caller lacks a right that it would give.' };

export const rolePackCalls = {
  'GET /merchants/:merchantId/roles': {
    reply: {
      roles: [
        {
          id: text,
          role_key: text,
          display_name: text,
          role_kind: oneOf(...wordsOf('role_definitions', 'role_kind')),
          sort_order: integer,
          grantable,
        },
      ],
    },
  },
  'GET /merchants/:merchantId/role-packs': { reply: { packs: [pack] } },
  'POST /merchants/:merchantId/role-packs': {
    isRepeatable: true,
    body: {
      id: note(maybe(text), 'from the client; the same again is the same pack'),
      name: text,
      description: maybe(text),
      role_ids: roleIds,
    },
    reply: { pack },
    refuses: LACKS,
  },
  'PATCH /merchants/:merchantId/role-packs/:packId': {
    body: { name: maybe(text), description: maybe(text), loaded: asOpened() },
    reply: { pack },
  },
  'PUT /merchants/:merchantId/role-packs/:packId/items': {
    body: { role_ids: roleIds, loaded: asOpened({ role_ids: [text] }) },
    reply: { pack },
    refuses: LACKS,
  },
  'DELETE /merchants/:merchantId/role-packs/:packId': { about: 'Its members lose what it gave them.' },
} satisfies CallShapes;

const supplier = record('Supplier', {
  ...columnsOf('suppliers', 'merchant_id', 'version', 'updated_at', 'deleted_at'),
  assigned_stores: [{ id: text, name: text }],
});

/**
 * In the POST body, id and name come after the spread, so they override whatever the spread holds
 * under those keys. With use_existing, values that the known supplier has are kept: a contact
 * "Esi" stays although the form says "Yaw", while a missing phone is filled in. Without it, the
 * known name leads to the 409.
 */
export const supplierCalls = {
  'GET /merchants/:merchantId/suppliers': { reply: [supplier] },
  'POST /merchants/:merchantId/suppliers': {
    about: 'The outlet that is named, or the only one there is, has it in its list at once.',
    isRepeatable: true,
    body: {
      ...typedColumnsOf('suppliers'),
      id: note(maybe(text), 'from the client; the same again is the same supplier'),
      name: text,
      store_id: maybe(text),
      use_existing: note(maybe(flag), 'takes the supplier of this name, if there is one, and fills in what they lack'),
    },
    reply: supplier,
    refuses: { 409: 'SUPPLIER_EXISTS: There is one of this name.' },
  },
  'PATCH /merchants/:merchantId/suppliers/:id': {
    body: { ...typedColumnsOf('suppliers'), loaded: asOpened() },
    reply: supplier,
  },
  'DELETE /merchants/:merchantId/suppliers/:id': { about: 'Old receipts keep it.', body: { loaded: asOpened() } },
} satisfies CallShapes;
