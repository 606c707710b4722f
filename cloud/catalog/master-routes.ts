// What the back office does to a product for the whole business.

import { asRecords, isFlagOn, type JsonRecord } from '#lib/values.ts';
import { described } from '../core/call.ts';
import type { Cloud } from '../core/cloud.ts';
import { saveEdit } from '../core/edits.ts';
import { withLoaded } from '../core/field-changes.ts';
import { asTyped, requireNumber, requireText } from '../core/input.ts';
import { found, invalid } from '../core/refusal.ts';
import { inBusiness, type WorkCall } from '../members/entries.ts';
import { masterCalls } from './calls.ts';
import { changeProduct, type Product } from './products.ts';
import { withdrawProduct } from './withdrawn-goods.ts';

/**
 * A deleted product, or one of another business, ends in the same refusal as an unknown id.
 */
const masterOf = ({ cloud, actor }: WorkCall, id: string | undefined): Product =>
  found(cloud.db.find('products', { id, merchant_id: actor.store.merchant_id, deleted_at: null }), 'Product');

/**
 * Undefined means that the price was not sent and stays as it is. 0 is a price, while -1 and 12.5
 * are refused.
 */
function centsOf(change: JsonRecord, field: string): number | undefined {
  if (change[field] === undefined) return undefined;
  const cents = requireNumber(change, field);
  if (!Number.isSafeInteger(cents) || cents < 0) throw invalid(field, 'A price is a whole number of cents, 0 or more.');
  return cents;
}

function reprice(cloud: Cloud, product: Product, change: JsonRecord): void {
  const filter = { product_id: product.id, uom_id: requireText(change, 'uom_id'), deleted_at: null };
  const unit = found(cloud.db.find('product_uom_stacks', filter), 'Unit');
  // Both amounts are checked before the first save, so a bad cost does not leave a new selling
  // price behind.
  const [sell, cost] = [centsOf(change, 'sell_price_cents'), centsOf(change, 'buy_cost_cents')];
  withLoaded(cloud, change.loaded, () =>
    saveEdit(cloud, 'product_uom_stacks', unit, { sell_price_cents: sell, buy_cost_cents: cost }),
  );
  // Only the base unit shares its prices with the product. For a pack the work ends here, so
  // end_offer has an effect on a base unit's row alone.
  if (unit.uom_id !== product.base_uom_id) return;
  // Tested against undefined, as a price of 0 must get through. A new cost goes on from
  // changeProduct to the packs that show one.
  changeProduct(cloud, product, {
    ...(sell !== undefined && { price_cents: sell }),
    ...(cost !== undefined && { cost_cents: cost }),
    ...(isFlagOn(change.end_offer) && { discount_price_cents: null, discount_percentage: null }),
  });
}

export const masterRoutes = described(masterCalls, {
  'PATCH /merchants/:merchantId/price-grid': inBusiness('products:update', (call) => {
    // Every product is looked up before the first price is written, so one unknown id stops the
    // whole grid.
    const changes = asRecords(call.body.changes).map((change) => ({
      change,
      product: masterOf(call, requireText(change, 'product_id')),
    }));
    // The cost of a product goes on to its packs, where a pack's own must not be lost.
    const isOfPack = ({ change, product }: (typeof changes)[number]) => Number(change.uom_id !== product.base_uom_id);
    // Base units sort as 0 and packs as 1. Say a base unit's cost becomes 100 and its pack of 12
    // is sent with 1150: the product first puts 1200 on the pack, then the pack's own row makes it
    // 1150. The other way round it would end at 1200.
    for (const { change, product } of changes.toSorted((a, b) => isOfPack(a) - isOfPack(b)))
      reprice(call.cloud, product, change);
    return { updated_count: changes.length };
  }),

  'DELETE /merchants/:merchantId/products/:productId': inBusiness('products:delete', (call) => {
    const product = masterOf(call, call.params.productId);
    // Both names go through asTyped, so they are compared in the same form. A wrong one is refused
    // before anything is withdrawn.
    if (asTyped(requireText(call.body, 'confirm_name')) !== asTyped(product.name)) {
      throw invalid('confirm_name', "Type the product's name to confirm.");
    }
    withdrawProduct(call.cloud, call.actor, product);
  }),
});
