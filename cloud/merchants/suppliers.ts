import { customerPhonesMatch } from '#lib/trade/people/phone-keys.ts';
import { isFlagOn } from '#lib/values.ts';
import { described, oncePerForm } from '../core/call.ts';
import type { Cloud } from '../core/cloud.ts';
import { asTyped, missingIn, pick, pickTyped, requireText } from '../core/input.ts';
import { conflict, found } from '../core/refusal.ts';
import { create, remove, save } from '../core/rows.ts';
import { enteredColumns, type Row } from '../core/tables.ts';
import { outletMadeFor } from '../members/access.ts';
import { inBusiness, type WorkCall } from '../members/entries.ts';
import { displayName } from '../members/members.ts';
import { tellOf, withPhone } from '../messages/send.ts';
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

/**
 * Who orders or pays calls the number that stands here. Whoever removes a supplier and adds them anew gives them another one
 * too. Call with what has the new name or number, and what it was before.
 */
function tellOfOtherNumber({ cloud, actor }: WorkCall, supplier: Row<'suppliers'>, before?: Row<'suppliers'>): void {
  const { merchant_id, name, contact_phone } = supplier;
  if (before?.name === name && before.contact_phone === contact_phone) return;
  const removed = cloud.db.where('suppliers', { merchant_id }).filter(({ deleted_at }) => deleted_at);
  const earlier = [before, removed.findLast((each) => asTyped(each.name) === asTyped(name))];
  const other = earlier.find((each) => each?.contact_phone && !customerPhonesMatch(each.contact_phone, contact_phone));
  if (!other) return;
  const by = displayName(cloud, actor.userId);
  tellOf(cloud, {
    store_id: actor.store.id,
    by: actor.userId,
    type: 'supplier_phone',
    subject: `Phone numbers of suppliers changed by ${by}`,
    body: 'Whoever orders from these suppliers, or pays them, now does so by the new number. Please see whether it is theirs.',
    line: `${withPhone(other.name, other.contact_phone)}, now ${withPhone(name, contact_phone)}`,
  });
}

const EDIT = ['warehouse:update', 'inventory:update'] as const;

function knownSupplier({ cloud, params, actor }: WorkCall): Row<'suppliers'> {
  const filter = { id: params.id, merchant_id: actor.store.merchant_id ?? '', deleted_at: null };
  return found(cloud.db.find('suppliers', filter), 'Supplier');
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
      tellOfOtherNumber(call, supplier);
      if (outlet) save(cloud, 'outlet_suppliers', { store_id: outlet.id, supplier_id: supplier.id });
      return supplierRecord(cloud, supplier);
    });
  }),

  'PATCH /merchants/:merchantId/suppliers/:id': inBusiness(EDIT, (call) => {
    const { cloud, body } = call;
    const before = knownSupplier(call);
    if (body.name !== undefined) requireText(body, 'name');
    const supplier = save(cloud, 'suppliers', { ...pickTyped(body, FIELDS), id: before.id });
    tellOfOtherNumber(call, supplier, before);
    return supplierRecord(cloud, supplier);
  }),

  'DELETE /merchants/:merchantId/suppliers/:id': inBusiness(EDIT, (call) =>
    remove(call.cloud, 'suppliers', { id: knownSupplier(call).id }),
  ),
});
