/*
 * Lists, adds, changes and removes a business's suppliers, and tells the outlet when the phone
 * number or email beside a known name becomes another. The routes take the business from the
 * actor's store, not from the path. Adding and changing both save first and then hand the new row
 * and the earlier one to tellOfOtherContact, which sends the message and, where a name or a
 * contact has gone, stores a removed copy of the earlier row. Later comparisons look through those
 * copies, so any further way of writing suppliers needs the same call after its save.
 */
import { customerPhonesMatch, looksLikePhone } from '#lib/trade/people/phone-keys.ts';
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

/**
 * The flag is stored as a number and goes out as true for 1 alone. The outlets are queried per
 * supplier, so a list of 40 runs that query 40 times.
 */
const supplierRecord = (cloud: Cloud, supplier: Row<'suppliers'>) => ({
  ...pick(supplier, ['id', ...FIELDS, 'created_at']),
  is_active: supplier.is_active === 1,
  assigned_stores: cloud.db.all(OUTLETS_SQL, supplier.id),
});

/**
 * Both names are compared as asTyped returns them. Removed suppliers are left out, so their names
 * can be given again.
 */
const namesake = (cloud: Cloud, merchant_id: string | null, name: string) =>
  cloud.db.where('suppliers', { merchant_id, deleted_at: null }).find((each) => asTyped(each.name) === asTyped(name));

/** By which they are reached, and whether two of them lead to the same people. */
const REACHED_BY = {
  // Only digits are dialled as they are read: letters, and digits of other scripts, pass for another number.
  contact_phone: (one: string, other: string | null) =>
    one === other || (looksLikePhone(other ?? '') && customerPhonesMatch(one, other)),
  contact_email: (one: string, other: string | null) => asTyped(one) === asTyped(other ?? ''),
};

const FIELDS_REACHED = ['contact_phone', 'contact_email'] as const;

/**
 * Who orders or pays goes by the number and address that stand beside a name. Whoever gives that name to another supplier
 * changes them too. Call with what has the new ones, and what it was before.
 */
function tellOfOtherContact({ cloud, actor }: WorkCall, supplier: Row<'suppliers'>, before?: Row<'suppliers'>): void {
  const { id, merchant_id, name } = supplier;
  const isNamesake = (other: Row<'suppliers'>) => asTyped(other.name) === asTyped(name);
  // Removed rows take part too. Their deletion times begin with a digit and sort before 'never',
  // so findLast meets a present supplier first, and failing that the one removed last.
  const oldestFirst = cloud.db
    .where('suppliers', { merchant_id })
    .filter((other) => other.id !== id && isNamesake(other))
    .sort((a, b) => (a.deleted_at ?? 'never').localeCompare(b.deleted_at ?? 'never'));
  const by = displayName(cloud, actor.userId);
  for (const field of FIELDS_REACHED) {
    // After a change, a field matters if it or the name differs. For a supplier without an earlier
    // row it matters if it is filled in.
    if (before ? before.name === name && before[field] === supplier[field] : !supplier[field]) continue;
    const stoodHere = before?.[field] && isNamesake(before);
    // The row's own earlier contact is tried first, and namesakes only if it had none under this
    // name. A supplier renamed from A to B with its phone unchanged passes the first comparison,
    // but is still held against the phone of an earlier B.
    const earlier = [before, stoodHere ? undefined : oldestFirst.findLast((other) => other[field])];
    const other = earlier.find((each) => each?.[field] && !REACHED_BY[field](each[field], supplier[field]));
    if (!other) continue;
    const now = supplier[field] || (field === 'contact_email' ? 'no address' : null);
    tellOf(cloud, {
      store_id: actor.store.id,
      by: actor.userId,
      type: 'supplier_phone',
      subject: `Phone numbers and addresses of suppliers changed by ${by}`,
      body: 'Whoever orders from these suppliers, or pays them, now does so by the new ones. Please see whether they are theirs.',
      line: `${withPhone(other.name, other[field])}, now ${withPhone(name, now)}`,
    });
  }
  // Clearing a phone today and entering another tomorrow would otherwise go unnoticed: by then the
  // earlier row has no phone, and the removed copy alone still holds the old one. A phone replaced
  // in one step needs no copy, since both rows are at hand.
  const isGone = before && (!isNamesake(before) || FIELDS_REACHED.some((field) => before[field] && !supplier[field]));
  // What stood beside a name stays known as removed.
  if (isGone) create(cloud, 'suppliers', { ...before, id: null, deleted_at: cloud.nowIso() });
}

const EDIT = ['warehouse:update', 'inventory:update'] as const;

/**
 * The id of another business's supplier, or of a removed one, finds no row here.
 */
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
    // The checked name comes last so that it replaces the one pickTyped took from the body.
    const form = { ...pickTyped(body, FIELDS), name: requireText(body, 'name') };
    return oncePerForm(call, 'suppliers', { merchant_id }, (id, first) => {
      const known = namesake(cloud, merchant_id, form.name);
      // A namesake with this form's own id is the same supplier, so it raises no conflict.
      const isTaken = known && known.id !== id;
      const before = isTaken ? known : first;
      if (isTaken && !isFlagOn(body.use_existing))
        throw conflict(`${known.name} is already one of your suppliers.`, 'SUPPLIER_EXISTS');
      // With use_existing the known supplier is saved under its own id with what missingIn returns
      // for the form, and becomes active again.
      const supplier = isTaken
        ? save(cloud, 'suppliers', { ...missingIn(known, form), id: known.id, is_active: true })
        : create(cloud, 'suppliers', { ...form, id, merchant_id });
      tellOfOtherContact(call, supplier, before);
      if (outlet) save(cloud, 'outlet_suppliers', { store_id: outlet.id, supplier_id: supplier.id });
      return supplierRecord(cloud, supplier);
    });
  }),

  'PATCH /merchants/:merchantId/suppliers/:id': inBusiness(EDIT, (call) => {
    const { cloud, body } = call;
    const before = knownSupplier(call);
    // A change may leave the name out. One that is sent must pass the same check as on creation,
    // before anything is saved.
    if (body.name !== undefined) requireText(body, 'name');
    const supplier = save(cloud, 'suppliers', { ...pickTyped(body, FIELDS), id: before.id });
    tellOfOtherContact(call, supplier, before);
    return supplierRecord(cloud, supplier);
  }),

  'DELETE /merchants/:merchantId/suppliers/:id': inBusiness(EDIT, (call) =>
    remove(call.cloud, 'suppliers', { id: knownSupplier(call).id }),
  ),
});
