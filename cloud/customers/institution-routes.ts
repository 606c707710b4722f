import type { Right } from '#lib/trade/rights.ts';
import { clamp, firstNumber, firstText, isFlagOn } from '#lib/values.ts';
import { outletParams, reachesOutletSql } from '../core/audiences.ts';
import type { Call, Routes } from '../core/call.ts';
import { pickTyped, requireNumber, requireText, slugOf } from '../core/input.ts';
import { conflict, found, invalid } from '../core/refusal.ts';
import { create, remove, save } from '../core/rows.ts';
import { enteredColumns, type Patch, type Row } from '../core/tables.ts';
import { queryWire, wire, wireRows } from '../core/wire.ts';
import { actorOf, businessActorOf } from '../members/access.ts';

function institutionOf(call: Call, right: Right): Row<'institutions'> {
  const institution = found(call.cloud.db.get('institutions', call.params.institutionId), 'Institution');
  businessActorOf(call, institution.merchant_id, right);
  return institution;
}

function departmentOf(call: Call, right: Right): Row<'departments'> {
  const filter = { id: call.params.departmentId, institution_id: institutionOf(call, right).id };
  return found(call.cloud.db.find('departments', filter), 'Department');
}

function changeInstitution(call: Call, patch: Patch<'institutions'>) {
  const { id } = institutionOf(call, 'customers:update');
  return wire(call.cloud.db, 'institutions', save(call.cloud, 'institutions', { ...patch, id }));
}

function readDays(value: unknown): number[] {
  const isDay = (day: unknown): day is number => Number.isInteger(day) && Number(day) >= 1 && Number(day) <= 31;
  if (!Array.isArray(value) || !value.every(isDay)) throw invalid('assigned_dates', 'Choose days from 1 to 31.');
  return [...new Set(value)].sort((a, b) => a - b);
}

export const institutionRoutes: Routes = {
  'GET /institutions/me': (call) => {
    const limit = clamp(firstNumber(call.query.limit) ?? 100, 1, 500);
    const condition = `${reachesOutletSql('institutions')} AND deleted_at IS NULL ORDER BY name`;
    const all = queryWire(
      call.cloud.db,
      'institutions',
      condition,
      outletParams(actorOf(call, 'customers:read').store),
    );
    return { data: all.slice(0, limit) };
  },

  'POST /institutions': (call) => {
    const { cloud, body } = call;
    const { merchant_id } = actorOf(call, 'customers:create').store;
    const name = requireText(body, 'name');
    const slug = slugOf(firstText(body.slug) ?? name);
    if (cloud.db.find('institutions', { merchant_id, slug, deleted_at: null }))
      throw conflict('An institution of this name exists.');
    return wire(cloud.db, 'institutions', create(cloud, 'institutions', { merchant_id, name, slug }));
  },

  'DELETE /institutions/:institutionId': (call) => {
    const { id } = institutionOf(call, 'customers:delete');
    const sql = 'SELECT 1 FROM customers WHERE ? IN (institution_id, employer_institution_id) AND deleted_at IS NULL';
    if (call.cloud.db.first(sql, id)) throw conflict('Customers still stand under this institution.');
    remove(call.cloud, 'departments', { institution_id: id });
    remove(call.cloud, 'institutions', { id });
  },

  'PATCH /institutions/:institutionId/settings': (call) =>
    changeInstitution(call, { is_branch: isFlagOn(call.body.is_branch) }),

  'PATCH /institutions/:institutionId/minimum-order': (call) => {
    const minimum_order_cents = requireNumber(call.body, 'minimum_order_cents');
    if (minimum_order_cents < 0) throw invalid('minimum_order_cents', 'The minimum order cannot be below zero.');
    return changeInstitution(call, { minimum_order_cents });
  },

  'PATCH /institutions/:institutionId/notices': (call) => changeInstitution(call, pickTyped(call.body, ['notices'])),

  'GET /institutions/:institutionId/departments': (call) => ({
    data: wireRows(call.cloud.db, 'departments', {
      institution_id: institutionOf(call, 'customers:read').id,
      deleted_at: null,
    }),
  }),

  'POST /institutions/:institutionId/departments': (call) => {
    const department = {
      institution_id: institutionOf(call, 'customers:create').id,
      name: requireText(call.body, 'name'),
    };
    return wire(call.cloud.db, 'departments', create(call.cloud, 'departments', department));
  },

  'DELETE /institutions/:institutionId/departments/:departmentId': (call) => {
    const { cloud } = call;
    const { id } = departmentOf(call, 'customers:delete');
    for (const customer of cloud.db.where('customers', { department_id: id, deleted_at: null })) {
      save(cloud, 'customers', { id: customer.id, department_id: null });
    }
    remove(cloud, 'departments', { id });
  },

  'PATCH /institutions/:institutionId/departments/:departmentId/settings': (call) => {
    const { cloud, body } = call;
    const department = save(cloud, 'departments', {
      ...pickTyped(body, enteredColumns('departments')),
      id: departmentOf(call, 'customers:update').id,
      assigned_dates: body.assigned_dates ? readDays(body.assigned_dates) : undefined,
    });
    return wire(cloud.db, 'departments', department);
  },

  // A local cloud sends no text messages, so no department has a batch of them.
  'GET /institutions/:institutionId/departments/:departmentId/sms-batches': (call) => {
    departmentOf(call, 'customers:read');
    return { batches: [] };
  },

  'GET /institutions/:institutionId/sms-batches/:batchId/recipients': (call) => {
    institutionOf(call, 'customers:read');
    return found(null, 'Batch');
  },
};
