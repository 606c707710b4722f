// Whether an outlet's sales are stamped, and by whom: the simulator, the authority's sandbox, or the authority.
import { withLocalDb } from '#db/connection.ts';
import { getRow } from '#db/rows.ts';
import type { LocalDb } from '#db/types.ts';
import { attempt } from '#lib/attempt.ts';
import { type FiscalMode, fiscalModeFromTaxConfiguration, normalizeFiscalMode } from '#lib/trade/money/fiscal-mode.ts';
import { isGhanaCountry, resolveOutletCountryCode } from '#lib/trade/money/tax-config.ts';
import { API_BASE_URL } from '#platform/api-base-url.ts';
import { BUILD_SETTINGS } from '#platform/deployment.ts';
import { secureStorage } from '#platform/secure-storage.ts';
import { isDevEnvironment } from '#platform/version.ts';

const configuredMode = async (storeId: string, db?: LocalDb) =>
  fiscalModeFromTaxConfiguration((await getRow('store_settings', storeId, db))?.tax_configuration);

type CountryHints = Parameters<typeof resolveOutletCountryCode>[0];

/**
 * What the caller knows goes first, and the database is read only when the hints yield no country.
 * An outlet that has no row here is resolved from three undefined values instead of failing.
 */
async function countryOf(storeId: string, hints: CountryHints, db?: LocalDb): Promise<string> {
  const hinted = resolveOutletCountryCode(hints);
  if (hinted) return hinted;
  const { country_code, store_code, currency_code } = (await getRow('stores', storeId, db)) ?? {};
  return resolveOutletCountryCode({ countryCode: country_code, storeCode: store_code, currencyCode: currency_code });
}

/** The simulator counts as on, any failure as off. */
export async function isGhanaEvatOn(
  storeId: string,
  country?: string | CountryHints | null,
  db?: LocalDb,
): Promise<boolean> {
  // A bare string is taken as the country code; null and undefined mean no hints, which leads to
  // the outlet's own row.
  const hints = typeof country === 'string' ? { countryCode: country } : (country ?? {});
  // Both must hold: the outlet is in Ghana and its tax configuration names a mode. Outside Ghana
  // the configuration is not read.
  const isOn = async () =>
    isGhanaCountry(await countryOf(storeId, hints, db)) && (await configuredMode(storeId, db)) !== null;
  return (await attempt('[Fiscal] Could not tell whether E-VAT is on:', isOn)) ?? false;
}

/**
 * Lasts as long as the running app and is asked before secure storage.
 */
const rememberedModes = new Map<string, FiscalMode>();

const storageKey = (storeId: string) => `fiscal_mode:${storeId}`;

/**
 * A value that is no mode leaves the kept one in place instead of clearing it. Memory is set
 * before storage is tried, so a failed write still serves until the app closes.
 */
export async function cacheOutletFiscalMode(storeId: string, value: unknown): Promise<void> {
  const mode = normalizeFiscalMode(value);
  if (!mode) return;
  rememberedModes.set(storeId, mode);
  await attempt('[Fiscal] Could not keep the mode:', () => secureStorage.setItem(storageKey(storeId), mode));
}

const LATEST_MODE_SQL = `
  SELECT mode FROM fiscal_events WHERE store_id = ? AND deleted_at IS NULL AND mode <> ''
  ORDER BY updated_at DESC LIMIT 1`;

/**
 * The setting wins over past events. Only where it gives no mode is the latest event that names
 * one looked up.
 */
async function modeInDatabase(storeId: string, db?: LocalDb): Promise<FiscalMode | null> {
  const latestEvent = () => withLocalDb((db) => db.first<{ mode: string }>(LATEST_MODE_SQL, [storeId]), db);
  return (await configuredMode(storeId, db)) ?? normalizeFiscalMode((await latestEvent())?.mode);
}

/**
 * Goes from the database to memory and then to secure storage, and stops at the first mode found.
 * A failed read counts as nothing found and passes on to the next source.
 */
export async function getOutletFiscalMode(storeId: string, db?: LocalDb): Promise<FiscalMode | null> {
  const mode =
    (await attempt('[Fiscal] Could not read the mode:', () => modeInDatabase(storeId, db))) ??
    rememberedModes.get(storeId) ??
    normalizeFiscalMode(await attempt('[Fiscal] No kept mode:', () => secureStorage.getItem(storageKey(storeId))));
  // Whatever source answered, its mode is kept again, so a later call can still answer when the
  // database cannot.
  await cacheOutletFiscalMode(storeId, mode);
  return mode;
}

/** Real invoices are never offered from a deployment that is there for trying things out. */
export function isFiscalLiveHidden(): boolean {
  // Lower case matches the hosts below, which URL gives in lower case too.
  const api = API_BASE_URL.toLowerCase();
  // `host` includes a port if the address names one, so the same machine on another port does not
  // match.
  const talksTo = (url: string) => api.includes(new URL(url).host);
  const isTrial = /localhost|127\.0\.0\.1/.test(api) || talksTo(BUILD_SETTINGS.stagingHealthUrl);
  const isProduction =
    ['production', 'prod'].includes(import.meta.env?.MODE) || talksTo(BUILD_SETTINGS.productionHealthUrl);
  // Live shows only when all three tests agree. A deployment that is recognised as neither trial
  // nor production hides it as well.
  return isDevEnvironment() || isTrial || !isProduction;
}
