// Who can be added to a partner: the outlet's named, active customers on this device.
import { withLocalDb } from '#db/connection.ts';
import { escapeLike } from '#db/like.ts';
import { phonesSql } from '#db/schema/customer-phones.ts';
import type { LocalDb } from '#db/types.ts';
import { customerPhoneKey, storedPhonePart } from '#lib/trade/people/phone-keys.ts';
export const MEMBER_SEARCH_MIN_LENGTH = 2;

/**
 * Compared with LOWER(c.name), so it has to stay in lower case. It is also pasted into the SQL
 * between single quotes and so must not contain one.
 */
export const WALK_IN = 'walk-in customer';

export interface MerchantProfileMatch {
  id: string;
  display_name: string;
  phone: string | null;
  local_customer_id: string;
  profile_id: string | null;
}

/**
 * The placeholders have to match the values passed: four with byPhoneKey, three without. A
 * customer with no is_active value counts as active, and one with no is_default value as not the
 * default.
 */
const searchSql = (byPhoneKey: boolean) => `
  SELECT c.id, c.name AS display_name, c.phone, c.id AS local_customer_id, c.profile_id FROM customers c
  ${byPhoneKey ? 'LEFT JOIN customer_profiles p ON p.id = c.profile_id AND p.deleted_at IS NULL' : ''}
  WHERE c.store_id = ? AND c.deleted_at IS NULL AND COALESCE(c.is_active, 1) AND NOT COALESCE(c.is_default, 0)
    AND LOWER(c.name) <> '${WALK_IN}'
    AND (c.name LIKE ? ESCAPE '\\' OR ${phonesSql('c')} LIKE ? ESCAPE '\\' ${byPhoneKey ? 'OR p.phone_key = ?' : ''})
  ORDER BY c.name COLLATE NOCASE, c.phone COLLATE NOCASE LIMIT 20`;

export async function searchMerchantProfilesForPartner(storeId: string | null, query: string, db?: LocalDb) {
  const text = query.trim();
  if (!storeId || text.length < MEMBER_SEARCH_MIN_LENGTH) return [];
  return withLocalDb(async (db) => {
    const outlet = await db.first<{ country_code: string | null }>('SELECT country_code FROM stores WHERE id = ?', [
      storeId,
    ]);
    const containing = (part: string) => `%${escapeLike(part)}%`;
    // A text without a phone part is searched for as it stands; an empty part would give the
    // pattern '%%', which matches any phone.
    const [name, phone] = [containing(text), containing(storedPhonePart(text) || text)];
    const phoneKey = customerPhoneKey(text, outlet?.country_code || 'GH');
    try {
      return await db.all<MerchantProfileMatch>(searchSql(true), [storeId, name, phone, phoneKey]);
    } catch (error) {
      console.warn('[PartnerMembers] Searching without profiles:', error);
      // The second search does without the profiles table and loses only the match on phone_key.
      // If it fails as well, the error reaches the caller.
      return db.all<MerchantProfileMatch>(searchSql(false), [storeId, name, phone]);
    }
  }, db);
}
