/*
 * Finds the partner group a customer belongs to at one store, reading the device's own tables.
 * findPartnerMembership looks up the profile behind the customer card, fetches the memberships of
 * that profile or card in one query, and lets pickPartnerMembership settle which of them counts.
 * loadCustomerPartnerGroup cuts the result down to an id and a name. It also turns a failed read
 * into null, whereas findPartnerMembership passes the error on to its caller.
 */
import type { LocalDb } from '#db/types.ts';

export interface CustomerAtOutlet {
  storeId: string | null | undefined;
  customerId: string | null | undefined;
}

/** A customer's partner group, with what it may take over from its parent. */
export interface PartnerMembership {
  partner_id: string;
  partner_name: string;
  partner_active: boolean | null;
  parent_partner_id: string | null;
  own_book_id: string | null;
  parent_active: boolean | null;
  parent_book_id: string | null;
  outlet_active: boolean | null;
  own_minimum_order_cents: number;
  own_notices: string | null;
  parent_minimum_order_cents: number;
  parent_notices: string | null;
}

type Flag = 'partner_active' | 'parent_active' | 'outlet_active';

/**
 * Null stays null instead of becoming false, so a parent that was not joined can be told from one
 * that is switched off.
 */
const asFlag = (value: number | null): boolean | null => (value === null ? null : value !== 0);

interface MemberRow {
  customer_id?: string | null;
  profile_id?: string | null;
  deleted_at?: string | null;
}

interface MemberKeys {
  /**
   * When false, profiles are left out of the choice altogether and only the card's id is compared.
   */
  profileColumnReady?: boolean;
  customerId?: string | null;
  cardProfileId?: string | null;
  lookupProfileId?: string | null;
}

/** A membership of the customer's profile goes before one of this card; one of another profile never counts. */
export function pickPartnerMembership<Row extends MemberRow>(
  rows: readonly (Row | null | undefined)[],
  { profileColumnReady = false, customerId, cardProfileId, lookupProfileId }: MemberKeys = {},
): Row | null {
  // Deleted rows go first, so a deleted membership of the right profile cannot hide a live one of
  // the card.
  const live = rows.filter((row): row is Row => Boolean(row && !row.deleted_at));
  const ofCard = customerId ? live.filter((row) => row.customer_id === customerId) : [];
  // Here the first live row of the card wins in the order given, even one that carries another
  // profile.
  if (!profileColumnReady) return ofCard[0] ?? null;
  // Without a key, the rows without a profile would match, whoever's they are.
  const ofProfile = (key?: string | null) => (key ? live.find((row) => row.profile_id === key) : undefined);
  // A card row counts only if it has no profile. With card profile 'p', a row of this card under
  // profile 'other' is passed over.
  return ofProfile(lookupProfileId) ?? ofProfile(cardProfileId) ?? ofCard.find((row) => !row.profile_id) ?? null;
}

export async function findPartnerMembership(
  db: LocalDb,
  { storeId, customerId }: CustomerAtOutlet,
): Promise<PartnerMembership | null> {
  if (!storeId || !customerId) return null;
  // A deleted or unknown card gives no profile. The null then matches nothing in SQL, so the query
  // below finds rows by customer id alone.
  const card = await db.first<MemberRow>('SELECT profile_id FROM customers WHERE id = ? AND deleted_at IS NULL', [
    customerId,
  ]);
  const cardProfileId = card?.profile_id ?? null;
  // The join on stores keeps memberships of the store's own merchant. An outlet without a row in
  // partner_outlets counts as active, and a deleted parent leaves its fields null and its minimum
  // order 0.
  const rows = await db.all<MemberRow & Omit<PartnerMembership, Flag> & Record<Flag, number | null>>(
    `SELECT pm.customer_id, pm.profile_id, pm.partner_id, p.name AS partner_name, p.is_active AS partner_active, p.parent_partner_id,
            p.price_book_id AS own_book_id, parent.is_active AS parent_active, parent.price_book_id AS parent_book_id,
            COALESCE(po.is_active, 1) AS outlet_active,
            p.minimum_order_cents AS own_minimum_order_cents, p.notices AS own_notices,
            COALESCE(parent.minimum_order_cents, 0) AS parent_minimum_order_cents, parent.notices AS parent_notices
     FROM partner_members pm
     JOIN stores s ON s.id = ? AND s.merchant_id = pm.merchant_id
     JOIN partners p ON p.id = pm.partner_id AND p.deleted_at IS NULL
     LEFT JOIN partners parent ON parent.id = p.parent_partner_id AND parent.deleted_at IS NULL
     LEFT JOIN partner_outlets po ON po.partner_id = p.id AND po.store_id = s.id AND po.deleted_at IS NULL
     WHERE pm.deleted_at IS NULL AND (pm.profile_id = ? OR pm.customer_id = ?)`,
    [storeId, cardProfileId, customerId],
  );
  const row = pickPartnerMembership(rows, { profileColumnReady: true, customerId, cardProfileId });
  return (
    row && {
      ...row,
      partner_active: asFlag(row.partner_active),
      parent_active: asFlag(row.parent_active),
      outlet_active: asFlag(row.outlet_active),
    }
  );
}

export async function loadCustomerPartnerGroup(
  db: LocalDb,
  who: CustomerAtOutlet,
): Promise<{ partnerId: string; partnerName: string } | null> {
  try {
    const membership = await findPartnerMembership(db, who);
    // A name of blanks only is treated as no group, since there would be nothing to show.
    const partnerName = membership?.partner_name.trim();
    return membership && partnerName ? { partnerId: membership.partner_id, partnerName } : null;
  } catch (error) {
    console.warn('[partner-book-loader] Could not read the partner group:', error);
    return null;
  }
}
