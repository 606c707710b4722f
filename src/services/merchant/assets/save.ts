/*
 * Saves the forms for catalogs, warehouses and suppliers. Each save function creates a record when
 * `edited` is undefined and otherwise updates the one it names. An update sends only the
 * difference between what the dialog opened with and what it holds now, worked out by `changesOf`;
 * a creation sends the input as given. The form's id goes along with creations only.
 */
import { editSince, withEach } from '#lib/values.ts';
import { createMerchantCatalog, updateMerchantCatalog } from '#services/cloud/business/catalogs.ts';
import { type SupplierText, updateMerchantSupplier } from '#services/cloud/business/outlet-assets.ts';
import { warehouseService } from '#services/warehouse/warehouse-service.ts';
import { createWarehouse, updateWarehouse } from '#services/warehouse/warehouses.ts';

export type CatalogInput = { name: string; code?: string; is_default?: boolean };

export type WarehouseInput = {
  name: string;
  code?: string;
  address_line1?: string;
  latitude?: number | null;
  longitude?: number | null;
};

export type SupplierInput = { name: string } & Partial<Record<SupplierText, string>>;

/** The record that is edited, and what its dialog opened with. */
export interface Edited<Input> {
  /**
   * Names the record to update; the input types themselves carry no id.
   */
  id: string;
  initial: Input;
}

/** Texts trimmed; what is empty, unset or switched off is left out. */
export function filledFields<Input extends object>(values: Input): Input {
  // Zero has to survive the filter because a latitude or longitude of 0 is a real place. `{ name:
  // ' Main ', code: '', latitude: 0 }` becomes `{ name: 'Main', latitude: 0 }`, while null,
  // undefined and false drop out.
  const trimmed = Object.entries(values).map(([key, value]) => [key, typeof value === 'string' ? value.trim() : value]);
  return Object.fromEntries(trimmed.filter(([, value]) => value || value === 0));
}

/** Only what was changed, since a colleague may have mended another field. One that was emptied is cleared. */
function changesOf<Input extends Record<string, unknown>>(initial: Input, input: Input) {
  // Puts the opening values in the same trimmed, sparse form as a filled input, so that stray
  // spaces in them don't count as an edit. `input` itself is not trimmed here.
  const before = filledFields(initial);
  // Names from both sides are needed: a field that was emptied is missing from the input, and a
  // newly filled one is missing from `before`.
  const names = Object.keys({ ...before, ...input });
  // Stands in for a missing field. One that was true before becomes false, so unticking
  // `is_default` is sent as false; a removed `code` becomes null.
  const whole = (fields: Input) => withEach(fields, names, (name) => (before[name] === true ? false : null));
  return editSince<Input>(whole(before), whole(input));
}

export const saveCatalog = (
  merchantId: string,
  input: CatalogInput,
  edited: Edited<CatalogInput> | undefined,
  formId: string,
) =>
  edited
    ? updateMerchantCatalog(merchantId, edited.id, changesOf(edited.initial, input))
    : createMerchantCatalog(merchantId, input, formId);

/**
 * The business is needed for a new warehouse only; an update finds its record by id alone.
 */
export const saveWarehouse = (
  merchant_id: string,
  input: WarehouseInput,
  edited: Edited<WarehouseInput> | undefined,
  formId: string,
) =>
  edited
    ? updateWarehouse(edited.id, changesOf(edited.initial, input))
    : createWarehouse({ ...input, merchant_id }, formId);

export function saveSupplier(
  merchant_id: string,
  input: SupplierInput,
  edited: Edited<SupplierInput> | undefined,
  formId: string,
) {
  if (edited) return updateMerchantSupplier(merchant_id, edited.id, changesOf(edited.initial, input));
  // Creation takes the supplier's name as `vendor_name`, so it is pulled out of the other details.
  // The update above keeps it as `name`.
  const { name, ...details } = input;
  return warehouseService.createSupplier({ ...details, merchant_id, vendor_name: name }, formId);
}
