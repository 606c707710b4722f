import { getRow } from '#db/rows.ts';
import { isPlaceholderMerchantName } from '#lib/merchant-name.ts';
import { firstText } from '#lib/values.ts';

interface MerchantIdentity {
  name?: string | null;
  legal_name?: string | null;
}

export { isPlaceholderMerchantName };

export const merchantIdentityLabel = (identity: MerchantIdentity | null | undefined): string | null =>
  firstText(...[identity?.name, identity?.legal_name].filter((name) => !isPlaceholderMerchantName(name)));

export const pickListedMerchantForIdentity = <Listed extends { id: string }>(id: string, listed: readonly Listed[]) =>
  listed.find((merchant) => merchant.id === id);

export async function readLocalMerchantIdentity(merchantId: string): Promise<MerchantIdentity | null> {
  const row = await getRow('merchants', merchantId);
  return row && { name: row.name, legal_name: row.legal_name };
}
