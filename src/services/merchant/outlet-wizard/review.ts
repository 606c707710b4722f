// The set-up in words.
import { getCurrencySymbol } from '#lib/money.ts';
import type { OutletForm } from '../outlet-config/form.ts';
import { type PaymentOption, usableOptions } from '../outlet-config/payment-options.ts';
import {
  type CatalogOption,
  filledNames,
  formatCatalogProductCount,
  type SupplierOption,
  type WarehouseOption,
  wholeCount,
} from './options.ts';
import type { WizardStep } from './steps.ts';

/**
 * Only what the shipping line needs, so a whole OutletForm can be passed as well.
 */
type Shipping = Pick<OutletForm, 'deliveryMode' | 'deliveryFlatFee' | 'freeDeliveryThreshold' | 'currencyCode'>;

/**
 * Shows at most three names. A count of 61 with four names gives '61 products, including' and the
 * first three; a count of 2 with both names uses a colon, because nothing is left out.
 */
export function productSampleLine(count: number, names: readonly string[]): string {
  const label = formatCatalogProductCount(count);
  const sample = filledNames(names).slice(0, 3);
  if (sample.length === 0) return label;
  return `${label}${wholeCount(count) > sample.length ? ', including ' : ': '}${sample.join(', ')}`;
}

/**
 * Lists only the options that usableOptions lets through, the same test that decides whether the
 * Payments row of wizardReadiness is in order.
 */
export const enabledPaymentLabels = (options: readonly PaymentOption[]): string[] =>
  usableOptions(options).map(({ label }) => label);

/**
 * Amounts appear as they were typed, behind the currency's symbol. An empty one reads as 0.00, so
 * a flat rate in NGN without a fee is 'Flat rate · ₦0.00'.
 */
export function shippingSummary(form: Shipping): string {
  const money = (text: string) => getCurrencySymbol(form.currencyCode) + (text || '0.00');
  if (form.deliveryMode === 'flat_rate') return `Flat rate · ${money(form.deliveryFlatFee)}`;
  // Any mode that is neither of the two priced ones ends here, an unknown one included.
  if (form.deliveryMode !== 'free_over_threshold') return 'Manual delivery pricing';
  return `Free over ${money(form.freeDeliveryThreshold)} · fee ${money(form.deliveryFlatFee)}`;
}

export const fulfillmentSummary = (fromWarehouse: boolean): string =>
  fromWarehouse
    ? 'E-commerce orders draw stock from the linked warehouse'
    : 'E-commerce orders do not draw warehouse stock automatically';

/**
 * Everything the summary needs, already loaded by the caller. Nothing here fetches or changes
 * data.
 */
export interface ReviewInput {
  outletName: string;
  outletCode: string;
  currency: string;
  catalog: CatalogOption | null;
  /**
   * While this is false the lines say that products are still loading, and hasNothingToSell stays
   * false whatever the counts are.
   */
  productCountKnown: boolean;
  /**
   * Null hands over to the catalog's own count. Zero is a count of its own.
   */
  productCount: number | null;
  productNames: readonly string[];
  warehouses: readonly WarehouseOption[];
  suppliers: readonly SupplierOption[];
  posPayments: readonly PaymentOption[];
  form: Shipping & Pick<OutletForm, 'fulfillFromWarehouse'>;
}

/**
 * Uses ?? and not ||, so a productCount of 0 is kept even if the catalog reports 61.
 */
const countOf = ({ productCount, catalog }: ReviewInput) => productCount ?? catalog?.productCount ?? 0;

const nameList = (named: readonly { name: string }[]) => named.map(({ name }) => name).join(', ');

/**
 * Without a usable option the joined text is empty, and the fallback takes its place.
 */
const tenderLine = ({ posPayments }: ReviewInput) =>
  enabledPaymentLabels(posPayments).join(', ') || 'No in-store tender';

function catalogLine(input: ReviewInput): string {
  if (!input.catalog) return 'No catalog selected';
  const count = input.productCountKnown ? formatCatalogProductCount(countOf(input)) : 'Product count still loading';
  const stores = input.catalog.assignedStoreNames.join(', ') || 'No stores connected yet';
  return `${input.catalog.name} · ${count} · ${stores}`;
}

/**
 * wizardReadiness tests how this text begins to tell whether there are products. Changing the
 * wording of an empty count changes that row's `ok` too.
 */
function productLine(input: ReviewInput): string {
  if (!input.catalog) return 'Choose a catalog first';
  return input.productCountKnown ? productSampleLine(countOf(input), input.productNames) : 'Product list still loading';
}

/**
 * A blank address gives way to `location`. toWizardWarehouseOption fills that with '—' when there
 * is no code, so its options show the dash and not 'No address'.
 */
const warehouseLine = ({ name, isDefault, address, location }: WarehouseOption) =>
  `${name} (${isDefault ? 'Default' : 'Additional'}) · ${address.trim() || location || 'No address'}`;

/**
 * `step` is the wizard step that the row belongs to. Several rows share 'operations', so it cannot
 * serve as a unique key.
 */
const row = (step: WizardStep, label: string, value: string) => ({ step, label, value });

/**
 * Always the same eight rows in the same order. Whatever is missing is put into words and its row
 * is not left out.
 */
export function wizardReviewRows(input: ReviewInput) {
  const { outletName, outletCode, currency, form } = input;
  return [
    row('outlet', 'Outlet', `${outletName || 'This outlet'} · ${outletCode || '—'} · ${currency || 'GHS'}`),
    row('catalog', 'Catalog', catalogLine(input)),
    row('products', 'Products', productLine(input)),
    row('warehouse', 'Warehouses', input.warehouses.map(warehouseLine).join('; ') || 'No warehouse assigned'),
    row('operations', 'Suppliers', nameList(input.suppliers) || 'None assigned'),
    row('operations', 'In-store payments', tenderLine(input)),
    row('operations', 'Shipping', shippingSummary(form)),
    row('operations', 'Fulfillment', fulfillmentSummary(form.fulfillFromWarehouse)),
  ];
}

/** Without products a till opens, and has nothing to sell. */
export const hasNothingToSell = (input: ReviewInput): boolean => input.productCountKnown && countOf(input) === 0;

/**
 * `isEmpty` matters only once both the catalog and the warehouse are there. Before that the lead
 * names what has to be chosen next, the catalog ahead of the warehouse.
 */
function readinessLead(hasCatalog: boolean, hasWarehouse: boolean, isEmpty: boolean): string {
  if (hasCatalog && hasWarehouse) {
    return isEmpty
      ? 'This shop has nothing to sell yet. Choose its products, or continue and do that later.'
      : 'This shop can sell. Tap a row to change it, or continue.';
  }
  if (hasCatalog) return 'Assign a warehouse to continue.';
  return hasWarehouse ? 'Choose a catalog to continue.' : 'Choose a catalog first. A warehouse comes after that.';
}

/** What is in place, and what is still missing. */
export function wizardReadiness(input: ReviewInput) {
  const { catalog, warehouses, suppliers, form } = input;
  const [hasCatalog, hasWarehouse] = [catalog !== null, warehouses.length > 0];
  // Kept in a variable because it is both shown and tested below.
  const products = productLine(input);
  // `ok` tells whether a row is in order, and `required` is set only on the catalog and the
  // warehouse. Products are not ok without a catalog or with a text that starts with '0 products';
  // '10 products' passes, and so does a list that is still loading.
  const rows = [
    { ...row('catalog', 'Catalog', catalog?.name ?? 'Not chosen'), ok: hasCatalog, required: true },
    { ...row('products', 'Products', products), ok: hasCatalog && !products.startsWith('0 products') },
    { ...row('warehouse', 'Warehouse', nameList(warehouses) || 'None assigned'), ok: hasWarehouse, required: true },
    { ...row('operations', 'Suppliers', `${suppliers.length || 'None'} assigned`), ok: true },
    { ...row('operations', 'Payments', tenderLine(input)), ok: usableOptions(input.posPayments).length > 0 },
    { ...row('operations', 'Shipping', shippingSummary(form)), ok: true },
    { ...row('operations', 'Fulfillment', fulfillmentSummary(form.fulfillFromWarehouse)), ok: true },
  ];
  return { lead: readinessLead(hasCatalog, hasWarehouse, hasNothingToSell(input)), rows };
}
