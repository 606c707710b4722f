import { type Call, oncePerKey, type Routes } from '../core/call.ts';
import type { Cloud } from '../core/cloud.ts';
import { pick, pickTyped, requireText } from '../core/input.ts';
import { found } from '../core/refusal.ts';
import { create, remove, save } from '../core/rows.ts';
import { enteredColumns, type Row } from '../core/tables.ts';
import { businessActorOf } from '../members/access.ts';

const FIELDS = enteredColumns('suppliers');

const OUTLETS_SQL = `SELECT id, name FROM stores
  WHERE id IN (SELECT store_id FROM outlet_suppliers WHERE supplier_id = ?) ORDER BY name`;

const supplierRecord = (cloud: Cloud, supplier: Row<'suppliers'>) => ({
  ...pick(supplier, ['id', ...FIELDS, 'created_at']),
  is_active: supplier.is_active === 1,
  assigned_stores: cloud.db.all(OUTLETS_SQL, supplier.id),
});

const editorOf = (call: Call) => businessActorOf(call, call.params.merchantId, 'warehouse:update', 'inventory:update');

function supplierIdOf(call: Call): string {
  const filter = { id: call.params.id, merchant_id: editorOf(call).store.merchant_id ?? '', deleted_at: null };
  return found(call.cloud.db.find('suppliers', filter), 'Supplier').id;
}

export const supplierRoutes: Routes = {
  'GET /merchants/:merchantId/suppliers': (call) => {
    const merchant_id = businessActorOf(call, call.params.merchantId, 'inventory:read').store.merchant_id ?? '';
    return call.cloud.db
      .where('suppliers', { merchant_id, deleted_at: null })
      .sort((a, b) => a.name.localeCompare(b.name))
      .map((supplier) => supplierRecord(call.cloud, supplier));
  },

  'POST /merchants/:merchantId/suppliers': (call) => {
    const { cloud, body } = call;
    const { store } = editorOf(call);
    const form = { ...pickTyped(body, FIELDS), name: requireText(body, 'name') };
    return oncePerKey(call, () => {
      const supplier = create(cloud, 'suppliers', { ...form, merchant_id: store.merchant_id });
      // Whoever adds a supplier while typing a delivery must find it in their outlet's list.
      save(cloud, 'outlet_suppliers', { store_id: store.id, supplier_id: supplier.id });
      return supplierRecord(cloud, supplier);
    });
  },

  'PATCH /merchants/:merchantId/suppliers/:id': (call) => {
    const { cloud, body } = call;
    const id = supplierIdOf(call);
    if (body.name !== undefined) requireText(body, 'name');
    return supplierRecord(cloud, save(cloud, 'suppliers', { ...pickTyped(body, FIELDS), id }));
  },

  'DELETE /merchants/:merchantId/suppliers/:id': (call) => remove(call.cloud, 'suppliers', { id: supplierIdOf(call) }),
};
