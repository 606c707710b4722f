/*
 * Declares the shapes of the marketplace promotion calls, which promotion-routes.ts pairs with
 * their handlers by the same method and path keys.
 */
import { row } from '../contract/rows.ts';
import { asOpened, type CallShapes, cents, integer, maybe, oneOf, orNull, text } from '../contract/words.ts';

/**
 * Goes into the query of the calls that read or delete, and is spread into the body of the PUT.
 */
const outlet = { store_id: maybe(text) };

/**
 * The product list and the PUT answer with this same shape; in the list it may be absent, for a
 * product that was not opted in.
 */
const subscription = { discount_percentage: integer, status: oneOf('pending', 'approved', 'rejected') };

export const promotionCalls = {
  'GET /marketplace-promotions/campaigns': { query: outlet, reply: { campaigns: [row('campaigns')] } },
  'GET /marketplace-promotions/campaigns/:campaignId/products': {
    about: 'What the outlet sells, and what of it takes part.',
    query: outlet,
    reply: {
      products: [
        {
          id: text,
          name: text,
          sku: orNull(text),
          price_cents: cents,
          image_url: orNull(text),
          image_thumbnail_url: orNull(text),
          subscription: maybe(subscription),
        },
      ],
    },
  },
  'PUT /marketplace-promotions/campaigns/:campaignId/products/:productId': {
    about: 'Another discount is approved anew.',
    body: { ...outlet, discount_percentage: integer, loaded: asOpened() },
    reply: { subscription },
    refuses: { 400: "Outside the campaign's bounds.", 409: 'CAMPAIGN_ENDED.' },
  },
  'DELETE /marketplace-promotions/campaigns/:campaignId/products/:productId': { query: outlet },
} satisfies CallShapes;
