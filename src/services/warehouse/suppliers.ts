/*
 * Reads the suppliers of an outlet from the cloud and adds new ones. A list is read leniently, row
 * by row, while the answer to a new supplier has to pass the `Created` schema or the call fails.
 * Both ways end in the same `OutletSupplierRow`, so a caller can put a new supplier next to the
 * listed ones.
 */
import * as v from 'valibot';
import { asRecord, asRecords, firstText } from '#lib/values.ts';
import { apiClient } from '../cloud/api-client.ts';
import { apiPath } from '../cloud/api-request.ts';
import type { SupplierText } from '../cloud/business/outlet-assets.ts';
import { createOfForm } from '../cloud/once-per-form.ts';
import { checked, textOrNull } from '../cloud/reply.ts';

export interface OutletSupplierRow {
  id: string;
  vendor_name: string;
  contact_name: string | null;
  contact_phone: string | null;
  contact_email: string | null;
  store_url: string | null;
  created_at: string;
}

export interface NewSupplier extends Partial<Record<SupplierText, string | null>> {
  merchant_id?: string | null;
  /** The outlet that gets it in its list at once. */
  store_id?: string;
  /** Takes the supplier of that name, which is refused otherwise. */
  use_existing?: boolean;
  vendor_name: string;
  store_url?: string | null;
}

const Created = v.object({
  id: v.string(),
  name: v.string(),
  contact_name: textOrNull,
  contact_phone: textOrNull,
  contact_email: textOrNull,
  created_at: textOrNull,
});

/** Takes a bare list or one under `data`, and drops what has no id or no name. */
export function normalizeOutletSupplierRows(reply: unknown): OutletSupplierRow[] {
  return asRecords(Array.isArray(reply) ? reply : asRecord(reply).data).flatMap((row) => {
    // The name may come under either key, and `vendor_name` goes first. A numeric id such as 7
    // becomes the text `7`.
    const [id, vendor_name] = [String(row.id ?? ''), firstText(row.vendor_name, row.name)];
    if (!id || !vendor_name) return [];
    const [contact_name, contact_phone] = [firstText(row.contact_name), firstText(row.contact_phone)];
    const [contact_email, store_url] = [firstText(row.contact_email), firstText(row.store_url)];
    return {
      id,
      vendor_name,
      contact_name,
      contact_phone,
      contact_email,
      store_url,
      created_at: firstText(row.created_at) ?? '',
    };
  });
}

export const getSuppliers = async (signal?: AbortSignal): Promise<OutletSupplierRow[]> =>
  normalizeOutletSupplierRows(await apiClient.get('/warehouses/outlet-suppliers', undefined, { signal }));

export async function createSupplier(input: NewSupplier, formId: string): Promise<OutletSupplierRow> {
  // Takes `store_url` out of what is posted. `Created` does not carry it either, so the returned
  // row gets it from the input.
  const { merchant_id, vendor_name: name, store_url = null, ...details } = input;
  // The id is part of the path, so this fails before anything is sent.
  if (!merchant_id) throw new Error('merchant_id is required to create a supplier');
  // Not awaited here: `checked` takes the pending reply and waits for it.
  const reply = createOfForm(apiPath`/merchants/${merchant_id}/suppliers`, formId, { name, ...details });
  const { name: vendor_name, ...made } = await checked(Created, reply);
  return { ...made, vendor_name, store_url, created_at: made.created_at ?? '' };
}
