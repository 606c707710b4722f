/*
 * Decides whether the payout account of an outlet needs saving, whether a number is missing, and
 * what is sent. The rules compare the edited form with the form as loaded, and the number on file
 * is known to the form in masked form.
 */
import { firstText } from '#lib/values.ts';
import { apiClient } from '#services/cloud/api-client.ts';
import { apiPath } from '#services/cloud/api-request.ts';
import type { OutletForm } from './form.ts';

interface Payout {
  accountNumber: string;
  accountName: string;
  network: string;
  masked: string | null;
}

export const PAYOUT_NEEDS_RIGHT = 'You do not have permission to change the payout account. Ask the owner.';

export const PAYOUT_NEEDS_NUMBER = 'Enter the number that payouts go to.';

/**
 * The full number wins over the masked one where the profile has both.
 */
export const payoutNumberOnFile = (profile?: { account_number?: unknown; masked_account_number?: unknown } | null) =>
  firstText(profile?.account_number, profile?.masked_account_number);

/**
 * A typed number counts as a change even if it equals the one on file, since only a mask is there
 * to compare with. A new name or network counts only when a number is on file: with `masked` null
 * this returns false, and `lacksPayoutNumber` catches that case.
 */
export function shouldSavePayoutProfile(current: Payout, baseline: Omit<Payout, 'accountNumber'>): boolean {
  if (current.accountNumber.trim()) return true;
  if (!baseline.masked) return false;
  return current.network !== baseline.network || current.accountName.trim() !== baseline.accountName.trim();
}

/** A name or a network is no account. */
export function lacksPayoutNumber(form: OutletForm, baseline: OutletForm): boolean {
  if (form.payoutMasked || form.payoutAccountNumber.trim()) return false;
  const isNamed = form.payoutAccountName.trim() !== baseline.payoutAccountName;
  return isNamed || form.payoutNetwork !== baseline.payoutNetwork;
}

/** Without a typed number, the one on file stays. */
export const buildPayoutProfileBody = (current: Payout, countryCode?: string) => ({
  provider: 'mobile_money',
  account_name: firstText(current.accountName),
  country_code: countryCode || 'GH',
  mobile_network: current.network,
  account_number: firstText(current.accountNumber) ?? undefined,
});

const payoutOf = (form: OutletForm): Payout => ({
  accountNumber: form.payoutAccountNumber,
  accountName: form.payoutAccountName,
  network: form.payoutNetwork,
  masked: form.payoutMasked,
});

export const isPayoutChanged = (form: OutletForm, baseline: OutletForm): boolean =>
  shouldSavePayoutProfile(payoutOf(form), payoutOf(baseline));

/**
 * The profile id that was read goes along, so the cloud can tell which account the edit was based
 * on.
 */
export const putPayoutProfile = (storeId: string, form: OutletForm, profile_id: string | null) =>
  apiClient.put(apiPath`/stores/${storeId}/payout-profile`, {
    ...buildPayoutProfileBody(payoutOf(form), form.countryCode),
    loaded: { profile_id },
  });
