import { isFlagOn } from '#lib/values.ts';
import { described, oncePerForm } from '../core/call.ts';
import type { Cloud } from '../core/cloud.ts';
import { asTyped, missingIn, pick, pickTyped, requireText } from '../core/input.ts';
import { conflict, found } from '../core/refusal.ts';
import { create, remove, save } from '../core/rows.ts';
import { enteredColumns, type Row } from '../core/tables.ts';
import { outletMadeFor } from '../members/access.ts';
import { inBusiness, type WorkCall } from '../members/entries.ts';
import { supplierCalls } from './calls.ts';

const FIELDS = enteredColumns('suppliers');

const OUTLETS_SQL = `SELECT id, name FROM stores
  WHERE id IN (SELECT store_id FROM outlet_suppliers WHERE supplier_id = ?) ORDER BY name`;

const supplierRecord = (cloud: Cloud, supplier: Row<'suppliers'>) => ({
  ...pick(supplier, ['id', ...FIELDS, 'created_at']),
  is_active: supplier.is_active === 1,
  assigned_stores: cloud.db.all(OUTLETS_SQL, supplier.id),
});

const namesake = (cloud: Cloud, merchant_id: string | null, name: string) =>
  cloud.db.where('suppliers', { merchant_id, deleted_at: null }).find((each) => asTyped(each.name) === asTyped(name));

const EDIT = ['warehouse:update', 'inventory:update'] as const;

function supplierIdOf({ cloud, params, actor }: WorkCall): string {
  const filter = { id: params.id, merchant_id: actor.store.merchant_id ?? '', deleted_at: null };
  return found(cloud.db.find('suppliers', filter), 'Supplier').id;
}

export const supplierRoutes = described(supplierCalls, {
  'GET /merchants/:merchantId/suppliers': inBusiness('inventory:read', (call) => {
    const merchant_id = call.actor.store.merchant_id ?? '';
    return call.cloud.db
      .where('suppliers', { merchant_id, deleted_at: null })
      .sort((a, b) => a.name.localeCompare(b.name))
      .map((supplier) => supplierRecord(call.cloud, supplier));
  }),

  'POST /merchants/:merchantId/suppliers': inBusiness(EDIT, (call) => {
    const { cloud, body } = call;
    const { merchant_id } = call.actor.store;
    const outlet = outletMadeFor(call, merchant_id, ...EDIT);
    const form = { ...pickTyped(body, FIELDS), name: requireText(body, 'name') };
    return oncePerForm(call, 'suppliers', { merchant_id }, (id) => {
      const known = namesake(cloud, merchant_id, form.name);
      const isTaken = known && known.id !== id;
      if (isTaken && !isFlagOn(body.use_existing))
        throw conflict(`${known.name} is already one of your suppliers.`, 'SUPPLIER_EXISTS');
      const supplier = isTaken
        ? save(cloud, 'suppliers', { ...missingIn(known, form), id: known.id, is_active: true })
        : create(cloud, 'suppliers', { ...form, id, merchant_id });
      if (outlet) save(cloud, 'outlet_suppliers', { store_id: outlet.id, supplier_id: supplier.id });
      return supplierRecord(cloud, supplier);
    });
  }),

  'PATCH /merchants/:merchantId/suppliers/:id': inBusiness(EDIT, (call) => {
    const { cloud, body } = call;
    const id = supplierIdOf(call);
    if (body.name !== undefined) requireText(body, 'name');
    return supplierRecord(cloud, save(cloud, 'suppliers', { ...pickTyped(body, FIELDS), id }));
  }),

  'DELETE /merchants/:merchantId/suppliers/:id': inBusiness(EDIT, (call) =>
    remove(call.cloud, 'suppliers', { id: supplierIdOf(call) }),
  ),
});
