/*
 * Settles which Van Inventory a member has once their job is known. A Sales Rep gets a new or an
 * existing one as chosen, and anybody else loses theirs. The refusals come before the first
 * change, so a refused call leaves the vans as they were.
 */
import { asRecord, firstText } from '#lib/values.ts';
import type { Cloud } from '../core/cloud.ts';
import { requireText } from '../core/input.ts';
import { conflict, found } from '../core/refusal.ts';
import type { Row } from '../core/tables.ts';
import { createVanInventory, giveVan } from '../stock/locations.ts';

/**
 * Counts rows instead of adding them up: balances of 5 and -5 are still stock, though their sum is
 * 0.
 */
export const holdsStock = (cloud: Cloud, locationId: string): boolean =>
  cloud.db.number('SELECT count(*) FROM inventory_balances WHERE location_id = ? AND quantity_base <> 0', locationId) >
  0;

/** Gives a Sales Rep the Van Inventory that was chosen with the job, and takes it from somebody who is none. */
export function settleFieldStock(cloud: Cloud, store: Row<'stores'>, member: Row<'store_members'>, choice: unknown) {
  const wish = asRecord(choice);
  const isRep = member.role === 'agent';
  // A Sales Rep without a choice keeps what they have. Others go on, since their van is taken back
  // even if nothing was chosen.
  if (isRep && !wish.mode) return;

  const vans = { store_id: store.id, location_type: 'agent_bag', deleted_at: null };
  const own = cloud.db.find('inventory_locations', { ...vans, assigned_user_id: member.user_id });
  const wanted =
    isRep && wish.mode === 'assign'
      ? found(cloud.db.find('inventory_locations', { ...vans, id: requireText(wish, 'id') }), 'Van Inventory')
      : undefined;
  // Without this, assigning somebody the van they already have would be refused as in use.
  if (wanted && wanted.id === own?.id) return;

  // Only the boolean counts: the text "true" confirms nothing.
  if (wish.confirm_in_use !== true) {
    if (wanted?.assigned_user_id) throw conflict('Another Sales Rep uses this Van Inventory.', 'FIELD_STOCK_IN_USE');
    if (own && isRep) throw conflict('This Sales Rep already has a Van Inventory.', 'FIELD_STOCK_TARGET_HAS_BAG');
    if (own && holdsStock(cloud, own.id))
      throw conflict('Their Van Inventory still holds stock.', 'FIELD_STOCK_NOT_EMPTY');
  }
  // The old van is given up before the new one is handed over or made.
  if (own) giveVan(cloud, own, null);
  if (wanted) giveVan(cloud, wanted, member.user_id);
  else if (isRep)
    createVanInventory(cloud, store, {
      name: firstText(wish.name) ?? 'Van Inventory',
      assigned_user_id: member.user_id,
    });
}
