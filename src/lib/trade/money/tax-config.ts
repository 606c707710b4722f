/*
 * Turns an outlet's stored tax settings into one rate, a switch and a list of components.
 * resolveStoreTaxConfig first settles whether taxes are on and which country applies, since both
 * decide if Ghana's components stand in for missing ones. The rate then follows from the
 * components, or from a single rate where there are none.
 */
import { asRecord, firstNumber, firstText, type JsonRecord } from '../../values.ts';
import { GHANA_TAXES } from './ghana-taxes.ts';
import { effectiveRateFromComponents, type TaxComponent } from './tax.ts';

export const GHANA_DEFAULT_TAX_COMPONENTS: readonly TaxComponent[] = GHANA_TAXES;

type Text = string | null | undefined;

export interface StoreTaxSource {
  /** Of the outlet's settings, as text or parsed. */
  tax_configuration?: unknown;
  tax_rate?: number | string | null;
  tax_included?: number | boolean | null;
  country_code?: Text;
  store_code?: Text;
  currency_code?: Text;
}

export interface ResolvedTaxConfig {
  /** A fraction: 0.2 for 20 %. */
  taxRate: number;
  taxEnabled: boolean;
  /** As configured, those that are switched off too. */
  components: TaxComponent[];
  jurisdiction: string | null;
}

const upper = (text: Text): string => text?.trim().toUpperCase() ?? '';

export const isGhanaCountry = (code: Text): boolean => ['GH', 'GHA', 'GHANA'].includes(upper(code));

/** A two-letter country code, or an empty string when it is unknown. */
export function resolveOutletCountryCode(outlet: {
  countryCode?: Text;
  storeCode?: Text;
  currencyCode?: Text;
}): string {
  // The country code wins over the store code's ending: "GHANA" gives GH, and so does a store
  // "ACC-01-GH" without a country.
  const named = upper(outlet.countryCode).slice(0, 2) || /-([A-Z]{2})$/.exec(upper(outlet.storeCode))?.[1];
  return named ?? (upper(outlet.currencyCode) === 'GHS' ? 'GH' : '');
}

function areTaxesOn(config: JsonRecord, store: StoreTaxSource): boolean {
  const flags = [config.taxes_enabled, config.tax_included];
  if (flags.includes(true)) return true;
  // Reached when neither setting is true. An outlet that says nothing at all has its taxes on.
  return !flags.includes(false) && store.tax_included !== 0 && store.tax_included !== false;
}

function singleRate(config: JsonRecord, store: StoreTaxSource): number {
  const rate = firstNumber(store.tax_rate ?? config.default_tax_rate) ?? 0;
  // 15 becomes 0.15, while 0.15 stays as it is.
  return rate > 1 ? rate / 100 : rate;
}

export function resolveStoreTaxConfig(store: StoreTaxSource): ResolvedTaxConfig {
  const config = asRecord(store.tax_configuration);
  const taxesOn = areTaxesOn(config, store);
  const country = resolveOutletCountryCode({
    countryCode: firstText(store.country_code, config.jurisdiction),
    storeCode: store.store_code,
    currencyCode: store.currency_code,
  });
  const configured: TaxComponent[] = Array.isArray(config.components) ? config.components : [];
  // Components that are all switched off or at zero count as none here.
  const usesDefaults = taxesOn && isGhanaCountry(country) && effectiveRateFromComponents(configured) === 0;
  // Copied, so that a change to the result can't reach the shared defaults.
  const components = usesDefaults ? GHANA_DEFAULT_TAX_COMPONENTS.map((component) => ({ ...component })) : configured;
  // A list whose components are all off still gives 0, not the single rate.
  const taxRate = components.length > 0 ? effectiveRateFromComponents(components) : singleRate(config, store);
  // The rate is kept when taxes are off, so callers must check taxEnabled too.
  return {
    taxRate,
    taxEnabled: taxesOn && taxRate > 0,
    components,
    jurisdiction: firstText(config.jurisdiction, country),
  };
}
