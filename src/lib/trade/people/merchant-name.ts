/*
 * Picks the name customers see for a business: its own where that tells them something, else a
 * store's, else null.
 */
import { firstText, statusWord } from '../../values.ts';

type Text = string | null | undefined;

export const isPlaceholderMerchantName = (name: Text): boolean =>
  ['merchant', 'my business'].includes(statusWord(name));

/** A sole trader's business is often filed under their own name, but customers know the shop's. */
export function customerFacingMerchantName(
  merchant: Partial<Record<'name' | 'legalName' | 'entityType' | 'firstStoreName' | 'storeName', Text>>,
): string | null {
  const [name, legalName] = [merchant.name, merchant.legalName].map((text) =>
    isPlaceholderMerchantName(text) ? null : firstText(text),
  );
  // Without an entity type it counts as a sole trader.
  const isCompany = (statusWord(merchant.entityType) || 'individual') !== 'individual';
  // A sole trader's legal name counts only where it differs from `name`; if they are equal this is
  // false, and the stores' names come next.
  const own = isCompany ? firstText(name, legalName) : legalName !== name && legalName;
  return firstText(
    own,
    ...[merchant.firstStoreName, merchant.storeName].filter((text) => !isPlaceholderMerchantName(text)),
  );
}
