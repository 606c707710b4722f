// Every price already holds its tax; these functions take it out again. All amounts are whole cents.
import { nonNegativeCents, wholeCents } from '../../money.ts';
import { asRecords, firstNumber, firstText, sumBy } from '../../values.ts';

export interface TaxComponent {
  code: string;
  name: string;
  /** 15 means 15 %. */
  rate_percent: number;
  enabled?: boolean;
}

export interface TaxComponentAmount {
  code: string;
  name: string;
  rate_percent: number;
  cents: number;
}

/** Stored with every sale, so that a later change of rates never changes what was charged. */
export interface TaxBreakdown {
  pricing_mode: 'inclusive_flat';
  components: TaxComponentAmount[];
}

interface TaxDecomposition extends TaxBreakdown {
  displayPrice: number;
  preTaxAmount: number;
  taxAmount: number;
  /** A fraction: 0.2 for 20 %. */
  taxRate: number;
  taxEnabled: boolean;
}

export interface TaxSettings {
  taxRate: number;
  taxEnabled: boolean;
  components?: readonly TaxComponent[] | null;
}

interface TaxedLine {
  quantity: number;
  priceCents: number;
  taxExempt?: boolean | null;
}

const ratePercent = (value: unknown): number => Math.max(0, firstNumber(value) ?? 0);

export function getEnabledComponents(components: unknown): TaxComponent[] {
  return asRecords(components).flatMap((entry) => {
    const code = firstText(entry.code)?.toUpperCase();
    const rate_percent = ratePercent(entry.rate_percent);
    if (!code || entry.enabled === false || rate_percent === 0) return [];
    return [{ code, name: firstText(entry.name) ?? code, rate_percent }];
  });
}

export const effectiveRateFromComponents = (components: unknown): number =>
  sumBy(getEnabledComponents(components), (component) => component.rate_percent) / 100;

/** The last component takes the rounding remainder, so the shares always add up. */
function shareOut<T extends TaxComponent>(cents: number, components: T[], weightOf: (component: T) => number) {
  const totalWeight = sumBy(components, weightOf);
  let left = cents;
  return components.map((component, position): TaxComponentAmount => {
    const share = position === components.length - 1 ? left : Math.round((cents * weightOf(component)) / totalWeight);
    left -= share;
    return { code: component.code, name: component.name, rate_percent: component.rate_percent, cents: share };
  });
}

const untaxed = (amount: number, components: TaxComponentAmount[] = []): TaxDecomposition => ({
  displayPrice: amount,
  preTaxAmount: amount,
  taxAmount: 0,
  taxRate: 0,
  taxEnabled: false,
  components,
  pricing_mode: 'inclusive_flat',
});

export function decomposeInclusiveFlat(
  inclusiveCents: number,
  components: readonly TaxComponent[] | null | undefined,
  options: { taxEnabled?: boolean; taxExempt?: boolean | null } = {},
): TaxDecomposition {
  const displayPrice = nonNegativeCents(inclusiveCents);
  const used = options.taxExempt ? [] : getEnabledComponents(components);
  const taxRate = effectiveRateFromComponents(used);
  const sharesOf = (tax: number) => shareOut(tax, used, (component) => component.rate_percent);
  if (options.taxEnabled === false || taxRate === 0 || displayPrice === 0) return untaxed(displayPrice, sharesOf(0));

  const preTaxAmount = Math.round(displayPrice / (1 + taxRate));
  const taxAmount = displayPrice - preTaxAmount;
  return { ...untaxed(displayPrice, sharesOf(taxAmount)), preTaxAmount, taxAmount, taxRate, taxEnabled: true };
}

/** A rate above 1 is in percent, any other a fraction. */
export function calculateTaxFromDisplayPrice(inclusiveCents: number, rate: number, enabled: boolean): TaxDecomposition {
  if (!enabled || !(rate > 0)) return untaxed(inclusiveCents);
  // Fifteen digits keep 0.07 from being printed as 7.000000000000001 %.
  const rate_percent = rate > 1 ? rate : Number((rate * 100).toPrecision(15));
  return decomposeInclusiveFlat(inclusiveCents, [{ code: 'TAX', name: 'Tax', rate_percent }]);
}

/** The tax in one line's amount: by the outlet's components, or by its single rate when it has none. */
export function decomposeLine(amountCents: number, tax: TaxSettings, taxExempt?: boolean | null): TaxDecomposition {
  return tax.components?.length
    ? decomposeInclusiveFlat(amountCents, tax.components, { taxEnabled: tax.taxEnabled, taxExempt })
    : calculateTaxFromDisplayPrice(amountCents, tax.taxRate, tax.taxEnabled && !taxExempt);
}

export const cartSum =
  (part: 'taxAmount' | 'preTaxAmount') =>
  (
    lines: readonly TaxedLine[],
    taxRate: number,
    taxEnabled: boolean,
    components?: TaxSettings['components'],
  ): number => {
    const tax = { taxRate, taxEnabled, components };
    return Math.round(
      sumBy(lines, (line) => decomposeLine(line.quantity * line.priceCents, tax, line.taxExempt)[part]),
    );
  };

export const calculateCartTax = cartSum('taxAmount');

/** One entry for each code, in the order of first appearance. */
export function mergeComponentAmounts(...lists: unknown[]): TaxComponentAmount[] {
  const merged = new Map<string, TaxComponentAmount>();
  for (const entry of lists.flatMap(asRecords)) {
    const code = firstText(entry.code)?.toUpperCase();
    if (!code) continue;
    const cents = firstNumber(entry.cents) ?? 0;
    const known = merged.get(code);
    if (known) known.cents += cents;
    else
      merged.set(code, {
        code,
        name: firstText(entry.name) ?? code,
        rate_percent: ratePercent(entry.rate_percent),
        cents,
      });
  }
  return [...merged.values()];
}

export const buildTaxBreakdownSnapshot = (components?: readonly TaxComponentAmount[] | null): TaxBreakdown => ({
  pricing_mode: 'inclusive_flat',
  components: (components ?? []).map(({ code, name, rate_percent, cents }) => ({
    code,
    name,
    rate_percent,
    cents: wholeCents(cents),
  })),
});

/**
 * What a return gives back of a sale's taxes, or what a shortage leaves of them, split as the sale's own. As much as the
 * sale held gives each of them whole.
 */
export function shareTax(saleComponents: unknown, taxCents: number): TaxComponentAmount[] {
  const { components } = buildTaxBreakdownSnapshot(mergeComponentAmounts(saleComponents));
  const centsOf = (component: TaxComponentAmount) => component.cents;
  return sumBy(components, centsOf) > 0 ? shareOut(taxCents, components, centsOf) : [];
}

/** The tax that goes back with a return: the same share of what the sale was charged, whatever the rates are now. */
export function proportionalReturnTax(
  saleComponents: unknown,
  saleTaxCents: number,
  returnedCents: number,
  soldCents: number,
): { taxCents: number; components: TaxComponentAmount[] } {
  if (!(soldCents > 0 && returnedCents > 0)) return { taxCents: 0, components: [] };
  const taxCents = wholeCents(saleTaxCents * Math.min(1, returnedCents / soldCents));
  return { taxCents, components: shareTax(saleComponents, taxCents) };
}

interface TaxedSaleLine {
  subtotal_cents: number;
  metadata: { tax_components: readonly TaxComponentAmount[] };
}

/** The tax of a sale is that of its lines, each rounded by itself. A coupon takes its share off all of it. */
export function amountsOfLines(lines: readonly TaxedSaleLine[], totalCents: number) {
  const gross = sumBy(lines, (line) => line.subtotal_cents);
  let components = mergeComponentAmounts(...lines.map((line) => line.metadata.tax_components));
  let tax_cents = sumBy(components, ({ cents }) => cents);
  if (totalCents < gross)
    ({ taxCents: tax_cents, components } = proportionalReturnTax(components, tax_cents, totalCents, gross));
  return {
    amounts: { subtotal_cents: totalCents - tax_cents, tax_cents, total_cents: totalCents },
    tax_breakdown: buildTaxBreakdownSnapshot(components),
  };
}
