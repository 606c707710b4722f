/*
 * Works out which banks a store can choose for a cheque, and what to call the bank of a cheque
 * already taken. The cloud's entry for the store's country goes through validBanks, and the
 * built-in list steps in for Ghana when that leaves nothing. The way back, from a stored code to a
 * name, searches both lists, so older codes stay readable.
 */
import { normalizeDefaultCountry } from '#lib/trade/people/phone-keys.ts';
import { asRecords, firstText, statusWord } from '#lib/values.ts';

export interface ChequeBank {
  code: string;
  name: string;
}

export const CHEQUE_BANK_OTHER_CODE = 'other';
export const CHEQUE_BANK_OTHER: ChequeBank = { code: CHEQUE_BANK_OTHER_CODE, name: 'Other' };

/**
 * Stored codes are looked up here whatever the store's country, so changing or dropping a code can
 * leave cheques that show the code in place of a name.
 */
export const GHANA_CHEQUE_BANKS: readonly ChequeBank[] = [
  { code: 'gcb', name: 'GCB Bank' },
  { code: 'ecobank', name: 'Ecobank Ghana' },
  { code: 'absa', name: 'Absa Bank Ghana' },
  { code: 'stanbic', name: 'Stanbic Bank Ghana' },
  { code: 'fidelity', name: 'Fidelity Bank Ghana' },
  { code: 'calbank', name: 'CalBank' },
  { code: 'gtbank', name: 'Guaranty Trust Bank Ghana' },
  { code: 'uba', name: 'United Bank for Africa Ghana' },
  { code: 'zenith', name: 'Zenith Bank Ghana' },
  { code: 'adb', name: 'Agricultural Development Bank' },
  { code: 'republic', name: 'Republic Bank Ghana' },
  { code: 'scb', name: 'Standard Chartered Bank Ghana' },
  { code: 'access', name: 'Access Bank Ghana' },
  { code: 'cbg', name: 'Consolidated Bank Ghana' },
  { code: 'sg', name: 'Societe Generale Ghana' },
  { code: 'prudential', name: 'Prudential Bank' },
  { code: 'fnb', name: 'First National Bank Ghana' },
  { code: 'boa', name: 'Bank of Africa Ghana' },
  { code: 'firstatlantic', name: 'First Atlantic Bank' },
  { code: 'firstbank', name: 'FirstBank Ghana' },
  { code: 'nib', name: 'National Investment Bank' },
  { code: 'omnibsic', name: 'OmniBSIC Bank Ghana' },
  { code: 'umb', name: 'Universal Merchant Bank' },
];

export const validBanks = (banks: unknown): ChequeBank[] =>
  asRecords(banks).flatMap((bank) => {
    // An entry without a code or without a name is dropped, and the rest of the list stays usable.
    const [code, name] = [firstText(bank.code), firstText(bank.name)];
    return code && name ? [{ code, name }] : [];
  });

/** Ghana has its banks even without the cloud's country list. A list that has any ends with "Other". */
export function banksForStoreCountry(
  countries: readonly { code?: string | null; banks?: unknown }[] | null | undefined,
  storeCountry?: string | null,
): ChequeBank[] {
  const country = normalizeDefaultCountry(storeCountry);
  // Country codes are trimmed and upper-cased before the comparison, so " gh " is found for GH.
  const listed = validBanks(countries?.find(({ code }) => code?.trim().toUpperCase() === country)?.banks);
  const banks = listed.length === 0 && country === 'GH' ? GHANA_CHEQUE_BANKS : listed;
  if (banks.length === 0) return [];
  // A listed "other" is taken out before the constant is added, so it appears once and last:
  // "gcb", "other", "uba" becomes "gcb", "uba", "other".
  return [...banks.filter(({ code }) => statusWord(code) !== CHEQUE_BANK_OTHER_CODE), CHEQUE_BANK_OTHER];
}

/** A cheque may have been taken with the built-in list, before the cloud's came. An unknown bank shows its code. */
export function chequeBankName(banks: readonly ChequeBank[], bankCode: string | null | undefined): string | null {
  // The given list goes first, so its name wins where both lists have the code.
  const bank = [...banks, ...GHANA_CHEQUE_BANKS].find(({ code }) => statusWord(code) === statusWord(bankCode));
  return bank?.name ?? firstText(bankCode);
}
