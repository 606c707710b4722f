// Adding, editing and removing a customer. All of it works offline.

import { withLocalDb } from '#db/connection.ts';
import { getRow, insertRow, updateRow } from '#db/rows.ts';
import { enteredRow } from '#db/schema/coerce.ts';
import { PHONE_COLUMNS } from '#db/schema/customer-phones.ts';
import { type EnteredColumn, enteredColumns, type Row } from '#db/schema/index.ts';
import { withDbTransaction, withSavepoint } from '#db/transaction.ts';
import type { LocalDb } from '#db/types.ts';
import { attempt } from '#lib/attempt.ts';
import { wholeCents } from '#lib/money.ts';
import { newOutletId } from '#lib/outlet-ids.ts';
import { nowIso } from '#lib/time.ts';
import { mayStillClearSql } from '#lib/trade/money/ledger-rows.ts';
import { UNDONE } from '#lib/trade/orders/called-off.ts';
import { OPEN_STAGES } from '#lib/trade/orders/fulfillment-stage.ts';
import { formatPhoneForStorage } from '#lib/trade/people/phone-keys.ts';
import { UserError } from '#lib/user-error.ts';
import { pick } from '#lib/values.ts';
import { assertCanMutateOffline } from '#services/auth/session/offline-read-only.ts';
import { editRow, enqueue, enqueueEdit } from '#services/outbox/enqueue.ts';
import { requestSync } from '#services/outbox/triggers.ts';
import { getCustomerById, requireCustomer } from './customer-list.ts';
import {
  type CustomerCandidate,
  checkDuplicateCustomer,
  duplicateError,
  refusePhoneTakenInCloud,
  storeCountryCode,
} from './duplicates.ts';
import type { BusinessTerms, Customer, PartyType } from './types.ts';

export const CUSTOMER_OWED_DELETE_MESSAGE =
  'This customer still owes money. Collect the balance first, or switch them off instead of deleting.';

/**
 * Counted after trimming, so spaces around a name do not use it up.
 */
export const MAX_NAME_LENGTH = 255;
export const NAME_TOO_LONG_MESSAGE = `Customer name is too long (max ${MAX_NAME_LENGTH} characters)`;

type Text = string | null;

type Entered = Partial<Pick<Row<'customers'>, EnteredColumn<'customers'>>>;

/**
 * The two omitted columns get narrower or wider types than the table gives them: party_type here,
 * is_active only where an existing customer is changed.
 */
interface CustomerFields extends Omit<Entered, 'party_type' | 'is_active'>, BusinessTerms {
  party_type?: PartyType;
}

export interface NewCustomer extends CustomerFields {
  store_id: string;
  name: string;
  created_by?: Text;
  primary_owner_id?: Text;
  profile_id?: Text;
  // For the profile that the cloud keeps of a business.
  kind?: 'business';
  owner_profile_id?: Text;
  owner_name?: Text;
}

/** A field that is absent stays as it is. */
export interface CustomerChanges extends CustomerFields {
  is_active?: boolean | number;
}

type Organisation = Pick<Customer, 'party_type' | 'institution_id' | 'employer_institution_id' | 'department_id'>;

/**
 * An undefined name passes, because an edit that does not mention the name leaves it alone.
 */
function assertNamed(name: string | undefined): void {
  if (name?.trim() === '') throw new UserError('Customer name cannot be empty');
  if (name && name.trim().length > MAX_NAME_LENGTH) throw new UserError(NAME_TOO_LONG_MESSAGE);
}

/** Each party type keeps only the links that it can have. */
export function organisationOf(fields: Partial<Organisation>): Organisation {
  // A missing type counts as a person. A link survives only under the type it belongs to, and an
  // empty id becomes null, so changing the type clears the links of the old one.
  const party_type = fields.party_type || 'person';
  const linkOf = (type: PartyType, id?: Text) => (party_type === type && id) || null;
  const institution_id = linkOf('institution', fields.institution_id);
  if (party_type === 'institution' && !institution_id) {
    throw new UserError('Business client customers require an institution.');
  }
  return {
    party_type,
    institution_id,
    employer_institution_id: linkOf('person', fields.employer_institution_id),
    department_id: linkOf('person', fields.department_id),
  };
}

/**
 * The given columns as they are stored. A pin is both numbers or neither. Phone numbers that were typed in a country get
 * their one spelling.
 */
export function customerColumns(fields: object, country?: string): Partial<Row<'customers'>> {
  const columns = enteredRow('customers', fields);
  // Without a country the numbers stay as given, since a local number cannot be completed. Empty
  // ones are skipped, and one that formats to nothing is stored as null.
  for (const column of country ? PHONE_COLUMNS : []) {
    if (columns[column]) columns[column] = formatPhoneForStorage(columns[column], country) || null;
  }
  const pin = [columns.latitude, columns.longitude];
  // Undefined means that the side was not given. With neither side given, the stored pin is left
  // alone; with only latitude 7, both become null. The comparison is with null, not with falsy
  // values, because 0 is a valid coordinate.
  const isHalfPin = pin.some((side) => side !== undefined) && pin.some((side) => side == null);
  return isHalfPin ? { ...columns, latitude: null, longitude: null } : columns;
}

/**
 * The customer's own id goes along so that an edit does not find the customer to be a duplicate of
 * themselves.
 */
async function assertNoDuplicate(storeId: string, candidate: CustomerCandidate, id: string, db: LocalDb) {
  const refusal = await checkDuplicateCustomer(storeId, candidate, id, db);
  if (refusal) throw duplicateError(refusal);
}

const writeCustomer = <T>(label: string, work: (db: LocalDb) => Promise<T>): Promise<T> =>
  withDbTransaction(work, { label });

/**
 * Checks what needs no write first, asks the cloud about the phone, then stores and queues the
 * customer in one transaction, so that neither exists without the other.
 */
export async function createCustomer(input: NewCustomer): Promise<Customer> {
  await assertCanMutateOffline();
  assertNamed(input.name);
  const { store_id, created_by, primary_owner_id, profile_id } = input;
  const id = newOutletId(store_id);
  const now = nowIso();
  // The order of the spreads matters: the organisation's nulls must replace links that were
  // entered but do not fit the party type, and the trimmed name must replace the typed one.
  const row = {
    ...customerColumns(input, await storeCountryCode(store_id)),
    ...organisationOf(input),
    id,
    store_id,
    name: input.name.trim(),
    created_by,
    primary_owner_id,
    profile_id,
    created_at: now,
    updated_at: now,
  };
  // Done before the transaction opens, so that a slow network does not hold up other writes.
  await refusePhoneTakenInCloud(store_id, row);

  return writeCustomer(`createCustomer:${id}`, async (db) => {
    // Checked inside the transaction, so the second of two quick taps already sees the row of the
    // first and is refused.
    await assertNoDuplicate(store_id, row, id, db);
    await insertRow('customers', row, db);
    const customer = await requireCustomer(id, db);
    // The input goes first to carry what the customers table does not hold, such as credit terms
    // and the owner's name. The stored row then replaces the typed spellings, and the two flags go
    // out as booleans.
    const payload = { ...input, ...customer, is_default: false, is_active: true };
    await enqueue({ entityType: 'customers', entityId: id, operation: 'create', payload }, db);
    requestSync(db);
    return customer;
  });
}

const ORGANISATION = ['party_type', 'institution_id', 'employer_institution_id', 'department_id'];

function changedColumns(stored: Customer, changes: CustomerChanges, country: string): Partial<Row<'customers'>> {
  const columns = customerColumns(changes, country);
  // Worked out from the stored customer with the changes on top, but used only when a change
  // touches one of the four columns. So setting only party_type to business also clears a stored
  // department, while a new town leaves the links alone.
  const organisation = organisationOf({ ...stored, ...columns });
  return { ...columns, ...(ORGANISATION.some((column) => column in columns) && organisation) };
}

/**
 * The savepoint lets a failed profile write be undone by itself, without losing the customer's
 * edit around it. The terms are queued by the caller either way. Without a profile here there is
 * nothing to update.
 */
async function saveCreditTerms({ profile_id }: Customer, terms: BusinessTerms, updated_at: string, db: LocalDb) {
  if (!profile_id || Object.keys(terms).length === 0) return;
  await attempt('[customerService] Local business credit update skipped', () =>
    withSavepoint(db, (db) => updateRow('customer_profiles', profile_id, { ...terms, updated_at }, db)),
  );
}

/** `opened` is what a form showed when it was opened: a colleague whose change since then is typed over is told. */
export async function updateCustomer(id: string, changes: CustomerChanges, opened?: object): Promise<Customer> {
  await assertCanMutateOffline();
  const stored = await requireCustomer(id);
  // A name that is sent back unchanged is not judged, so an old name that breaks the rules does
  // not block other edits.
  if (changes.name !== stored.name) assertNamed(changes.name);
  const columns = changedColumns(stored, changes, await storeCountryCode(stored.store_id));
  const edited = { ...stored, ...columns };
  // The stored customer goes along for comparison, so that the cloud is asked only about a phone
  // that changed.
  await refusePhoneTakenInCloud(stored.store_id, edited, stored);

  // Credit terms belong to businesses, judged by the party type after the edit; for others they
  // are dropped.
  const terms = edited.party_type === 'business' ? enteredRow('customer_profiles', changes) : {};
  return writeCustomer(`updateCustomer:${id}`, async (db) => {
    await assertNoDuplicate(stored.store_id, edited, id, db);
    // Returning here keeps an empty edit from moving updated_at and from queueing an upload.
    if (Object.keys({ ...columns, ...terms }).length === 0) return stored;
    // Read again, because the row may have changed while the cloud was being asked; the edit must
    // be compared with what is stored now.
    const customer = await requireCustomer(id, db);
    const profile = customer.profile_id ? await getRow('customer_profiles', customer.profile_id, db) : null;
    // Joins the profile's terms and the customer into one set of old values, because the changes
    // queued below also mix both. It has to be read before the rows are updated.
    const before = { ...pick(profile ?? {}, enteredColumns('customer_profiles')), ...customer };
    const updated_at = nowIso();
    await updateRow('customers', id, { ...columns, updated_at }, db);
    await saveCreditTerms(customer, terms, updated_at, db);
    await enqueueEdit('customers', before, { ...columns, ...terms, updated_at }, db, { opened });
    requestSync(db);
    return requireCustomer(id, db);
  });
}

/**
 * What may still bring a customer store credit, so that they would be missed: orders on their way, and payments that
 * have yet to clear.
 */
export function countUnfinishedBusiness(customerId: string) {
  // Both counts use the one parameter through ?1. The stage list and the other conditions come
  // from shared rules.
  const sql = `SELECT
    (SELECT count(*) FROM sales WHERE customer_id = ?1 AND deleted_at IS NULL AND fulfillment_status IN ${OPEN_STAGES.list}
       AND NOT ${UNDONE.sql('lifecycle_status')}) AS orders,
    (SELECT count(*) FROM credit_transactions t WHERE customer_id = ?1 AND deleted_at IS NULL
       AND ${mayStillClearSql('t')}) AS toClear`;
  const read = (db: LocalDb) => db.first<{ orders: number; toClear: number }>(sql, [customerId]);
  return withLocalDb(async (db) => (await read(db)) ?? { orders: 0, toClear: 0 });
}

/**
 * Only a positive balance blocks: 1 does, 0 and -5 do not.
 */
export const customerOwedBalanceBlocksDelete = (balanceCents: unknown): boolean => wholeCents(balanceCents) > 0;

export function assertCustomerDeleteAllowedByBalance(balanceCents: unknown): void {
  if (customerOwedBalanceBlocksDelete(balanceCents)) throw new UserError(CUSTOMER_OWED_DELETE_MESSAGE);
}

/** The row stays, so that old sales keep their names. On the wire a removal is an update. */
export function deleteCustomer(id: string): Promise<void> {
  // The checks and the edit share one transaction, so the balance cannot change between being
  // tested and the customer being removed.
  return writeCustomer(`deleteCustomer:${id}`, async (db) => {
    await assertCanMutateOffline(db);
    const customer = await getCustomerById(id, db);
    // A customer who is not on this device needs no removal, so this is not an error.
    if (!customer) return;
    if (customer.is_default) throw new UserError('Cannot delete the default customer');
    assertCustomerDeleteAllowedByBalance(customer.credit_balance_cents);

    const now = nowIso();
    await editRow('customers', customer, { is_active: 0, deleted_at: now, updated_at: now }, db);
    requestSync(db);
  });
}
