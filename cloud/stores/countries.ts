/*
 * Serves two fixed lists, the countries with their tax, currency and banks, and the open markets
 * of Ghana. Both are built when the module loads, and requests only read them. COUNTRIES also
 * supplies the currency and tax rate of a new outlet whose form leaves them out.
 */
import { seededUuid } from '#lib/seeded-ids.ts';
import { described, open, withAccount } from '../core/call.ts';
import { countryCalls } from './calls.ts';

const GHANA_BANKS = Object.entries({
  ABSA: 'Absa Bank Ghana',
  ACCESS: 'Access Bank Ghana',
  ADB: 'Agricultural Development Bank',
  CAL: 'CalBank',
  CBG: 'Consolidated Bank Ghana',
  ECOBANK: 'Ecobank Ghana',
  FIDELITY: 'Fidelity Bank Ghana',
  GCB: 'GCB Bank',
  GTBANK: 'Guaranty Trust Bank Ghana',
  NIB: 'National Investment Bank',
  PRUDENTIAL: 'Prudential Bank',
  REPUBLIC: 'Republic Bank Ghana',
  SCB: 'Standard Chartered Bank Ghana',
  STANBIC: 'Stanbic Bank Ghana',
  UBA: 'United Bank for Africa Ghana',
  ZENITH: 'Zenith Bank Ghana',
}).map(([code, name]) => ({ code, name }));

/** Tax rates are in percent. */
export const COUNTRIES = [
  { code: 'GH', name: 'Ghana', tax_rate: 20, currency_code: 'GHS', banks: GHANA_BANKS },
  { code: 'NG', name: 'Nigeria', tax_rate: 7.5, currency_code: 'NGN', banks: [] },
  { code: 'CI', name: "Côte d'Ivoire", tax_rate: 18, currency_code: 'XOF', banks: [] },
  { code: 'SN', name: 'Senegal', tax_rate: 18, currency_code: 'XOF', banks: [] },
  { code: 'BJ', name: 'Benin', tax_rate: 18, currency_code: 'XOF', banks: [] },
  { code: 'TG', name: 'Togo', tax_rate: 18, currency_code: 'XOF', banks: [] },
  { code: 'CM', name: 'Cameroon', tax_rate: 19.25, currency_code: 'XAF', banks: [] },
];

/**
 * The name is the only thing that varies in the seed, so a renamed market would get another id,
 * while "Makola" and "makola" share one.
 */
export const openMarketId = (name: string): string => seededUuid(`demo:open_markets:${name.toLowerCase()}`);

const GHANA_MARKETS = Object.entries({
  Kejetia: 'Ashanti',
  Adum: 'Ashanti',
  Makola: 'Greater Accra',
  Kaneshie: 'Greater Accra',
  Techiman: 'Bono East',
}).map(([name, region]) => ({ id: openMarketId(name), name, region, country_name: 'Ghana' }));

/**
 * A missing or empty country_code counts as GH, and "gh" is raised to match. Another country gets
 * an empty list, not a refusal.
 */
export const countryRoutes = described(countryCalls, {
  'GET /settings/countries': open(() => COUNTRIES),

  'GET /open-markets': withAccount(({ query }) => ({
    markets: (query.country_code || 'GH').toUpperCase() === 'GH' ? GHANA_MARKETS : [],
  })),
});
