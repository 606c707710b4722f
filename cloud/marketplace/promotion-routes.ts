// The marketplace's campaigns, and the products that an outlet has opted into them.

import { SELLABLE_SQL } from '../catalog/listings.ts';
import { outletParams } from '../core/audiences.ts';
import { type Call, described } from '../core/call.ts';
import { requireNumber } from '../core/input.ts';
import { conflict, found, invalid } from '../core/refusal.ts';
import { remove, save } from '../core/rows.ts';
import type { Row } from '../core/tables.ts';
import { atOutlet } from '../members/entries.ts';
import { promotionCalls } from './calls.ts';

/**
 * Each route that names a campaign starts here, so an unknown id is refused before anything is
 * read or written for it.
 */
const campaignOf = ({ cloud, params }: Call) => found(cloud.db.get('campaigns', params.campaignId), 'Campaign');

/**
 * Cuts the stored row down to the two fields that the subscription shape declares, so its keys
 * stay out of replies.
 */
const subscriptionOf = ({ discount_percentage, status }: Row<'campaign_opt_ins'>) => ({ discount_percentage, status });

export const promotionRoutes = described(promotionCalls, {
  'GET /marketplace-promotions/campaigns': atOutlet('promotions:read', (call) => {
    const campaigns = call.cloud.db.all<Row<'campaigns'>>('SELECT * FROM campaigns ORDER BY start_date');
    // The column holds a number, while the reply carries a boolean.
    return { campaigns: campaigns.map((campaign) => ({ ...campaign, is_active: campaign.is_active === 1 })) };
  }),

  'GET /marketplace-promotions/campaigns/:campaignId/products': atOutlet('promotions:read', (call) => {
    const { db } = call.cloud;
    const { store } = call.actor;
    const campaign_id = campaignOf(call).id;
    // The text written here has no placeholders of its own; outletParams supplies the values for
    // the SELLABLE_SQL condition.
    const sql = `SELECT * FROM products t WHERE ${SELLABLE_SQL} ORDER BY t.name`;
    const products = db.all<Row<'products'>>(sql, outletParams(store)).map((product) => {
      const { id, name, sku, image_url, image_thumbnail_url } = product;
      const listing = { store_id: store.id, product_id: id };
      const optIn = db.find('campaign_opt_ins', { ...listing, campaign_id });
      // The outlet's own price goes before the product's. With 1200 on the product and 1000 on the
      // listing the reply says 1000; without a listing or a price on it, 1200. A listed price of 0
      // stays 0, which an "or" would lose.
      const price_cents = db.find('store_products', listing)?.price_cents ?? product.price_cents;
      return {
        id,
        name,
        sku,
        price_cents,
        image_url,
        image_thumbnail_url,
        subscription: optIn && subscriptionOf(optIn),
      };
    });
    return { products };
  }),

  'PUT /marketplace-promotions/campaigns/:campaignId/products/:productId': atOutlet(
    ['promotions:create', 'promotions:update'],
    (call) => {
      const { cloud, body, params } = call;
      const { store } = call.actor;
      const {
        id: campaign_id,
        min_discount_percentage: min,
        max_discount_percentage: max,
        end_date,
      } = campaignOf(call);
      // Compares ISO texts, so end_date has to be in the format that nowIso gives. This comes
      // before the product and the discount are looked at: an ended campaign answers with the
      // conflict whatever else is sent.
      if (end_date < cloud.nowIso()) throw conflict('This campaign has ended.', 'CAMPAIGN_ENDED');
      // Opting in takes an active listing at this outlet; a product that merely exists in the
      // catalog is not enough.
      const listing = cloud.db.find('store_products', {
        store_id: store.id,
        product_id: params.productId,
        is_active: 1,
      });
      const optIn = { campaign_id, store_id: store.id, product_id: found(listing, 'Product').product_id };
      const discount_percentage = requireNumber(body, 'discount_percentage');
      // Both bounds are allowed. With bounds of 10 and 30, the values 10 and 30 pass, while 12.5
      // and 31 are refused.
      if (!Number.isInteger(discount_percentage) || discount_percentage < min || discount_percentage > max)
        throw invalid('discount_percentage', `The discount must be a whole number from ${min}% to ${max}%.`);
      const known = cloud.db.find('campaign_opt_ins', optIn);
      // An approval is for one discount, and survives only a repeat of it.
      const status = known?.discount_percentage === discount_percentage ? known.status : 'pending';
      return {
        subscription: subscriptionOf(save(cloud, 'campaign_opt_ins', { ...optIn, discount_percentage, status })),
      };
    },
  ),

  'DELETE /marketplace-promotions/campaigns/:campaignId/products/:productId': atOutlet('promotions:delete', (call) => {
    const { store } = call.actor;
    // The listing is not looked up, so a product that the outlet has stopped selling can still be
    // taken out. The store comes from the actor, which keeps the removal to the outlet's own
    // opt-in.
    const optIn = { campaign_id: campaignOf(call).id, store_id: store.id, product_id: String(call.params.productId) };
    remove(call.cloud, 'campaign_opt_ins', optIn);
    return {};
  }),
});
