/*
 * Holds the order, wording and checks of the product wizard as constants and plain functions,
 * without state. The list of chips is the source of the step order and of the `WizardStep` type.
 * The two validators give back the first problem they find, or null when the step may go on. The
 * previews turn typed answers into short texts and block nothing.
 */
import { PATTERN_C_SPLIT_MIN } from '#features/till/layout.ts';
import { unformatMoney } from '#lib/money.ts';
import {
  BARCODE_ALREADY_USED_TITLE,
  type CodeKind,
  describeBarcodeAlreadyUsed,
  describeSkuAlreadyUsed,
  SKU_ALREADY_USED_TITLE,
} from '#services/catalog/products/save-errors.ts';
import { parseOptionalCostCents, parseRequiredPriceCents } from '#services/catalog/units/typed-amounts.ts';
import type { Problem } from '#services/catalog/units/unit-payload.ts';

/**
 * The order here is the order of the wizard. `as const` keeps the keys as literal types, so a new
 * key also asks for its entry in `STAGE_TITLES`.
 */
export const CREATE_PRODUCT_STAGE_CHIPS = [
  { key: 'about', label: 'About' },
  { key: 'pricing', label: 'Pricing' },
  { key: 'uom', label: 'Ways to sell' },
  { key: 'stock', label: 'Opening stock' },
] as const;

export const CREATE_WIZARD_STEPS = CREATE_PRODUCT_STAGE_CHIPS.map(({ key }) => key);

export type WizardStep = (typeof CREATE_WIZARD_STEPS)[number];

export const CREATE_PRODUCT_WAYS_TO_SELL_CHIPS = [
  { id: 'single', label: 'One size', body: 'The unit you priced is enough.' },
  { id: 'multi', label: 'Different sizes', body: 'Cartons, trays, packs, and other sizes.' },
] as const;

/**
 * `ask` is the state before a choice and has no chip of its own.
 */
export type WaysToSell = 'ask' | 'single' | 'multi';

export const CREATE_PRODUCT_PATTERN_SPLIT_MIN = PATTERN_C_SPLIT_MIN;
export const CREATE_PRODUCT_SIMILAR_NAME_MIN_CHARS = 3;

/**
 * Pricing is where the product is first written. The steps after it need its id.
 */
export const productPersistsOnStep = (step: WizardStep): boolean => step === 'pricing';

/**
 * On `stock` the index is 3, and entry 4 doesn't exist, so the answer is null. On `about` it is 0,
 * which leads to `pricing`.
 */
export const nextCreateWizardStep = (step: WizardStep): WizardStep | null =>
  CREATE_WIZARD_STEPS[CREATE_WIZARD_STEPS.indexOf(step) + 1] ?? null;

export const shouldShowWaysToSellEditor = (choice: WaysToSell): boolean => choice === 'multi';

export const waysToSellRequiresChoice = (choice: WaysToSell): boolean => choice === 'ask';

export function validateAboutProductFields(fields: {
  name: string;
  /** Of the product that holds the code. Empty where it is not known. */
  skuConflictName: string | null;
  barcodeConflictName: string | null;
  lowStockThreshold: string;
}): (Problem & { kind?: CodeKind }) | null {
  const { name, skuConflictName, barcodeConflictName, lowStockThreshold } = fields;
  if (!name.trim()) return { title: 'Name needed', message: 'Please type the product name.' };
  // Compared with null, because an empty name still means a conflict, with an owner that isn't
  // known.
  if (skuConflictName !== null)
    return { title: SKU_ALREADY_USED_TITLE, message: describeSkuAlreadyUsed(skuConflictName), kind: 'sku' };
  if (barcodeConflictName !== null)
    return {
      title: BARCODE_ALREADY_USED_TITLE,
      message: describeBarcodeAlreadyUsed(barcodeConflictName),
      kind: 'barcode',
    };
  // Empty passes, and the save puts the default in. "0" passes, "-1" doesn't, and "abc" gives NaN,
  // which fails the comparison and is refused.
  if (lowStockThreshold === '' || Number.parseInt(lowStockThreshold, 10) >= 0) return null;
  return { title: 'Check low-stock number', message: 'Use 0 or a higher number.' };
}

export function validatePricingFields(fields: { price: string; cost: string; baseUnitName: string }): Problem | null {
  if (!fields.baseUnitName.trim())
    return { title: 'Choose a unit', message: 'Pick what one item is — a piece, bottle, tin, or similar.' };
  // 0.004 is above 0 as typed, and would be given away.
  if (!parseRequiredPriceCents(fields.price))
    return { title: 'Price needed', message: 'Please enter a selling price greater than 0.' };
  // A blank cost is allowed, so the test is for `invalid` and not for a missing amount.
  if (!parseOptionalCostCents(fields.cost).invalid) return null;
  return { title: 'Check cost price', message: 'Cost must be 0 or more. Leave it blank if you do not know it.' };
}

const STAGE_TITLES = {
  about: 'About this product',
  pricing: 'Set the price',
  uom: 'Ways to sell',
  stock: 'Opening stock',
};

export const createProductStageTitle = (step: WizardStep): string => STAGE_TITLES[step];

/**
 * `stock` has no entry, because its label depends on the width and on whether there is something
 * to save.
 */
const NEXT_LABELS = { about: 'Next: Price', pricing: 'Next: Ways to sell', uom: 'Continue' };

export const FULL_NEXT_LABEL_MIN_WIDTH = 400;

/**
 * On `stock`, a width of 399 gives "Save" and 400 gives "Save and finish". With nothing to save it
 * is "Finish" at any width.
 */
export function createProductNextLabel(step: WizardStep, willSave = true, width = FULL_NEXT_LABEL_MIN_WIDTH): string {
  if (step !== 'stock') return NEXT_LABELS[step];
  if (!willSave) return 'Finish';
  return width < FULL_NEXT_LABEL_MIN_WIDTH ? 'Save' : 'Save and finish';
}

export const createProductSkuPreview = (text: string): string => text.trim() || 'Generated on Pricing Next';

export const createProductBarcodePreview = createProductSkuPreview;

/**
 * Only text that can't be read as a price shows as needed. The check in `validatePricingFields` is
 * stricter and refuses 0 too.
 */
export const createProductPricePreview = (text: string): string =>
  parseRequiredPriceCents(text) === null ? 'Needed' : text.trim();

/**
 * An invalid cost is flagged before its text is shown. A blank one is no mistake and reads "Not
 * set".
 */
export const createProductCostPreview = (text: string): string =>
  parseOptionalCostCents(text).invalid ? 'Check cost' : unformatMoney(text).trim() || 'Not set';

export const createProductCategoryPreview = (label?: string | null): string => label?.trim() || 'Not set';

/**
 * `ask` matches no chip and so gets the fallback.
 */
export const createProductWaysToSellPreview = (choice: WaysToSell): string =>
  CREATE_PRODUCT_WAYS_TO_SELL_CHIPS.find(({ id }) => id === choice)?.label ?? 'Not chosen yet';

/**
 * Two different zeros: "Add later" when the switch is off, "None yet" when it is on but no
 * quantity above 0 has been typed.
 */
export function createProductOpeningStockPreview(addNow: boolean, quantity: number): string {
  if (!addNow) return 'Add later';
  return quantity > 0 ? String(quantity) : 'None yet';
}

export function createProductPersistHint(step: WizardStep, isSaved: boolean): string {
  if (isSaved) return 'Product saved';
  return step === 'about' ? 'Validates only — saves on Pricing Next' : 'Saves on Pricing Next';
}
