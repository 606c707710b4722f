import type { LocalDb } from '#db/types.ts';
import { useLocalQuery } from '#features/shared/use-local-query.ts';
import { attempt } from '#lib/attempt.ts';
import { banksForStoreCountry, type ChequeBank } from '#services/customers/cheques/banks.ts';
import { cachedCountries, settingsService } from '#services/settings/settings-service.ts';

/** A list that the device has is used at once and renewed for next time: no cheque waits for the network. */
async function loadBanks(countryCode?: string | null, db?: LocalDb): Promise<ChequeBank[]> {
  const known = banksForStoreCountry(await cachedCountries(db), countryCode);
  const renewed = attempt('[Cheques] Could not load the banks:', settingsService.listCountries);
  return known.length > 0 ? known : banksForStoreCountry(await renewed, countryCode);
}

export const useChequeBanks = (countryCode?: string | null): ChequeBank[] =>
  useLocalQuery((db) => loadBanks(countryCode, db), [countryCode], { once: true }).data ??
  banksForStoreCountry([], countryCode);
