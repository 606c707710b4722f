/*
 * Sets out as plain data what callers send to and get back from the HTTP calls about customers,
 * their owners and covers, and about institutions with their departments. A key joins method and
 * path; its value holds the body or query, the reply and the refusals by status code. Shapes
 * needed by several entries are built once when the module loads and then shared, so an edit to
 * one reaches each entry that uses it. No call is carried out here: the customer handlers stand in
 * a second object under the same keys, and both are handed to `described` together.
 */
import { wordsOf } from '#db/schema/index.ts';
import { columnsOf, row, typedColumnsOf } from '../contract/rows.ts';
import {
  asOpened,
  type CallShapes,
  cents,
  date,
  flag,
  integer,
  maybe,
  note,
  oneOf,
  orNull,
  refusal,
  text,
  time,
} from '../contract/words.ts';

/**
 * Used by both cover calls, opening and ending, so the two replies stay alike. The row sits under
 * `data`, as the handlers return it.
 */
const cover = { data: row('customer_service_covers') };

/**
 * Claim and transfer answer with these five fields instead of the whole customer. The handler
 * picks the same five by name, so a field added here must be added to that list too. A null
 * `primary_owner_id` means that the customer is in the pool.
 */
const owned = {
  data: { id: text, primary_owner_id: orNull(text), version: integer, updated_at: time, created_by: orNull(text) },
};

/**
 * The history of one customer replies with this row as it is. The list for the whole outlet
 * spreads the table's columns instead, because it adds `customer_name` beside them.
 */
const change = row('customer_owner_history');

/**
 * Recommending, listing, approving and dismissing share this row, so a caller can put the answer
 * to a decision in place of the list entry it already holds.
 */
const recommendation = row('customer_delete_recommendations');

/**
 * Stands at the two calls that first check the caller's book: one customer's owner history and the
 * delete recommendation. The handler throws the same code with `refresh: true`, so code and flag
 * have to be changed in both places.
 */
const NOT_IN_BOOK = refusal('CUSTOMER_COVER_REQUIRED: a Sales Rep neither owns nor covers the customer.', {
  refresh: note(maybe(flag), "the till's book is old"),
});

/**
 * The words come from the schema's own list for `customer_profiles.kind`, so a kind added there is
 * accepted here without an edit. `kind` and `party_type` of the phone check both take it.
 */
const KIND = oneOf(...wordsOf('customer_profiles', 'kind'));

/**
 * The number goes into the note alone and limits nothing by itself. `atMost(200)` reads "at most
 * 200, else 50", while the handler does the bounding with its own 200 and 50; a new maximum needs
 * both edits.
 */
const atMost = (most: number) => ({ limit: note(maybe(integer), `at most ${most}, else 50`) });

/**
 * `satisfies` checks the entries against `CallShapes` yet keeps the exact keys and field types for
 * whoever uses the object. The names after a colon matter as much as the path: handlers read
 * `params.customerId`, `params.coverId` and `params.id`. Where the path has no `:customerId`, as
 * with a new delete recommendation, the customer comes in the body.
 */
export const customerCalls = {
  'POST /sync/customers/check-phone': {
    about: "Whether the outlet's customers leave this phone free.",
    body: {
      store_id: maybe(text),
      phone: text,
      kind: note(maybe(KIND), 'else "person"'),
      party_type: note(maybe(KIND), 'the same'),
      exclude_customer_id: note(maybe(text), 'whose phone it may be'),
    },
    refuses: { 409: 'Another active customer of this kind has it.' },
  },
  'POST /stores/:storeId/customers/:customerId/claim': {
    about: 'Takes a customer of the pool into the own book.',
    reply: owned,
    refuses: { 409: 'CUSTOMER_ALREADY_CLAIMED, or it is the walk-in customer.' },
  },
  'POST /stores/:storeId/customers/:customerId/transfer': {
    about: 'Ends open covers.',
    body: {
      to_owner_id: note(maybe(text), 'else the pool gets the customer'),
      reason: maybe(text),
      loaded: asOpened({ primary_owner_id: orNull(text) }),
    },
    reply: owned,
  },
  'POST /stores/:storeId/customers/:customerId/covers': {
    body: {
      id: note(maybe(text), 'from the device; the same again is the same cover'),
      rep_user_id: text,
      reason: maybe(text),
    },
    reply: cover,
    refuses: { 409: 'OPEN_COVER_EXISTS: this Sales Rep covers the customer already.' },
  },
  'POST /stores/:storeId/customers/:customerId/covers/:coverId/end': {
    about: 'The first end stays.',
    reply: cover,
  },
  'GET /stores/:storeId/customers/:customerId/owner-history': {
    about: 'The latest first.',
    query: atMost(200),
    reply: { data: [change] },
    refuses: { 403: NOT_IN_BOOK },
  },
  'GET /stores/:storeId/customers/owner-history': {
    about: 'Of all customers, the latest first.',
    query: atMost(500),
    reply: { data: [{ ...columnsOf('customer_owner_history'), customer_name: text }] },
  },
  'GET /stores/:storeId/customers/outstanding': {
    about: "Those in the caller's book who owe, the most first.",
    reply: { customers: [{ id: text, name: text, due_cents: cents }] },
  },
  'GET /stores/:storeId/customers/recruiting': {
    about: 'How many customers each colleague has added in a time, and has in the book now.',
    query: {
      month: note(maybe(text), 'YYYY-MM, else this one'),
      from: note(maybe(date), 'instead of a month'),
      to: maybe(date),
    },
    reply: {
      store_pool_owned: note(integer, "in nobody's book"),
      unattributed_created: integer,
      rows: [{ user_id: text, display_name: text, created: integer, owned: integer }],
    },
  },
  'POST /stores/:storeId/customer-delete-recommendations': {
    about: 'While one waits for this customer, it is answered.',
    body: { customer_id: text, reason: note(text, '8 characters or more') },
    reply: { data: recommendation },
    refuses: { 403: NOT_IN_BOOK },
  },
  'GET /stores/:storeId/customer-delete-recommendations': {
    about: 'The latest first.',
    query: { status: note(maybe(oneOf('pending', 'approved', 'dismissed')), 'else "pending"') },
    reply: { data: [recommendation] },
  },
  'POST /stores/:storeId/customer-delete-recommendations/:id/approve': {
    about: 'Deletes the customer.',
    reply: { data: recommendation },
    refuses: { 409: 'CUSTOMER_OWES, DEFAULT_CUSTOMER, or it was dismissed.' },
  },
  'POST /stores/:storeId/customer-delete-recommendations/:id/dismiss': {
    reply: { data: recommendation },
    refuses: { 409: 'It was approved.' },
  },
} satisfies CallShapes;

/**
 * Single institutions are replied as the bare row, unlike the customer calls above, which wrap
 * theirs in `data`. Only the list puts them under `data`.
 */
const institution = row('institutions');

/**
 * Follows the institution's pattern: bare after creating or changing one, under `data` in the
 * list.
 */
const department = row('departments');

/**
 * The two creating calls take an id from the client and are marked `isRepeatable`, which fits
 * their promise that the same id sent again means the same record. Calls that change or delete
 * carry `loaded` instead. In the department settings `loaded` is spread last, so it would win over
 * a column of that name.
 */
export const institutionCalls = {
  'GET /institutions/me': {
    about: 'Those that the outlet serves, by name.',
    query: { store_id: maybe(text), limit: note(maybe(integer), 'at most 500, else 100') },
    reply: { data: [institution] },
  },
  'POST /institutions': {
    body: {
      id: note(maybe(text), 'from the client; the same again is the same institution'),
      name: text,
      slug: note(maybe(text), 'else made from the name'),
      store_id: maybe(text),
    },
    reply: institution,
    refuses: { 409: 'Another one of the business has this slug.' },
    isRepeatable: true,
  },
  'DELETE /institutions/:institutionId': {
    about: 'With its departments.',
    body: { loaded: asOpened() },
    refuses: { 409: 'Customers still stand under it.' },
  },
  'PATCH /institutions/:institutionId/settings': { body: { is_branch: flag, loaded: asOpened() }, reply: institution },
  'PATCH /institutions/:institutionId/minimum-order': {
    body: { minimum_order_cents: cents, loaded: asOpened() },
    reply: institution,
  },
  'PATCH /institutions/:institutionId/notices': {
    body: { notices: orNull(text), loaded: asOpened() },
    reply: institution,
  },
  'GET /institutions/:institutionId/departments': { reply: { data: [department] } },
  'POST /institutions/:institutionId/departments': {
    body: { id: note(maybe(text), 'from the client; the same again is the same department'), name: text },
    reply: department,
    isRepeatable: true,
  },
  'DELETE /institutions/:institutionId/departments/:departmentId': {
    about: 'Its customers stay with the institution.',
    body: { loaded: asOpened() },
  },
  'PATCH /institutions/:institutionId/departments/:departmentId/settings': {
    about: 'Changes what is sent.',
    body: { ...typedColumnsOf('departments'), loaded: asOpened() },
    reply: department,
  },
  'GET /institutions/:institutionId/departments/:departmentId/sms-batches': {
    about: 'The text messages that went to its customers.',
    reply: {
      batches: [
        {
          id: text,
          slot_key: note(text, 'which text of the department, such as "sms_slot_1"'),
          created_at: time,
          hubtel_status: orNull(text),
          content_snapshot: note(text, 'as it was then'),
          requested_count: integer,
          submitted_count: integer,
          failed_count: integer,
        },
      ],
    },
  },
  'GET /institutions/:institutionId/sms-batches/:batchId/recipients': {
    reply: {
      recipients: [
        {
          id: text,
          customer_name: orNull(text),
          recipient_phone: text,
          normalized_phone: orNull(text),
          delivery_state: orNull(text),
          hubtel_status: orNull(text),
          submitted_at: orNull(time),
          status_checked_at: orNull(time),
          delivered_at: orNull(time),
          failed_at: orNull(time),
          error_message: orNull(text),
        },
      ],
    },
  },
} satisfies CallShapes;
