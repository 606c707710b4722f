import type { Call, Routes } from '../core/call.ts';
import type { Cloud } from '../core/cloud.ts';
import { pick, pickTyped, requireText, textList } from '../core/input.ts';
import { found, invalid } from '../core/refusal.ts';
import { create, remove, save } from '../core/rows.ts';
import type { Row } from '../core/tables.ts';
import { businessActorOf } from '../members/access.ts';

const businessOf = (call: Call, ...rights: string[]): string =>
  businessActorOf(call, call.params.merchantId, 'roles:manage', ...rights).store.merchant_id ?? '';

const packOf = (call: Call) =>
  found(call.cloud.db.find('role_packs', { id: call.params.packId, merchant_id: businessOf(call) }), 'Role pack');

const packRecord = (cloud: Cloud, pack: Row<'role_packs'>) => ({
  ...pick(pack, ['id', 'name', 'description']),
  items: textList(pack.role_ids)
    .flatMap((id) => cloud.db.get('role_definitions', id) ?? [])
    .map(({ id, role_key, display_name }) => ({ role_id: id, role_key, display_name })),
});

function microRoleIds({ cloud, body }: Call, merchant_id: string): string[] {
  const ids = [...new Set(textList(body.role_ids))];
  if (ids.length === 0) throw invalid('role_ids', 'A pack needs at least one role.');
  if (ids.some((id) => !cloud.db.find('role_definitions', { id, merchant_id, role_kind: 'micro' }))) {
    throw invalid('role_ids', 'One of these roles cannot go into a pack.');
  }
  return ids;
}

export const rolePackRoutes: Routes = {
  'GET /merchants/:merchantId/roles': (call) => ({
    roles: call.cloud.db
      .where('role_definitions', { merchant_id: businessOf(call, 'staff:read'), deleted_at: null })
      .map((role) => pick(role, ['id', 'role_key', 'display_name', 'role_kind', 'sort_order'])),
  }),

  'GET /merchants/:merchantId/role-packs': (call) => ({
    packs: call.cloud.db
      .where('role_packs', { merchant_id: businessOf(call, 'staff:read') })
      .sort((a, b) => a.name.localeCompare(b.name))
      .map((pack) => packRecord(call.cloud, pack)),
  }),

  'POST /merchants/:merchantId/role-packs': (call) => {
    const { cloud, body } = call;
    const merchant_id = businessOf(call);
    const form = { ...pickTyped(body, ['description']), name: requireText(body, 'name') };
    const pack = create(cloud, 'role_packs', { ...form, merchant_id, role_ids: microRoleIds(call, merchant_id) });
    return { pack: packRecord(cloud, pack) };
  },

  'PATCH /merchants/:merchantId/role-packs/:packId': (call) => {
    const { cloud, body } = call;
    const { id } = packOf(call);
    if (body.name !== undefined) requireText(body, 'name');
    return { pack: packRecord(cloud, save(cloud, 'role_packs', { ...pickTyped(body, ['name', 'description']), id })) };
  },

  'PUT /merchants/:merchantId/role-packs/:packId/items': (call) => {
    const { id, merchant_id } = packOf(call);
    const pack = save(call.cloud, 'role_packs', { id, role_ids: microRoleIds(call, merchant_id) });
    return { pack: packRecord(call.cloud, pack) };
  },

  'DELETE /merchants/:merchantId/role-packs/:packId': (call) =>
    remove(call.cloud, 'role_packs', { id: packOf(call).id }),
};
