import type { JsonRecord } from '#lib/values.ts';
import type { SpecField } from './platform-catalog.ts';

/** Where a product stands: in the platform's categories, and on the outlet's own shelves. */
export interface ProductTaxonomyValue {
  subcategoryId: string | null;
  /** The version of the category's fields that `specValues` were entered against. */
  specSchemaVersion: number;
  specValues: JsonRecord;
  shelfLabelId: string | null;
}

export const EMPTY_PRODUCT_TAXONOMY: ProductTaxonomyValue = {
  subcategoryId: null,
  specSchemaVersion: 1,
  specValues: {},
  shelfLabelId: null,
};

/** By key, the required fields that are empty. False, 0 and an empty list are answers. */
export function validateSpecForm(fields: readonly SpecField[], values: JsonRecord): Record<string, string> {
  const missing = fields.filter(({ key, is_required }) => is_required && (values[key] ?? '') === '');
  return Object.fromEntries(missing.map(({ key, label }) => [key, `${label} is required`]));
}
