// What the device knows of a phone number while a new customer is typed in.
import { withLocalDb } from '#db/connection.ts';
import { getRow } from '#db/rows.ts';
import { hasPhone, PHONE_COLUMNS, type PhoneColumn, phonesSql } from '#db/schema/customer-phones.ts';
import type { Row } from '#db/schema/index.ts';
import type { LocalDb, SqlParams } from '#db/types.ts';
import { attempt } from '#lib/attempt.ts';
import { normalizePhoneDigits } from '#lib/dial-codes.ts';
import { customerFacingMerchantName } from '#lib/trade/people/merchant-name.ts';
import { customerPhoneKey, likeLastDigits } from '#lib/trade/people/phone-keys.ts';
import { firstText } from '#lib/values.ts';
import { type BookScope, viewerBookSql } from './books/scope.ts';
import { checkDuplicatePhone, storeCountryCode } from './duplicates.ts';
import type { CustomerKind } from './types.ts';

/**
 * A business found through its owner carries a null profile_id, even though it was reached by way
 * of its profile.
 */
export interface OutletPhoneLabel {
  id: string;
  name: string;
  kind: CustomerKind;
  credit_balance_cents: number | null;
  profile_id: string | null;
}

/**
 * Has the same shape on each early exit: phoneKey is null when the phone gives no key, and the
 * merchant fields stay null unless the profiles were looked up.
 */
export interface ProfileLookup {
  phoneKey: string | null;
  merchantId: string | null;
  merchantName: string | null;
  sameOutletPhoneDuplicate: boolean;
  profiles: Pick<
    Row<'customer_profiles'>,
    'id' | 'merchant_id' | 'phone_key' | 'kind' | 'display_name' | 'deleted_at'
  >[];
  /**
   * Those of `profiles` that already have a live customer at the outlet asked about.
   */
  outletProfileIds: string[];
}

interface OwnerCandidate {
  customer_id: string;
  profile_id: string | null;
  name: string;
  phone: string | null;
}

const all = <T>(sql: string, params: SqlParams, db?: LocalDb) => withLocalDb((db) => db.all<T>(sql, params), db);

/**
 * Takes the store id first and the phone key second. SQLite does not reorder tables across a CROSS
 * JOIN, so customers are reached from the matching profiles and not the other way round. DISTINCT
 * keeps a business with two matching owners to one row, and a contact counts as live when its
 * deleted_at is null or empty.
 */
const OWNED_BUSINESSES = `SELECT DISTINCT c.id, c.name, 'business' AS kind, c.credit_balance_cents, NULL AS profile_id
  FROM customer_profile_contacts contact
  JOIN customer_profiles person ON person.id = contact.person_profile_id
  JOIN customer_profiles business ON business.id = contact.business_profile_id
  CROSS JOIN customers c ON c.profile_id = business.id
  WHERE contact.role = 'owner' AND COALESCE(contact.deleted_at, '') = '' AND c.store_id = ? AND c.deleted_at IS NULL
    AND ? IN (person.phone_key, business.phone_key)`;

/** Who answers to this phone at the outlet, businesses by their owner's phone too. */
export async function findOutletPhoneLabels(storeId: string, phone: string): Promise<OutletPhoneLabel[]> {
  const country = await storeCountryCode(storeId);
  const key = customerPhoneKey(phone, country);
  if (!key) return [];
  // The LIKE on the last digits only narrows the rows down. Numbers of other countries can end
  // alike, so hasPhone decides below with the full key and the country.
  const near = await all<OutletPhoneLabel & Pick<Row<'customers'>, PhoneColumn>>(
    `SELECT id, name, ${PHONE_COLUMNS}, iif(party_type = 'business', 'business', 'person') AS kind, credit_balance_cents, profile_id
     FROM customers WHERE store_id = ? AND is_active = 1 AND deleted_at IS NULL AND ${phonesSql()} LIKE ?`,
    [storeId, likeLastDigits(key)],
  );
  // The rows are rebuilt field by field so that the phone columns, read only for the check, do not
  // leave with the labels.
  const own = near
    .filter((row) => hasPhone(row, key, country))
    .map(({ id, name, kind, credit_balance_cents, profile_id }) => ({
      id,
      name,
      kind,
      credit_balance_cents,
      profile_id,
    }));
  // Owner contacts are an extra: when they cannot be read, the customers found by their own phone
  // are still returned.
  const owned = await attempt('[customerService] Owner contacts could not be read:', () =>
    all<OutletPhoneLabel>(OWNED_BUSINESSES, [storeId, key]),
  );
  // A business that has this phone itself and is also found through its owner appears once, as the
  // first query read it, with its profile_id.
  return [...own, ...(owned ?? []).filter(({ id }) => !own.some((label) => label.id === id))];
}

/**
 * The two reads fail separately, so a name can still be made from whatever was read, down to the
 * name of the store at hand.
 */
async function merchantNameAt(store: Row<'stores'>, merchantId: string): Promise<string | null> {
  const warning = '[customerService] The business name could not be read:';
  const merchant = await attempt(warning, () => getRow('merchants', merchantId));
  // The merchant's oldest store; the id settles a tie in created_at.
  const first = await attempt(warning, () =>
    all<{ name: string }>('SELECT name FROM stores WHERE merchant_id = ? ORDER BY created_at, id LIMIT 1', [
      merchantId,
    ]),
  );
  return customerFacingMerchantName({
    name: merchant?.name,
    legalName: merchant?.legal_name,
    entityType: merchant?.entity_type,
    firstStoreName: first?.[0]?.name,
    storeName: store.name,
  });
}

/** The person with this phone as the whole business knows them, who may be a customer of another outlet. */
export async function findPersonProfileForOutlet(storeId: string, phone: string): Promise<ProfileLookup> {
  const phoneKey = customerPhoneKey(phone, await storeCountryCode(storeId));
  const nobody = {
    phoneKey,
    merchantId: null,
    merchantName: null,
    sameOutletPhoneDuplicate: false,
    profiles: [],
    outletProfileIds: [],
  };
  if (!phoneKey) return nobody;
  // A duplicate at this outlet ends the search: the caller learns of the clash, with no profiles
  // or merchant to go with it.
  if (await checkDuplicatePhone(storeId, phone)) return { ...nobody, sameOutletPhoneDuplicate: true };
  const store = await getRow('stores', storeId);
  const merchantId = firstText(store?.merchant_id);
  if (!store || !merchantId) return nobody;

  // Profiles are shared by the merchant's outlets, so the search goes by merchant_id, while isHere
  // asks about this outlet alone. LIMIT 1 means that at most one profile comes back.
  const profiles = await all<ProfileLookup['profiles'][number] & { isHere: number }>(
    `SELECT id, merchant_id, phone_key, kind, display_name, deleted_at,
       EXISTS (SELECT 1 FROM customers WHERE profile_id = p.id AND store_id = ? AND deleted_at IS NULL) AS isHere
     FROM customer_profiles p WHERE merchant_id = ? AND phone_key = ? AND kind = 'person' AND deleted_at IS NULL LIMIT 1`,
    [storeId, merchantId, phoneKey],
  );
  // Goes by the profile link and not by the customer's phone, which the duplicate check above has
  // already looked at.
  const outletProfileIds = profiles.filter(({ isHere }) => isHere).map(({ id }) => id);
  return { ...nobody, merchantId, merchantName: await merchantNameAt(store, merchantId), profiles, outletProfileIds };
}

/** The outlet's persons, to pick the owner of a business from. */
export async function searchOutletPersonOwners(
  storeId: string,
  text: string,
  limit = 6,
  scope?: BookScope,
  db?: LocalDb,
): Promise<OwnerCandidate[]> {
  // A single character would match too much of the list, so nothing is read until there are two.
  if (!storeId || text.trim().length < 2) return [];
  const digits = normalizePhoneDigits(text);
  // Digits are searched from three on, and leading zeros are dropped because a stored number may
  // carry a country code instead: 0244 becomes %244%. Null makes the phone LIKE null, so only the
  // name can match.
  const phonePattern = digits.length >= 3 ? `%${digits.replace(/^0+/, '')}%` : null;
  const book = viewerBookSql(scope);
  // The parameters must follow the order of the placeholders: store, name, phone, then those of
  // the book condition. Percent signs and underscores are taken out of the name, since LIKE would
  // read them as wildcards. The walk-in customer is left out by is_default = 0.
  return all<OwnerCandidate>(
    `SELECT id AS customer_id, profile_id, name, phone FROM customers c
     WHERE store_id = ? AND deleted_at IS NULL AND is_active = 1 AND is_default = 0 AND party_type IN ('person', '')
       AND (name LIKE ? OR ${phonesSql('c')} LIKE ?) AND ${book.sql} ORDER BY name COLLATE NOCASE LIMIT ${limit}`,
    [storeId, `%${text.trim().replace(/[%_]/g, '')}%`, phonePattern, ...book.params],
    db,
  );
}
