/*
 * Serves the roles of a business and the packs that bundle them. Calls that name a pack find it
 * through packOf, within the caller's own business. Calls that set a pack's roles pass through
 * microRoleIds, which checks them before anything is written. Where the change can alter what
 * people may do, the write runs inside changingRights, along with the holders found beforehand.
 * The replies to reading, creating and changing packs are built by packRecord, so grantable
 * reflects the caller who asks.
 */
import { type Call, described, oncePerForm } from '../core/call.ts';
import type { Cloud } from '../core/cloud.ts';
import { chosenIn, pick, pickTyped, requireText, textList } from '../core/input.ts';
import { found, invalid } from '../core/refusal.ts';
import { create, remove, save } from '../core/rows.ts';
import type { Row } from '../core/tables.ts';
import { type Actor, can, requireToGrant } from '../members/access.ts';
import { inBusiness } from '../members/entries.ts';
import { changingRights } from '../members/past-rights.ts';
import { microRights } from '../members/rights.ts';
import { rolePackCalls } from './calls.ts';

const MANAGE = 'roles:manage';
const READ = [MANAGE, 'staff:read'] as const;

/**
 * Pack ids are kept as a list within each grant, so this reads the whole member_grants table and
 * returns the ids of the grants that contain the pack.
 */
const holdersOf = ({ db }: Cloud, packId: string): string[] =>
  db.where('member_grants', {}).flatMap(({ id, pack_ids }) => (textList(pack_ids).includes(packId) ? id : []));

const businessOf = ({ store }: Actor): string => store.merchant_id ?? '';

/**
 * The search includes the business, so the id of another business's pack is answered as not found.
 */
const packOf = (call: Call, actor: Actor) =>
  found(call.cloud.db.find('role_packs', { id: call.params.packId, merchant_id: businessOf(actor) }), 'Role pack');

/**
 * One missing right is enough for false. A role without any rights counts as grantable, since
 * every is true for an empty list.
 */
const isGrantable = ({ cloud }: Call, actor: Actor, roleIds: string[]): boolean =>
  microRights(cloud.db, roleIds).every((right) => can(actor, right));

/**
 * A role whose definition no longer exists is left out of items, so that list can be shorter than
 * role_ids.
 */
const packRecord = (call: Call, actor: Actor, pack: Row<'role_packs'>) => ({
  ...pick(pack, ['id', 'name', 'description']),
  grantable: isGrantable(call, actor, textList(pack.role_ids)),
  items: textList(pack.role_ids)
    .flatMap((id) => call.cloud.db.get('role_definitions', id) ?? [])
    .map(({ id, role_key, display_name }) => ({ role_id: id, role_key, display_name })),
});

/** Whoever holds the pack gets what is added to it at once, so that takes the same rights as giving it to them. */
function microRoleIds({ cloud, body }: Call, actor: Actor, before: string[]): string[] {
  // Duplicates go before the check for emptiness: a, a, b becomes a, b in the order of first
  // appearance.
  const ids = [...new Set(chosenIn(body, 'role_ids', before))];
  if (ids.length === 0) throw invalid('role_ids', 'A pack needs at least one role.');
  const merchant_id = businessOf(actor);
  // This covers roles that were already in the pack as well as new ones. A role of another
  // business, or one that is not micro, refuses the whole list.
  if (ids.some((id) => !cloud.db.find('role_definitions', { id, merchant_id, role_kind: 'micro' }))) {
    throw invalid('role_ids', 'One of these roles cannot go into a pack.');
  }
  // With a and b before and b and c now, only c is checked against the caller's rights. Taking a
  // out needs no further right, nor does keeping b.
  const added = ids.filter((id) => !before.includes(id));
  requireToGrant(actor, microRights(cloud.db, added));
  return ids;
}

export const rolePackRoutes = described(rolePackCalls, {
  'GET /merchants/:merchantId/roles': inBusiness(READ, (call) => {
    const { actor } = call;
    return {
      roles: call.cloud.db
        .where('role_definitions', { merchant_id: businessOf(actor), deleted_at: null })
        .map((role) => ({
          ...pick(role, ['id', 'role_key', 'display_name', 'role_kind', 'sort_order']),
          grantable: isGrantable(call, actor, [role.id]),
        })),
    };
  }),

  'GET /merchants/:merchantId/role-packs': inBusiness(READ, (call) => {
    const { actor } = call;
    return {
      packs: call.cloud.db
        .where('role_packs', { merchant_id: businessOf(actor) })
        .sort((a, b) => a.name.localeCompare(b.name))
        .map((pack) => packRecord(call, actor, pack)),
    };
  }),

  'POST /merchants/:merchantId/role-packs': inBusiness(MANAGE, (call) => {
    const { cloud, body, actor } = call;
    const form = { ...pickTyped(body, ['description']), name: requireText(body, 'name') };
    const merchant_id = businessOf(actor);
    return oncePerForm(call, 'role_packs', { merchant_id }, (id, first) => {
      // On a repeated form, first is the pack made earlier, and only roles beyond its own are
      // checked. On the first sending the list before is empty, so the caller must be able to
      // grant all of them.
      const role_ids = microRoleIds(call, actor, textList(first?.role_ids));
      const pack = changingRights(cloud, first ? holdersOf(cloud, first.id) : [], () =>
        create(cloud, 'role_packs', { ...form, id, merchant_id, role_ids }),
      );
      return { pack: packRecord(call, actor, pack) };
    });
  }),

  'PATCH /merchants/:merchantId/role-packs/:packId': inBusiness(MANAGE, (call) => {
    const { cloud, body, actor } = call;
    const { id } = packOf(call, actor);
    // A change of the description alone may leave the name out, but a name that is sent has to
    // hold text.
    if (body.name !== undefined) requireText(body, 'name');
    // Name and description carry no rights, so this write needs no changingRights.
    const pack = save(cloud, 'role_packs', { ...pickTyped(body, ['name', 'description']), id });
    return { pack: packRecord(call, actor, pack) };
  }),

  'PUT /merchants/:merchantId/role-packs/:packId/items': inBusiness(MANAGE, (call) => {
    const { actor } = call;
    const { id, role_ids } = packOf(call, actor);
    const newRoles = microRoleIds(call, actor, textList(role_ids));
    const pack = changingRights(call.cloud, holdersOf(call.cloud, id), () =>
      save(call.cloud, 'role_packs', { id, role_ids: newRoles }),
    );
    return { pack: packRecord(call, actor, pack) };
  }),

  'DELETE /merchants/:merchantId/role-packs/:packId': inBusiness(MANAGE, (call) => {
    const { cloud } = call;
    const { id } = packOf(call, call.actor);
    // The holders are looked up as an argument, before the removal runs.
    changingRights(cloud, holdersOf(cloud, id), () => remove(cloud, 'role_packs', { id }));
  }),
});
