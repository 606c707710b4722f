/*
 * Answers the calls on institutions and their departments: listing, adding, changing and removing
 * them. The two calls without an institution in their path work from the caller's outlet, while
 * the others go through `ofInstitution`, which takes the business to check from the institution
 * that the path names. The handlers then look up the institution or department from the path and
 * write through `create`, `save` and `remove`. Additions run inside `oncePerForm`, which hands
 * them the id to use. Before a row is removed, what points at it is dealt with: customers block
 * the removal of an institution, but are only detached from a department.
 */
import { asRecord, clamp, firstNumber, firstText, isFlagOn, parseJson, withChoices } from '#lib/values.ts';
import { outletParams, reachesOutletSql } from '../core/audiences.ts';
import { type Call, described, oncePerForm } from '../core/call.ts';
import { withLoaded } from '../core/field-changes.ts';
import { pickTyped, requireNumber, requireText, slugOf } from '../core/input.ts';
import { conflict, found, invalid } from '../core/refusal.ts';
import { create, remove, save } from '../core/rows.ts';
import { enteredColumns, type Patch, type Row } from '../core/tables.ts';
import { queryWire, wire, wireRows } from '../core/wire.ts';
import { businessActorOf } from '../members/access.ts';
import { atOutlet, entry } from '../members/entries.ts';
import { institutionCalls } from './calls.ts';

const institutionOf = ({ cloud, params }: Call): Row<'institutions'> =>
  found(cloud.db.get('institutions', params.institutionId), 'Institution');

/** At an outlet of the business that keeps the institution of the path. */
const ofInstitution = entry((call, ...needs) => businessActorOf(call, institutionOf(call).merchant_id, ...needs));

/**
 * Looks for both ids at once, so a department that exists under another institution counts as not
 * found. Without the second condition, access to one institution would reach the departments of
 * others.
 */
function departmentOf(call: Call): Row<'departments'> {
  const filter = { id: call.params.departmentId, institution_id: institutionOf(call).id };
  return found(call.cloud.db.find('departments', filter), 'Department');
}

/**
 * The id comes after the patch, so the row that is written is the institution of the path,
 * whatever the patch holds.
 */
function changeInstitution(call: Call, patch: Patch<'institutions'>) {
  const { id } = institutionOf(call);
  return wire(call.cloud.db, 'institutions', save(call.cloud, 'institutions', { ...patch, id }));
}

/**
 * Takes whole days of the month and returns them without duplicates in rising order: [15, 1, 15]
 * becomes [1, 15]. An empty list is valid and stays empty. Anything that is not a list, or holds a
 * single bad day such as 0, 32 or "5", is refused as a whole.
 */
function readDays(value: unknown): number[] {
  const isDay = (day: unknown): day is number => Number.isInteger(day) && Number(day) >= 1 && Number(day) <= 31;
  if (!Array.isArray(value) || !value.every(isDay)) throw invalid('assigned_dates', 'Choose days from 1 to 31.');
  return [...new Set(value)].sort((a, b) => a - b);
}

export const institutionRoutes = described(institutionCalls, {
  'GET /institutions/me': atOutlet('customers:read', (call) => {
    // Without a limit 100 rows are returned; 0 is raised to 1 and 9999 cut to 500. The query
    // itself has no limit, so the cut happens after the rows are sorted by name.
    const limit = clamp(firstNumber(call.query.limit) ?? 100, 1, 500);
    const condition = `${reachesOutletSql('institutions')} AND deleted_at IS NULL ORDER BY name`;
    const all = queryWire(call.cloud.db, 'institutions', condition, outletParams(call.actor.store));
    return { data: all.slice(0, limit) };
  }),

  'POST /institutions': atOutlet('partners:create', (call) => {
    const { cloud, body } = call;
    // The business comes from the caller's outlet and not from the body, so nobody adds an
    // institution to another business by naming it.
    const { merchant_id } = call.actor.store;
    const name = requireText(body, 'name');
    const slug = slugOf(firstText(body.slug) ?? name);
    return oncePerForm(call, 'institutions', { merchant_id }, (id) => {
      // A slug is unique only among the undeleted institutions of one business. A row that has
      // this form's own id is no conflict, so the same form sent again is not refused because of
      // what it created itself.
      const namesake = cloud.db.find('institutions', { merchant_id, slug, deleted_at: null });
      if (namesake && namesake.id !== id) throw conflict('An institution with this slug exists.');
      return wire(cloud.db, 'institutions', create(cloud, 'institutions', { id, merchant_id, name, slug }));
    });
  }),

  'DELETE /institutions/:institutionId': ofInstitution('partners:delete', (call) => {
    const { id } = institutionOf(call);
    // A customer counts whether the institution is their own or that of their employer. One
    // undeleted customer is enough to refuse, and the check stands before both removals so that a
    // refusal leaves everything in place.
    const sql = 'SELECT 1 FROM customers WHERE ? IN (institution_id, employer_institution_id) AND deleted_at IS NULL';
    if (call.cloud.db.first(sql, id)) throw conflict('Customers still stand under this institution.');
    remove(call.cloud, 'departments', { institution_id: id });
    remove(call.cloud, 'institutions', { id });
  }),

  'PATCH /institutions/:institutionId/settings': ofInstitution('partners:update', (call) =>
    changeInstitution(call, { is_branch: isFlagOn(call.body.is_branch) }),
  ),

  'PATCH /institutions/:institutionId/minimum-order': ofInstitution('partners:update', (call) => {
    const minimum_order_cents = requireNumber(call.body, 'minimum_order_cents');
    // Zero passes and is stored like any other amount.
    if (minimum_order_cents < 0) throw invalid('minimum_order_cents', 'The minimum order cannot be below zero.');
    return changeInstitution(call, { minimum_order_cents });
  }),

  'PATCH /institutions/:institutionId/notices': ofInstitution('partners:update', (call) =>
    changeInstitution(call, pickTyped(call.body, ['notices'])),
  ),

  'GET /institutions/:institutionId/departments': ofInstitution('customers:read', (call) => ({
    data: wireRows(call.cloud.db, 'departments', {
      institution_id: institutionOf(call).id,
      deleted_at: null,
    }),
  })),

  'POST /institutions/:institutionId/departments': ofInstitution('partners:create', (call) => {
    // The parent comes from the path. It is also part of what `oncePerForm` is given, so the form
    // is tied to this institution.
    const institution_id = institutionOf(call).id;
    const name = requireText(call.body, 'name');
    return oncePerForm(call, 'departments', { institution_id }, (id) =>
      wire(call.cloud.db, 'departments', create(call.cloud, 'departments', { id, institution_id, name })),
    );
  }),

  'DELETE /institutions/:institutionId/departments/:departmentId': ofInstitution('partners:delete', (call) => {
    const { cloud } = call;
    const { id } = departmentOf(call);
    // Customers outlive their department: their link is cleared before the department goes, or
    // they would keep pointing at a removed one.
    for (const customer of cloud.db.where('customers', { department_id: id, deleted_at: null })) {
      save(cloud, 'customers', { id: customer.id, department_id: null });
    }
    remove(cloud, 'departments', { id });
  }),

  'PATCH /institutions/:institutionId/departments/:departmentId/settings': ofInstitution('partners:update', (call) => {
    const { cloud, body } = call;
    const { id, assigned_dates } = departmentOf(call);
    // The days are taken out of `loaded` because they are merged by hand below; only the other
    // loaded values go on to `withLoaded`.
    const { assigned_dates: shown, ...loaded } = asRecord(body.loaded);
    // The days that two people tick are joined, so neither replaces the other's.
    const stands = readDays(parseJson(assigned_dates) ?? []);
    // Three lists meet here: the days now sent, those the sender had been shown, and those stored
    // at present. Where the sender does not say what was shown, the stored days stand in for it.
    // An empty list is still truthy, so unticking every day is a change, while a body without
    // `assigned_dates` skips the merge.
    const days = body.assigned_dates && withChoices(readDays(body.assigned_dates), readDays(shown ?? stands), stands);
    // The id and the merged days come after the typed columns and so win over them. Otherwise the
    // raw list from the body would be saved and undo the merge.
    const change = {
      ...pickTyped(body, enteredColumns('departments')),
      id,
      assigned_dates: days ? readDays(days) : undefined,
    };
    return wire(
      cloud.db,
      'departments',
      withLoaded(cloud, loaded, () => save(cloud, 'departments', change)),
    );
  }),

  // A local cloud sends no text messages, so no department has a batch of them.
  'GET /institutions/:institutionId/departments/:departmentId/sms-batches': ofInstitution('partners:read', (call) => {
    // Called only for its refusal: the department must belong to the institution in the path, even
    // though the list is empty.
    departmentOf(call);
    return { batches: [] };
  }),

  'GET /institutions/:institutionId/sms-batches/:batchId/recipients': ofInstitution('partners:read', (call) => {
    institutionOf(call);
    return found(null, 'Batch');
  }),
});
