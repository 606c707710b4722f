/*
 * Checks an outlet's form before it is saved: a Ghana outlet with tax-inclusive prices that is to
 * stamp through the sandbox or live must carry its credentials, and any other form passes.
 */
import { isGhanaCountry, resolveOutletCountryCode } from '#lib/trade/money/tax-config.ts';

type Text = string | null;

interface OutletForm {
  countryCode?: Text;
  /** The store code. */
  code?: Text;
  currencyCode?: Text;
  taxIncluded?: boolean;
  fiscalMode?: Text;
  fiscalKey?: Text;
  /** The cloud holds a key already. */
  fiscalHasKey?: boolean;
  fiscalTin?: Text;
  fiscalBranch?: Text;
}

export const isGhanaOutletForm = ({ countryCode, code, currencyCode }: OutletForm): boolean =>
  isGhanaCountry(resolveOutletCountryCode({ countryCode, storeCode: code, currencyCode }));

/** Null when the form may be saved. */
export function validateGhanaEvatForm(form: OutletForm): string | null {
  const reachesAuthority = form.fiscalMode === 'sandbox' || form.fiscalMode === 'live';
  if (!isGhanaOutletForm(form) || !form.taxIncluded || !reachesAuthority) return null;
  // Blanks count as empty. A key that the cloud already holds is enough, so its field may stay
  // empty when the form is saved again.
  const isComplete =
    (form.fiscalKey?.trim() || form.fiscalHasKey) && form.fiscalTin?.trim() && form.fiscalBranch?.trim();
  return isComplete ? null : 'Sandbox and live need a security key, TIN, and branch.';
}
