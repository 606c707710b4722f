// Where a product had two prices and the cloud kept one, the business is told until somebody has seen it.

import { described } from '../core/call.ts';
import { save } from '../core/rows.ts';
import { inBusiness } from '../members/entries.ts';
import { priceCorrectionCalls } from './calls.ts';

/**
 * The inner join leaves out corrections of deleted products. Unit and outlet are joined with LEFT,
 * so a correction without them is still shown, with null for the name.
 */
export const priceCorrectionRoutes = described(priceCorrectionCalls, {
  'GET /merchants/:merchantId/price-corrections': inBusiness('products:update', (call) => ({
    items: call.cloud.db.all(
      `SELECT c.id, c.product_id, p.name AS product_name, u.name AS unit_name, c.unit_price_cents, c.old_price_cents,
              c.kind, c.status, s.name AS store_name
       FROM price_corrections c JOIN products p ON p.id = c.product_id AND p.deleted_at IS NULL
       LEFT JOIN global_units u ON u.id = c.uom_id LEFT JOIN stores s ON s.id = c.store_id
       WHERE c.merchant_id = ? AND c.seen_at IS NULL ORDER BY c.rowid`,
      call.actor.store.merchant_id,
    ),
  })),

  'POST /merchants/:merchantId/price-corrections/acknowledge': inBusiness('products:update', ({ cloud, actor }) => {
    const unseen = { merchant_id: actor.store.merchant_id ?? '', seen_at: null };
    // Marks all that the business has not seen, also those the list leaves out because their
    // product is deleted. One person's call settles it for everybody, and a second call finds
    // nothing to do.
    for (const { id } of cloud.db.where('price_corrections', unseen)) {
      save(cloud, 'price_corrections', { id, seen_at: cloud.nowIso() });
    }
  }),
});
