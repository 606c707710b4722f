/*
 * Fetches the countries and store codes from the cloud and keeps the last good country list on the
 * device. A list is checked against the schema before it is saved, and a saved one is checked
 * again when read. When fetching fails, the saved list comes first; after that, the token decides
 * between an error and the built-in list. Store codes have no fallback.
 */
import * as v from 'valibot';
import { getAppState, setAppState } from '#db/app-state.ts';
import type { LocalDb } from '#db/types.ts';
import { attempt } from '#lib/attempt.ts';
import { nowMs } from '#lib/time.ts';
import { asRecord, asRecords, firstText } from '#lib/values.ts';
import { secureStorage } from '#platform/secure-storage.ts';
import { apiClient } from '#services/cloud/api-client.ts';
import { ApiError } from '#services/cloud/api-error.ts';
import { checked, numericOrNull, textOrNull } from '#services/cloud/reply.ts';
import { GHANA_CHEQUE_BANKS, validBanks } from '#services/customers/cheques/banks.ts';

const TAG = '[settingsService]';
const CACHE_KEY = 'settings_countries_cache';

/**
 * A missing name or bank list is tolerated, but one entry without a text code fails the whole
 * array.
 */
const Countries = v.array(
  v.object({
    code: v.string(),
    name: v.fallback(v.string(), ''),
    /** In percent. */
    tax_rate: numericOrNull,
    currency_code: textOrNull,
    banks: v.pipe(v.optional(v.unknown(), null), v.transform(validBanks)),
  }),
);

export type Country = v.InferOutput<typeof Countries>[number];

/**
 * A function, so each caller gets its own array and cannot change another's.
 */
const builtInCountries = (): Country[] => [
  { code: 'GH', name: 'Ghana', currency_code: 'GHS', tax_rate: 20, banks: validBanks(GHANA_CHEQUE_BANKS) },
  { code: 'NG', name: 'Nigeria', currency_code: 'NGN', tax_rate: 7.5, banks: [] },
  { code: 'CI', name: "Côte d'Ivoire", currency_code: 'XOF', tax_rate: 18, banks: [] },
  { code: 'SN', name: 'Senegal', currency_code: 'XOF', tax_rate: 18, banks: [] },
  { code: 'BJ', name: 'Benin', currency_code: 'XOF', tax_rate: 18, banks: [] },
  { code: 'TG', name: 'Togo', currency_code: 'XOF', tax_rate: 18, banks: [] },
  { code: 'CM', name: 'Cameroon', currency_code: 'XAF', tax_rate: 19.25, banks: [] },
];

export const cachedCountries = (db?: LocalDb) =>
  attempt(`${TAG} Could not read the saved countries:`, async () => {
    const { countries } = asRecord(await getAppState(CACHE_KEY, db));
    if (!Array.isArray(countries)) return undefined;
    // Entries without a text code are removed first, so that one bad entry does not cost the whole
    // saved list.
    const named = asRecords(countries).filter(({ code }) => typeof code === 'string');
    return v.parse(Countries, named);
  });

async function fetchCountries(): Promise<Country[]> {
  const reply = await apiClient.get('/settings/countries');
  // An odd payload is not treated as an error: even a signed-in user gets the saved or built-in
  // list here.
  if (!Array.isArray(reply)) {
    console.warn(`${TAG} Unexpected country payload; using cache or public fallback`);
    return (await cachedCountries()) ?? builtInCountries();
  }
  // The reply is already at hand, but checked takes a promise, hence the wrapping. Saving comes
  // after the check, so a bad reply cannot replace the last good list.
  const countries = await checked(Countries, Promise.resolve(reply));
  await attempt(`${TAG} Could not save the countries:`, () =>
    setAppState(CACHE_KEY, JSON.stringify({ countries, cachedAt: nowMs() })),
  );
  return countries;
}

/** Offline it returns the last list that the cloud sent; before sign-in, failing that, a built-in one. */
async function listCountries(): Promise<Country[]> {
  // The request is sent with or without a token; this value only decides what happens once it has
  // failed and nothing is saved.
  const hasToken = Boolean(await secureStorage.getAuthToken());
  try {
    return await fetchCountries();
  } catch (error) {
    const cached = await cachedCountries();
    // An empty saved list is passed over as if there were none.
    if (cached?.length) return cached;
    if (error instanceof ApiError) {
      console.warn(`${TAG} Country list request failed:`, error.message, { statusCode: error.statusCode, hasToken });
    } else console.warn(`${TAG} Country list request crashed:`, error);
    // A signed-in user must see the failure, not a generic list that may differ from their own. A
    // thrown value that is no Error is replaced by an ApiError.
    if (hasToken) throw error instanceof Error ? error : new ApiError('Failed to fetch countries');
    console.warn(`${TAG} Falling back to public country list (unauthenticated request)`);
    return builtInCountries();
  }
}

/** The code by which the staff of a shared till find their outlet. */
async function generateStoreCode(countryCode?: string): Promise<string> {
  // Without a token the call ends here, before any request goes out.
  if (!(await secureStorage.getAuthToken())) throw new ApiError('Not authenticated');
  const reply = await apiClient.post('/settings/store-codes', countryCode ? { country_code: countryCode } : undefined);
  const code = firstText(asRecord(reply).store_code);
  // An answer without a usable code counts as a failure, so callers never receive an empty one.
  if (!code) throw new ApiError('Failed to generate store code');
  return code;
}

export const settingsService = { listCountries, generateStoreCode };
