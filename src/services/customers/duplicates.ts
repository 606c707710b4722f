// Whether the outlet already has this customer.
import { withLocalDb } from '#db/connection.ts';
import { getRow } from '#db/rows.ts';
import { hasPhone, PHONE_COLUMNS, type PhoneColumn, phonesSql } from '#db/schema/customer-phones.ts';
import type { Row } from '#db/schema/index.ts';
import type { LocalDb } from '#db/types.ts';
import { reportOf } from '#lib/attempt.ts';
import { codedError, hasErrorCode } from '#lib/error-codes.ts';
import { SECOND_MS } from '#lib/time.ts';
import {
  customerKindOf,
  customerPhoneKey,
  formatPhoneForStorage,
  likeLastDigits,
  normalizeDefaultCountry,
} from '#lib/trade/people/phone-keys.ts';
import { UserError } from '#lib/user-error.ts';
import { firstText, statusWord } from '#lib/values.ts';
import { isOnline } from '#platform/network.ts';
import { apiClient } from '#services/cloud/api-client.ts';
import { hasApiStatus } from '#services/cloud/api-error.ts';
import type { CustomerKind } from './types.ts';

/**
 * The text doubles as the key into FIELDS, through which duplicateError finds the error code, so
 * the three messages must stay distinct.
 */
export const SAME_OUTLET_PHONE_MESSAGE = 'A customer with this phone number already exists.';
const SAME_EMAIL_MESSAGE = 'A customer with this email address already exists.';
const SAME_NAME_MESSAGE = 'A customer with this exact name and no contact info already exists.';

/** Short, because a customer is waiting; the cloud merges any duplicate that slips through. */
const PHONE_CHECK_TIMEOUT_MS = 3 * SECOND_MS;

/**
 * The first placeholder is the store id, so each query built on this must pass it first. Customers
 * who are switched off or deleted don't count as having a contact.
 */
const AT_OUTLET = 'FROM customers WHERE store_id = ? AND is_active = 1 AND deleted_at IS NULL';

/**
 * Forms, database rows and callers leave a text out in different ways, and all of them are taken
 * as "nothing given".
 */
type Text = string | null | undefined;

export interface CustomerCandidate {
  name?: Text;
  phone?: Text;
  email?: Text;
  party_type?: Text;
}

/**
 * A clash of bare names counts against the phone: with neither phone nor email on the row, a phone
 * is what would tell the two customers apart.
 */
const FIELDS = new Map<string, 'phone' | 'email'>([
  [SAME_OUTLET_PHONE_MESSAGE, 'phone'],
  [SAME_EMAIL_MESSAGE, 'email'],
  [SAME_NAME_MESSAGE, 'phone'],
]);

/**
 * Gives customer_phone_exists or customer_email_exists. duplicateError writes these codes and
 * takenFieldOf looks for them, so both must go through here.
 */
const codeOf = (field: 'phone' | 'email') => `customer_${field}_exists`;

/** Of one of the reasons that `checkDuplicateCustomer` gives. */
export const duplicateError = (reason: string, options?: ErrorOptions): UserError =>
  codedError(codeOf(FIELDS.get(reason) ?? 'phone'), reason, options);

/** The field that another customer has already; null where that is not what went wrong. Some clouds send only the words. */
export function takenFieldOf(error: unknown): 'phone' | 'email' | null {
  // A code is more exact than words, so it is looked for first. The values run phone, email,
  // phone; the repeat changes nothing.
  const field = [...FIELDS.values()].find((each) => hasErrorCode(error, codeOf(each)));
  if (field || !/already exists/i.test(reportOf(error))) return field ?? null;
  // With words alone, a text that doesn't mention email is put down to the phone.
  return /email/i.test(reportOf(error)) ? 'email' : 'phone';
}

/** The country that a number without a calling code belongs to. */
export const storeCountryCode = async (storeId: string, db?: LocalDb): Promise<string> =>
  normalizeDefaultCountry((await getRow('stores', storeId, db))?.country_code);

/**
 * Works in two steps: SQL narrows the outlet's customers by the last digits, then the full keys
 * are compared here under the store's country. A person and a business may share a number, since
 * only rows of the given kind count.
 */
export async function checkDuplicatePhone(
  storeId: string,
  phone: Text,
  exceptId?: Text,
  kind: CustomerKind = 'person',
  db?: LocalDb,
): Promise<boolean> {
  const country = await storeCountryCode(storeId, db);
  const key = customerPhoneKey(phone, country);
  // A text that yields no key can't clash with anything, and the query is spared.
  if (!key) return false;
  const sql = `SELECT id, party_type, ${PHONE_COLUMNS} ${AT_OUTLET} AND ${phonesSql()} LIKE ?`;
  const near = await withLocalDb(
    (db) => db.all<Pick<Row<'customers'>, 'id' | 'party_type' | PhoneColumn>>(sql, [storeId, likeLastDigits(key)]),
    db,
  );
  // Looks at the main number alone, whereas hasPhone below takes in the further ones too.
  const isMain = ({ phone }: { phone: Text }) => customerPhoneKey(phone, country) === key;
  // Whoever goes by this number already can be edited, though somebody else has been given it as a further one.
  const isKept = near.some((row) => row.id === exceptId && isMain(row));
  // Say Ama has a number as her main one and Kofi has it as a further one. Editing Ama sets
  // isKept, so Kofi's row doesn't block her; a third customer with it as the main number still
  // would. For a new customer exceptId is empty, isKept is false, and Kofi's further number does
  // count.
  return near.some(
    (row) =>
      row.id !== exceptId &&
      customerKindOf(row.party_type) === kind &&
      (isKept ? isMain(row) : hasPhone(row, key, country)),
  );
}

/** The reason why the candidate can't be saved, or null. */
export async function checkDuplicateCustomer(
  storeId: string,
  candidate: CustomerCandidate,
  exceptId?: Text,
  db?: LocalDb,
): Promise<string | null> {
  // Blank texts become null here, so the checks below can test for plain truth.
  const [name, phone, email] = [candidate.name, candidate.phone, candidate.email].map((text) => firstText(text));
  // "IS NOT" rather than "<>": comparing with a null exceptId by "<>" gives NULL in SQL, and no
  // row would ever match for a new customer.
  const another = (condition: string, value: string) =>
    withLocalDb(
      (db) => db.first(`SELECT 1 ${AT_OUTLET} AND id IS NOT ? AND ${condition}`, [storeId, exceptId ?? null, value]),
      db,
    );

  if (await checkDuplicatePhone(storeId, phone, exceptId, customerKindOf(candidate.party_type), db)) {
    return SAME_OUTLET_PHONE_MESSAGE;
  }
  // Phone goes before email, and the first clash found is the one reported.
  if (email && (await another('email = ? COLLATE NOCASE', email))) return SAME_EMAIL_MESSAGE;
  if (!name || phone || email || ['walk-in customer', 'unknown customer'].includes(statusWord(name))) return null;
  // Without COALESCE a single NULL would turn the joined text into NULL, and customers with no
  // contact would not be found.
  const sameNameAlone = `name = ? COLLATE NOCASE AND TRIM(COALESCE(phone, '') || COALESCE(email, '')) = ''`;
  return (await another(sameNameAlone, name)) ? SAME_NAME_MESSAGE : null;
}

/**
 * Stricter than refusePhoneTakenInCloud: it throws for a taken number and also when the cloud
 * gives no usable answer.
 */
export async function assertPhoneUniqueOnline(
  storeId: string,
  phone: Text,
  exceptId?: Text,
  kind: CustomerKind = 'person',
): Promise<void> {
  if (!firstText(phone)) return;
  const body = { store_id: storeId, phone, exclude_customer_id: exceptId, kind, party_type: kind };
  try {
    await apiClient.post('/sync/customers/check-phone', body, undefined, { timeoutMs: PHONE_CHECK_TIMEOUT_MS });
  } catch (cause) {
    // Turned into the same coded error as a local clash, so takenFieldOf recognises both.
    if (hasApiStatus(cause, 409)) throw duplicateError(SAME_OUTLET_PHONE_MESSAGE, { cause });
    // Already names the taken field, so it passes through unwrapped.
    if (takenFieldOf(cause)) throw cause;
    throw new UserError('Unable to verify phone uniqueness online. Please try again.', { cause });
  }
}

/** Checks a new or changed phone with the cloud. Only a definite "taken" blocks the save. */
export async function refusePhoneTakenInCloud(
  storeId: string,
  candidate: CustomerCandidate,
  stored?: { id: string; phone: Text },
): Promise<void> {
  const country = await storeCountryCode(storeId);
  const key = customerPhoneKey(candidate.phone, country);
  // Keys are compared, not texts, so retyping the same number in another format asks nothing of
  // the cloud. The network is tested last, once there is something to check.
  if (!key || key === customerPhoneKey(stored?.phone, country) || !(await isOnline())) return;
  const phone = formatPhoneForStorage(candidate.phone, country);
  try {
    await assertPhoneUniqueOnline(storeId, phone, stored?.id, customerKindOf(candidate.party_type));
  } catch (error) {
    // A timeout or failed request ends in the warning below, and the save goes on.
    if (takenFieldOf(error)) throw error;
    console.warn('[customerService] Phone not verified online; the local check decides:', error);
  }
}

/** Names the customers who already have a typed phone number. */
export const formatOutletPhoneLabels = (entries: readonly { name?: string | null; kind?: string | null }[]): string =>
  entries
    .filter(({ name }) => firstText(name))
    .map(({ name, kind }) => `${firstText(name)} (${kind === 'business' ? 'business' : 'personal'})`)
    .join(' · ');
