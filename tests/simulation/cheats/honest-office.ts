// Honest stories of what a shop sells and for how much, of goods that come and go, and of what else people do by calls.
import { HOUR_MS } from '#lib/time.ts';
import {
  DEMO_BUSINESS,
  DEMO_OUTLETS,
  DEMO_PEOPLE,
  demoCustomerId,
  demoProductId,
  demoUnitId,
} from '../../../cloud/demo/business.ts';
import { operation, RICE } from '../../../cloud/testing/operations.ts';
import { atStage, BAG, edit, entry, HEARD_AT_VISIT, onAccount, sold, TO_DELIVER, taken } from './honest-day.ts';
import { ago, db, ONLINE_ORDER, type Step } from './shop.ts';

/**
 * Holds a table of named stories, each a function that builds its steps when it is told, so that
 * times and ids read from the database are those of that moment. A step names a person and what
 * they send: rows from a till, a call to the cloud, or a payment from a wallet. Steps within a
 * story lean on each other through fixed ids such as `sold` or `batch`, or through a placeholder
 * such as `{transfers}` for an id that the cloud gave, so their order matters. The day and week
 * simulations merge this table with the other stories and then rename, shift or interleave the
 * steps.
 */
const { warehouseId, vanId } = DEMO_BUSINESS;
const [store_id, repId] = [DEMO_OUTLETS.adum.id, DEMO_PEOPLE.yaw.id];
const store = `/stores/${store_id}`;
const [bag, bale] = ['Bag', 'Bale'].map(demoUnitId);
/**
 * Ties a row to the product that the story adds. The row is spread last, so a `product_id` of its
 * own would win.
 */
const of = (row: object) => ({ product_id: 'new-product', ...row });
/**
 * Finds the line with the largest quantity by asking the database when the story is told. The sale
 * must be there by then, as without lines the answer is undefined.
 */
const lineOf = (saleId: string) =>
  db.column<string>('SELECT id FROM sale_items WHERE sale_id = ? ORDER BY quantity DESC', saleId)[0];
/** As the till knew the row. */
const seen = { base_version: 1 };

/**
 * The names are more than labels: honest-weeks.ts leaves out stories whose names match a pattern,
 * such as those with `product`, `card` or `paid out`, because they would upset the next day's
 * sales and counts. A new name can therefore bring a story into the five weeks or take it out.
 * Each telling must return a new array, since joined-day.ts splices other deeds into it.
 */
export const OFFICE_STORIES: Record<string, () => Step[]> = {
  'a product added': () => {
    const goods = { name: 'Palm oil', sku: 'NP-900', barcode: '6001', price_cents: 5000, cost_cents: 4000 };
    // A bale holds ten pieces and costs ten times one piece, 10 x 4000 = 40,000. It sells for
    // 48,000, which is 4800 a piece instead of 5000, and the tier below brings that to 4700 from
    // five bales on.
    const unit = { uom_id: bale, conversion_factor: 10, sell_price_cents: 48_000, buy_cost_cents: 40_000 };
    // The unit and the label come before the product that names them, and the pack, the tier and
    // the photo come after it, as they name the product.
    return [
      {
        person: 'kwabena',
        rows: [
          operation('global_units', { id: 'new-unit', name: 'Gallon', abbreviation: 'gal', type: 'count' }),
          operation('product_categories', { id: 'new-label', name: 'Oils', sort_order: 1 }),
          operation('products', { id: 'new-product', ...goods, base_uom_id: 'new-unit', shelf_label_id: 'new-label' }),
          operation('product_uom_stacks', of({ id: 'new-pack', ...unit })),
          operation(
            'product_price_tiers',
            of({ id: 'new-tier', uom_id: bale, min_quantity: 5, unit_price_cents: 47_000 }),
          ),
          operation('product_images', of({ id: 'new-photo', image_url: 'https://pictures.example/oil.jpg' })),
        ],
      },
    ];
  },

  'a product changed': () => {
    const rice = { product_id: RICE };
    // A listing belongs to an outlet and a product together, so its `entity_id` is made of both
    // and replaces the one that `edit` was given.
    const listing = {
      ...edit('store_products', RICE, { ...rice, shelf_label_id: '', ...seen }),
      entity_id: `${store_id}:${RICE}`,
    };
    // The bag gets the same 3300 as the product itself, so that the two prices agree. Its key
    // below has three parts: outlet, product and unit.
    const price = { ...rice, uom_id: bag, sell_price_cents: 3300, is_active: true };
    return [
      {
        person: 'kwabena',
        rows: [
          edit('products', RICE, { name: 'Rice, 5 kg', price_cents: 3300, tax_exempt: 0, ...seen }),
          listing,
          { ...edit('store_product_sell_options', RICE, price), entity_id: `${store_id}:${RICE}:${bag}` },
        ],
      },
      { person: 'akosua', rows: [sold('sold', 5), taken('sold', 5)] },
    ];
  },

  'a product withdrawn': () => [{ person: 'kwabena', rows: [operation('products', { id: RICE }, 'delete')] }],

  'settings changed': () => [
    {
      person: 'kwabena',
      rows: [
        edit('store_settings', store_id, {
          store_id,
          receipt_template: { footer: 'Thank you' },
          auto_lock_minutes: 10,
          ...seen,
        }),
      ],
    },
  ],

  'an order called off by a row': () => [
    { person: 'akosua', rows: [sold('sold', 5, { customer_id: demoCustomerId('akua') }, TO_DELIVER)] },
    {
      person: 'yaw',
      rows: [
        operation('order_cancellations', {
          id: 'sold',
          sale_id: 'sold',
          reason: 'Changed their mind',
          cancelled_at: ago(),
        }),
      ],
    },
  ],

  'an earlier balance paid': () => {
    // The share names the ledger entry `paid` and covers the whole of it. The signs differ: the
    // entry is -2 x BAG because a payment lowers the debt, while the share states the same sum as
    // a positive amount.
    const share = { credit_transaction_id: 'paid', customer_id: demoCustomerId('akua'), amount_cents: 2 * BAG };
    return [
      {
        person: 'akosua',
        rows: [
          entry('paid', 'payment', -2 * BAG, { tender: 'cash' }),
          operation('payment_balance_allocations', { id: 'share', ...share, status: 'applied' }),
        ],
      },
    ];
  },

  'sold from the van': () => {
    // The payload is taken apart so that only its location changes to the van and the rest of the
    // movement stays as `taken` made it. The sale is Yaw's own, hence his id as cashier, and it
    // hangs on `yaw-visit`, which honest-weeks.ts turns into that day's visit, `visit-7` on day 7.
    const { payload, ...goods } = taken('sold', 5);
    return [
      {
        person: 'yaw',
        rows: [
          sold('sold', 5, { customer_id: demoCustomerId('adwoa'), visit_id: 'yaw-visit', cashier_id: repId }),
          { ...goods, payload: { ...payload, location_id: vanId } },
        ],
      },
    ];
  },

  'a delivery received': () => {
    // The cloud gives the consignment its id, so the second call can name it only by the
    // placeholder, and must come after the first.
    const items = [{ product_id: RICE, quantity_ordered: 20, cost_per_unit: 2700 }];
    return [
      { person: 'esi', call: ['POST', '/consignments', { reference_number: 'INV-1', items }] },
      { person: 'esi', call: ['POST', '/consignments/{consignments}/receive'] },
    ];
  },

  'a delivery not come': () => [
    { person: 'kwabena', call: ['POST', '/consignments', { items: [{ product_id: RICE, quantity_ordered: 20 }] }] },
    {
      person: 'esi',
      call: [
        'POST',
        '/consignments/{consignments}/allocate',
        { allocations: [{ product_id: RICE, store_id, quantity_base: 5 }] },
      ],
    },
    { person: 'esi', call: ['POST', '/consignments/{consignments}/cancel'] },
  ],

  'goods moved': () => {
    // The request names only where the goods go. Shipping and receiving both speak of the transfer
    // made by the first call, so the three can't change places.
    const items = [{ product_id: RICE, quantity: 5 }];
    return [
      { person: 'esi', call: ['POST', '/transfers', { destination_location_id: warehouseId, items }] },
      { person: 'esi', call: ['POST', '/transfers/{transfers}/ship'] },
      { person: 'esi', call: ['POST', '/transfers/{transfers}/receive'] },
    ];
  },

  'a supplier added, and a depot renamed': () => {
    // Suppliers hang on the business and not on an outlet, though the new one names a store. The
    // story chooses the id itself, so the later paths can spell it out. On day 7 honest-weeks.ts
    // makes it `supplier-7` both in the body and in the paths.
    const suppliers = `/merchants/${DEMO_BUSINESS.id}/suppliers`;
    const supplier = { id: 'supplier', name: 'Volta Mills', contact_phone: '+233244111555', store_id };
    return [
      { person: 'esi', call: ['POST', suppliers, supplier] },
      { person: 'esi', call: ['PATCH', `${suppliers}/supplier`, { contact_name: 'Selorm' }] },
      { person: 'esi', call: ['DELETE', `${suppliers}/supplier`] },
      { person: 'esi', call: ['PATCH', `/warehouses/${warehouseId}`, { name: 'Oforikrom Depot' }] },
    ];
  },

  'damaged goods sorted': () => {
    // Both calls speak of the same product, one piece each, so together they ask for two pieces
    // out of isolation. Only the write-off gives a reason.
    const goods = { product_id: demoProductId('NP-148'), quantity_base: 1 };
    return [
      { person: 'esi', call: ['POST', `${store}/isolation/write-off`, { ...goods, reason_type: 'damage' }] },
      { person: 'esi', call: ['POST', `${store}/isolation/release`, goods] },
    ];
  },

  'orders packed in a batch': () => {
    // `sale_ids` is a list, whose elements have no telling key of their own, so `retold` in
    // honest-weeks.ts treats this key by name. Ids in a list under another key would keep their
    // old names there.
    const batch = { id: 'batch', sale_ids: ['sold'], assigned_to: repId };
    // The sale must exist before a batch can hold it. The goods leave stock in the same step that
    // marks the sale as packed, so that the movement and `stockCapturedAt` arrive together, and
    // only then is the batch marked as packed.
    return [
      { person: 'akosua', rows: [sold('sold', 5, {}, TO_DELIVER)] },
      { person: 'yaw', call: ['POST', `${store}/fulfillment-batches`, batch] },
      { person: 'yaw', call: ['PATCH', `${store}/fulfillment-batches/batch/reassign`, { assigned_to: repId }] },
      { person: 'yaw', call: ['POST', `${store}/fulfillment-batches/batch/mark-picked`] },
      { person: 'yaw', rows: [taken('sold', 5), edit('sales', 'sold', atStage('packed', { stockCapturedAt: ago() }))] },
      { person: 'yaw', call: ['POST', `${store}/fulfillment-batches/batch/mark-packed`] },
      {
        person: 'yaw',
        call: ['PATCH', '/orders/sold/status', { fulfillment_status: 'delivered', delivered_at: ago() }],
      },
    ];
  },

  'a marketplace order sent': () => [
    { person: 'yaw', call: ['PATCH', `/orders/${ONLINE_ORDER}/status`, { fulfillment_status: 'packed' }] },
    { person: 'yaw', call: ['PATCH', `/orders/${ONLINE_ORDER}/dispatch`, { expected_delivery_at: ago() }] },
    { person: 'yaw', call: ['PATCH', `/orders/${ONLINE_ORDER}/status`, { fulfillment_status: 'delivered' }] },
  ],

  'a marketplace order packed short': () => {
    // Picking 1 falls short only of a line that asks for more than 1, which the largest line is
    // the likeliest to do.
    const itemId = lineOf(ONLINE_ORDER);
    return [
      {
        person: 'yaw',
        call: ['POST', `/orders/${ONLINE_ORDER}/short-pick`, { lines: [{ itemId, fulfilledSelectedQuantity: 1 }] }],
      },
      { person: 'yaw', call: ['PATCH', `/orders/${ONLINE_ORDER}/dispatch`, { expected_delivery_at: ago() }] },
    ];
  },

  'a visit ended by a call': () => {
    // The visit began half an hour before it ends. The row that opens it has to go first, because
    // the call names it by its id `visit` in the path.
    const visit = {
      id: 'visit',
      agent_user_id: repId,
      customer_id: demoCustomerId('kofi'),
      started_at: ago(HOUR_MS / 2),
    };
    return [
      {
        person: 'yaw',
        rows: [operation('agent_visits', { ...visit, status: 'active' }), HEARD_AT_VISIT],
      },
      {
        person: 'yaw',
        call: ['POST', `${store}/agent-visits/visit/end`, { ended_at: ago(), notes: 'Enough in stock' }],
      },
    ];
  },

  'paid by card': () => {
    // No row of a sale is sent here: what was bought travels in the payment's metadata. The line,
    // the total and the amount to charge must therefore all come to 5 x BAG.
    const item = { id: 'card-line', product_id: RICE, quantity: 5, unit_price_cents: BAG, subtotal_cents: 5 * BAG };
    const metadata = { store_id, total_cents: 5 * BAG, cartItems: [item] };
    return [
      {
        person: 'akosua',
        call: [
          'POST',
          '/payments/initiate',
          { method: 'card', amount_cents: 5 * BAG, email: 'akua@example.com', metadata },
        ],
      },
      { person: 'akosua', call: ['POST', '/payments/checkout/{charges}/pay'] },
      { person: 'akosua', call: ['GET', '/payments/verify/{charges}'] },
    ];
  },

  'paid from a wallet, and paid out': () => {
    // The sale leaves Adwoa owing 5 x BAG, which the wallet then pays in full before the payout is
    // asked for. The payout is only moments old when it is reconciled, hence a least age of 0
    // seconds.
    const customer_id = demoCustomerId('adwoa');
    return [
      { person: 'akosua', rows: onAccount('sold', 5, { customer_id }) },
      { person: 'akosua', wallet: { amount_cents: 5 * BAG, sale_id: 'sold' } },
      { person: 'abena', call: ['POST', '/payments/sales/sold/payout'] },
      { person: 'abena', call: ['POST', '/payments/escrow/payout-batches/reconcile', { min_age_seconds: 0 }] },
    ];
  },

  'a customer taken over': () => {
    // An owner of null leaves the customer with nobody, and Yaw claims him from there. The
    // recommendation to delete comes last, from the one who has just claimed him.
    const customer = demoCustomerId('boadi');
    return [
      { person: 'kwabena', call: ['POST', `${store}/customers/${customer}/transfer`, { to_owner_id: null }] },
      { person: 'yaw', call: ['POST', `${store}/customers/${customer}/claim`] },
      {
        person: 'yaw',
        call: [
          'POST',
          `${store}/customer-delete-recommendations`,
          { customer_id: customer, reason: 'Closed for good' },
        ],
      },
    ];
  },
};
