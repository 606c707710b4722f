// An outlet starts over with nothing on sale. Nothing is deleted, so for a day it can be undone.

import { DAY_MS } from '#lib/time.ts';
import { OWNER_OR_MANAGER } from '#lib/trade/people/rights.ts';
import { described } from '../core/call.ts';
import type { Cloud } from '../core/cloud.ts';
import { asTyped, requireOneOf, requireText, textList } from '../core/input.ts';
import { conflict, found, invalid } from '../core/refusal.ts';
import { create, save } from '../core/rows.ts';
import type { Row } from '../core/tables.ts';
import { atBusinessOutlet, type WorkCall } from '../members/entries.ts';
import { productResetCalls } from './calls.ts';
import { setListing } from './listings.ts';

type Reset = Row<'product_resets'>;

const UNDO_WINDOW_MS = DAY_MS;

/**
 * Exactly 24 hours still counts, one millisecond more does not. The history and the undo share
 * this test.
 */
const isUndoable = (cloud: Cloud, reset: Reset): boolean =>
  cloud.now() - Date.parse(reset.created_at) <= UNDO_WINDOW_MS;

const announce = (cloud: Cloud, storeId: string): void =>
  cloud.announce({ audience: storeId, event: 'catalog:update', payload: { reason: 'product_reset' } });

function resetProducts({ cloud, body, actor: { store } }: WorkCall) {
  // Mode and name are checked before anything is written, so a refusal here leaves no empty
  // catalog behind.
  const mode = requireOneOf(body, 'mode', ['unlist_all', 'new_catalog']);
  if (asTyped(requireText(body, 'confirm_name')) !== asTyped(store.name)) {
    throw invalid('confirm_name', "Type the outlet's name to confirm.");
  }
  const catalog =
    mode === 'new_catalog'
      ? create(cloud, 'catalogs', { merchant_id: store.merchant_id, name: requireText(body, 'new_catalog_name') })
      : null;

  // Only what is on sale now is remembered. A product that was hidden before the reset is not in
  // the list, so an undo does not bring it out.
  const listed = cloud.db.where('store_products', { store_id: store.id, is_active: 1 });
  const product_ids = listed.map(({ product_id }) => product_id);
  for (const id of product_ids) setListing(cloud, store.id, id, false);
  // The catalog is read from the saved row, as there is no new one to take it from with
  // unlist_all.
  const { catalog_id } = save(cloud, 'stores', { id: store.id, catalog_id: catalog?.id });
  // Holds all that an undo needs. catalog_before comes from the outlet as the call loaded it, so
  // the outlet must not be read again after the save above.
  const reset = create(cloud, 'product_resets', {
    store_id: store.id,
    mode,
    product_ids,
    catalog_before: store.catalog_id,
    catalog_after: catalog_id,
  });
  announce(cloud, store.id);
  return {
    mode,
    unlisted_count: product_ids.length,
    new_catalog: catalog && { id: catalog.id, name: catalog.name },
    reset_id: reset.id,
  };
}

function undoReset({ cloud, params, actor: { store } }: WorkCall) {
  // The outlet is part of the search, so a reset of another outlet is not found by its id.
  const reset = found(cloud.db.find('product_resets', { id: params.resetId, store_id: store.id }), 'Reset');
  if (reset.is_undone) throw conflict('This reset was already undone.');
  if (!isUndoable(cloud, reset)) throw conflict('A reset can only be undone within 24 hours.');
  // Resets that changed the catalog can only be undone from the last one back. After A to B and
  // then B to C the outlet stands at C, so the first is refused. Undoing the second brings it to
  // B, and then the first can follow.
  if (store.catalog_id !== reset.catalog_after) throw conflict('This outlet has moved to another catalog since.');

  save(cloud, 'stores', { id: store.id, catalog_id: reset.catalog_before });
  const unlisted = textList(reset.product_ids);
  // Products deleted since the reset stay off sale and are counted as skipped: of 10 unlisted with
  // 2 deleted, 8 are restored. What was listed after the reset is left as it is.
  const restored = unlisted.filter((id) => cloud.db.find('products', { id, deleted_at: null }));
  for (const id of restored) setListing(cloud, store.id, id, true);
  // Refuses a second undo, and takes the entry out of the history.
  save(cloud, 'product_resets', { id: reset.id, is_undone: true });
  announce(cloud, store.id);
  return { restored_count: restored.length, skipped_count: unlisted.length - restored.length };
}

export const productResetRoutes = described(productResetCalls, {
  // Every entry of the history offers its undo, so it holds only those that still have one.
  'GET /merchants/:merchantId/outlets/:outletId/product-reset': atBusinessOutlet(OWNER_OR_MANAGER, (call) => ({
    resets: call.cloud.db
      .where('product_resets', { store_id: call.actor.store.id, is_undone: 0 })
      .filter((reset) => isUndoable(call.cloud, reset))
      .map(({ id, mode, product_ids, created_at }) => ({
        id,
        mode,
        unlisted_count: textList(product_ids).length,
        created_at,
      }))
      .reverse(),
  })),
  'POST /merchants/:merchantId/outlets/:outletId/product-reset': atBusinessOutlet(OWNER_OR_MANAGER, resetProducts),
  'POST /merchants/:merchantId/outlets/:outletId/product-reset/:resetId/undo': atBusinessOutlet(
    OWNER_OR_MANAGER,
    undoReset,
  ),
});
