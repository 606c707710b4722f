/*
 * Keeps a business's names on the device and turns its stored values into words for display. What
 * the cloud sends passes through `usable`, so that a placeholder doesn't displace a real name, and
 * is then merged into the `merchants` table inside one transaction. The label functions at the end
 * only translate values and touch no storage.
 */
import { getRow, insertRow, updateRow } from '#db/rows.ts';
import { withDbTransaction } from '#db/transaction.ts';
import type { LocalDb } from '#db/types.ts';
import { attempt } from '#lib/attempt.ts';
import { nowIso } from '#lib/time.ts';
import { isPlaceholderMerchantName } from '#lib/trade/people/merchant-name.ts';
import { firstText } from '#lib/values.ts';
import type { Merchant } from '#services/cloud/business/profile.ts';

interface MerchantIdentity {
  name?: string | null;
  legal_name?: string | null;
}

export { isPlaceholderMerchantName };

/**
 * Gives null for a placeholder as well as for a missing name, so callers need only one check.
 */
const usable = (name: string | null | undefined) => (isPlaceholderMerchantName(name) ? null : firstText(name));

/**
 * Prefers the trading name and falls back to the legal one; null when both are missing or
 * placeholders.
 */
export const merchantIdentityLabel = (identity: MerchantIdentity | null | undefined): string | null =>
  usable(identity?.name) ?? usable(identity?.legal_name);

export const pickListedMerchantForIdentity = <Listed extends { id: string }>(id: string, listed: readonly Listed[]) =>
  listed.find((merchant) => merchant.id === id);

export async function readLocalMerchantIdentity(merchantId: string, db?: LocalDb): Promise<MerchantIdentity | null> {
  const row = await getRow('merchants', merchantId, db);
  // A business that isn't stored gives the empty result of the look-up, not an object with empty
  // names.
  return row && { name: row.name, legal_name: row.legal_name };
}

/** A missing or placeholder name keeps what is stored. Never throws: the cloud's answer is shown either way. */
export async function persistMerchantIdentityLocally(merchant: Merchant): Promise<void> {
  const [name, legal_name, owner_user_id] = [
    usable(merchant.name),
    usable(merchant.legal_name),
    firstText(merchant.owner_user_id),
  ];
  const { id } = merchant;
  // Without an id, or with nothing usable to write, no transaction is opened.
  if (!id || !(name || legal_name || owner_user_id)) return;
  const now = nowIso();
  // Holds only the fields that have a value, because spreading null adds nothing. If “My Business”
  // arrives with the legal name “Nyamekye Ltd”, only the legal name is written and the stored name
  // stays.
  const known = { ...(name && { name }), ...(legal_name && { legal_name }), ...(owner_user_id && { owner_user_id }) };
  await attempt('[MerchantService] The identity was not saved', () =>
    withDbTransaction(async (db) => {
      // An existing row gets just the known fields and a new `updated_at`; its slug, KYC status
      // and version are left alone.
      if (await getRow('merchants', id, db))
        return void (await updateRow('merchants', id, { ...known, updated_at: now }, db));
      // A new row is stored only with an owner, while an update above manages without one.
      if (!owner_user_id) return;
      // For a first row even a placeholder is accepted as the name, since there is no better one
      // to protect. The other defaults describe a business that has not yet been verified.
      const row = {
        id,
        name: firstText(merchant.name) ?? 'Merchant',
        slug: merchant.slug ?? null,
        owner_user_id,
        entity_type: merchant.entity_type ?? 'individual',
        legal_name,
        tin: merchant.tin ?? null,
        kyc_status: merchant.kyc_status ?? 'not_started',
        status: merchant.status ?? 'active',
        version: merchant.version ?? 1,
        created_at: merchant.created_at ?? now,
        updated_at: merchant.updated_at ?? now,
      };
      await insertRow('merchants', row, db);
    }, {}),
  );
}

/**
 * One table for label and tone, so the two can't drift apart. A status that isn't listed, such as
 * “not_started” or null, reads “Not started” with a neutral tone.
 */
const KYC_STANDINGS = new Map<unknown, { label: string; tone: 'success' | 'warning' | 'danger' }>([
  ['approved', { label: 'Verified', tone: 'success' }],
  ['pending', { label: 'Under review', tone: 'warning' }],
  ['rejected', { label: 'Rejected', tone: 'danger' }],
]);

export const kycStatusLabel = (status?: string | null): string => KYC_STANDINGS.get(status)?.label ?? 'Not started';

export const kycStatusTone = (status?: string | null) => KYC_STANDINGS.get(status)?.tone ?? 'neutral';

/**
 * Only the exact value “business” counts; a missing type reads as an individual, in line with the
 * default used when a row is first stored.
 */
export const entityTypeLabel = (type?: string | null): string => (type === 'business' ? 'Business' : 'Individual');
