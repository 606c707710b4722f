/*
 * Describes what the calls about outlets take, answer and refuse, as plain data and without any
 * handling. Each exported group maps a method and path to its shapes, and a routes module hands
 * the group to `described` beside its handlers, as `outletAssetRoutes` does. Shapes that several
 * calls share are constants or come from `setting`, so one edit reaches all of them. They are
 * built as the module loads, so a shared piece has to stand above its first use. Rules that a
 * shape cannot express stand in a `note`.
 */
import { FISCAL_MODES } from '#lib/trade/money/fiscal-mode.ts';
import { methodsWhere } from '#lib/trade/money/payment-methods.ts';
import { columnsOf, typedColumnsOf } from '../contract/rows.ts';
import {
  anyOf,
  anything,
  asOpened,
  type CallShapes,
  cents,
  flag,
  integer,
  leftAlone,
  mapOf,
  maybe,
  note,
  number,
  oneOf,
  orNull,
  record,
  text,
  time,
  type Word,
} from '../contract/words.ts';

/**
 * Outlets are always answered with a list or null here. The `target` that people send may also be
 * a single word.
 */
const TARGET = orNull([oneOf('b2c', 'b2b')]);

/**
 * The shape lets a threshold through in any mode. That it belongs to free_over_threshold alone is
 * said only in the note, so whoever saves a policy has to check it.
 */
const deliveryPolicy = record('DeliveryPricingPolicy', {
  mode: oneOf('manual', 'flat_rate', 'free_over_threshold'),
  flat_fee_cents: maybe(cents),
  free_delivery_threshold_cents: note(maybe(cents), 'above zero with free_over_threshold, else null'),
});

/**
 * Two units meet here: the default rate is a fraction, the parts are in percent. The three parts
 * named for Ghana make 15 + 2.5 + 2.5 = 20 percent, which is 0.2 as a fraction.
 */
const taxConfiguration = record('TaxConfiguration', {
  taxes_enabled: flag,
  tax_included: flag,
  jurisdiction: maybe(text),
  default_tax_rate: note(maybe(number), 'a fraction'),
  fiscal_mode: maybe(oneOf(...FISCAL_MODES)),
  components: maybe([
    {
      code: text,
      name: text,
      rate_percent: note(number, 'in Ghana VAT 15, NHIL 2.5 and GETFUND 2.5'),
      enabled: flag,
    },
  ]),
});

/**
 * No cap is null and not 0, as 0 lies outside the range. The outlet's record and the call that
 * sets the cap share this shape.
 */
const discountCap = note(orNull(integer), '1 to 100; null: none');

/**
 * The named fields follow the columns, so where a column has the same name, the shape given here
 * wins. A new column of the table appears in the answer by itself.
 */
export const store = record(
  'Store',
  note(
    {
      ...columnsOf('stores'),
      tax_configuration: taxConfiguration,
      delivery_pricing_policy: orNull(deliveryPolicy),
      max_product_discount_percent: discountCap,
      block_partner_minimum_order: flag,
      block_business_credit_limit: flag,
    },
    'An outlet, with some of its settings.',
  ),
);

/** What somebody without a job may know of it. */
export const storeSign = record(
  'StoreSign',
  note(
    {
      id: text,
      name: text,
      store_code: orNull(text),
      merchant_id: orNull(text),
      logo_url: orNull(text),
      country_code: orNull(text),
      currency_code: text,
      timezone: orNull(text),
      target: TARGET,
    },
    'What a member without any right is told of an outlet.',
  ),
);

/** As people send it. */
const target = note(maybe(anyOf(oneOf('b2c', 'b2b'), [oneOf('b2c', 'b2b')])), 'answered as a list');

/**
 * The reply for a single outlet is either the full record or the short sign, so a client has to
 * tell them apart before it reads settings. In the profile call, `name` and `target` come after
 * the columns and replace their general shapes.
 */
export const storeCalls = {
  'GET /settings/stores': {
    about: "The caller's active outlets that let in this device.",
    reply: [
      {
        id: text,
        name: text,
        role: text,
        membership_id: text,
        permissions: anything,
        store_code: orNull(text),
        logo_url: orNull(text),
        phone: orNull(text),
        hasDuplicatePhone: note(flag, 'another of these outlets has the same'),
        merchant_id: orNull(text),
        currency_code: text,
        platform_channel_id: orNull(text),
        target: TARGET,
      },
    ],
  },
  'GET /stores/:storeId': { reply: anyOf(store, storeSign) },
  'PUT /stores/:storeId/profile': {
    about: 'Changes what is sent; null or a blank text clears it.',
    body: {
      ...typedColumnsOf('stores'),
      name: note(maybe(text), '3 to 255 characters'),
      target,
      taxes_enabled: maybe(flag),
      loaded: asOpened(),
    },
    reply: { store },
  },
  'DELETE /stores/:storeId/sample-data': {
    about: "Removes the outlet's rows marked `is_demo`, but none that real sales, credit or visits use.",
  },
} satisfies CallShapes;

/**
 * The tax rate of a country is in percent, while `default_tax_rate` of an outlet is a fraction.
 * Whoever copies one into the other divides by 100: 15 becomes 0.15.
 */
export const countryCalls = {
  'GET /settings/countries': {
    reply: [
      {
        code: text,
        name: text,
        tax_rate: note(orNull(number), 'in percent'),
        currency_code: text,
        banks: note([{ code: text, name: text }], 'for cheques'),
      },
    ],
  },
  'GET /open-markets': {
    query: { country_code: maybe(text), ...leftAlone({ status: maybe(oneOf('enabled')) }) },
    reply: { markets: [{ id: text, name: text, region: text, country_name: text }] },
  },
} satisfies CallShapes;

/**
 * Added to the description of one geocoder call, and the whole description of the other.
 */
const LOCAL = 'Another cloud can do without this call: the address of the geocoder is a setting of the pages.';

const format = maybe(oneOf('json'));

/**
 * Coordinates go in as numbers, but the search answers them as text. So a client converts them
 * before it passes a place found by name on to the reverse call.
 */
export const geocoderCalls = {
  'GET /geocoder/reverse': {
    about: `The nearest place that is known. ${LOCAL}`,
    query: { lat: number, lon: number, ...leftAlone({ format }) },
    reply: { address: note(mapOf(text), 'country_code, country, state, city, suburb, road and the like') },
  },
  'GET /geocoder/search': {
    about: LOCAL,
    query: { q: text, ...leftAlone({ format, limit: maybe(integer) }) },
    reply: [{ lat: text, lon: text }],
  },
} satisfies CallShapes;

/**
 * What all three ways to open an outlet take. Each spreads it first and then adds its own keys, so
 * a later key can be stricter: `name` is required in the two calls that repeat it as plain text. A
 * field added here is taken by all three.
 */
const NEW = {
  ...typedColumnsOf('stores'),
  merchant_id: note(maybe(text), 'needed from somebody who runs several businesses'),
  town_area: maybe(text),
  latitude: maybe(number),
  longitude: maybe(number),
  target,
  catalog_strategy: maybe(oneOf('new_catalog', 'share_pick')),
  new_catalog_name: maybe(text),
  catalog_id: note(maybe(text), 'to share'),
  copy_listings_from_store_id: maybe(text),
  inherit_channel_from_store_id: maybe(text),
  warehouse_ids: maybe([text]),
  new_warehouse_name: maybe(text),
};

/**
 * A phone number that another outlet of the business has does not stop the opening. The new outlet
 * is answered all the same, with the warning beside it.
 */
const opened = {
  store,
  duplicatePhoneWarning: maybe({ stores: note([{ name: text }], 'of the business, with this number'), message: text }),
};

/**
 * Belongs to the two calls in which the caller may choose the store code. Where the cloud makes
 * the code, there is no such refusal to describe.
 */
const refuses = { 409: 'Store code already exists.' };

/**
 * The three calls name the same things differently: the rate is `tax_rate`, `tax_percentage` or
 * `taxRate`, and the currency and the name differ as well. Each rate may be a fraction or in
 * percent, so 0.15 and 15 can both be meant as fifteen percent. Only the two later calls are
 * marked repeatable, and only they can answer with the phone warning; the first answers the bare
 * outlet.
 */
export const newOutletCalls = {
  'POST /settings/stores': {
    body: {
      ...NEW,
      name: text,
      store_code: maybe(text),
      country_code: maybe(text),
      currency_code: maybe(text),
      tax_rate: note(maybe(number), 'a fraction or in percent'),
      address_line2: maybe(text),
      postal_code: maybe(text),
      timezone: maybe(text),
      store_type: maybe(text),
      store_category: maybe(text),
      ...leftAlone({ location_captured_at: maybe(time) }),
    },
    reply: store,
    refuses,
  },
  'POST /stores': {
    about: "Somebody's first outlet brings a business of its own.",
    isRepeatable: true,
    body: {
      ...NEW,
      name: text,
      currency: maybe(text),
      tax_percentage: note(maybe(number), 'a fraction or in percent'),
      store_code: maybe(text),
      address: maybe(text),
      country_code: maybe(text),
    },
    reply: opened,
    refuses,
  },
  'POST /stores/add-for-current-user': {
    about:
      "The cloud makes the store code. Somebody's first outlet brings a business of its own, unless `merchant_id` names one that they run for its owner. That owner then has the outlet, and whoever opened it the job there that they have elsewhere.",
    isRepeatable: true,
    body: {
      ...NEW,
      storeName: text,
      storePhone: maybe(text),
      countryCode: maybe(text),
      currencyCode: maybe(text),
      taxRate: note(maybe(number), 'a fraction or in percent'),
      address: maybe(text),
      town: maybe(text),
      gpsLat: maybe(number),
      gpsLng: maybe(number),
      ...leftAlone({ username: maybe(text), userCountryCode: maybe(text) }),
    },
    reply: opened,
  },
  'POST /settings/store-codes': {
    body: { country_code: maybe(text) },
    reply: { store_code: note(text, 'that no outlet has'), unused: flag },
  },
} satisfies CallShapes;

/**
 * Only methods that are offered somewhere are words here. The list is drawn from the shared table
 * as the module loads, so a method that gains or loses its last offer there changes every call
 * below.
 */
const method = oneOf(...methodsWhere(({ offered }) => offered.length > 0));

/**
 * `effective` always holds at least one method. That goes with the refusal of a change that would
 * leave none.
 */
const checkoutMethods = { global: [method], effective: note([method], 'never none') } as const;

const VARIANT = oneOf('b2b', 'b2c');

/**
 * `store` is null or holds the outlet's own choice, in which either list may be missing. So a
 * client that wants to know what the till takes reads `effective` and does not work it out from
 * `store`.
 */
const tillMethods = {
  global: { defaults: [method], global_enabled: [method], ledger_enabled: [method] },
  effective: [method],
  ledger_enabled: note([method], 'for what customers owe'),
  store: note(orNull({ methods: maybe([method]), ledger_enabled: maybe([method]) }), 'as the outlet chose them'),
} as const;

/**
 * Shared by the two calls that replace a list of methods, one for the marketplace and one for the
 * till.
 */
const NO_METHOD = { 400: 'No method is left.' };

/**
 * Both the body and the reply of the visibility call, so what is sent and what is answered cannot
 * drift apart.
 */
const VISIBILITY = { marketplace_visibility: oneOf('public', 'ask_access', 'hidden') };

/** Takes the setting, and answers it as it was saved. */
const setting = (name: string, shape: Word) => ({
  body: { [name]: shape, loaded: asOpened() },
  reply: { [name]: shape },
});

/**
 * Four of the settings go through `setting`, which puts the same key and shape on both sides. The
 * credit limit is sent and answered as 1 or 0 there, although the outlet's record shows it as a
 * flag. For the till, `methods` has to be sent, while `ledger_enabled` may be left out.
 */
export const sellingCalls = {
  'GET /stores/:storeId/marketplace-checkout-payment-methods': {
    query: { variant: maybe(VARIANT) },
    reply: checkoutMethods,
  },
  'PUT /stores/:storeId/marketplace-checkout-payment-methods': {
    body: { variant: VARIANT, methods: [method], loaded: asOpened({ methods: [method] }) },
    reply: checkoutMethods,
    refuses: NO_METHOD,
  },
  'GET /stores/:storeId/pos-payment-methods': { reply: tillMethods },
  'PUT /stores/:storeId/pos-payment-methods': {
    body: {
      methods: [method],
      ledger_enabled: maybe([method]),
      loaded: asOpened({ methods: [method], ledger_enabled: [method] }),
    },
    reply: tillMethods,
    refuses: NO_METHOD,
  },
  'PUT /stores/:storeId/delivery-pricing-policy': setting('delivery_pricing_policy', deliveryPolicy),
  'PUT /stores/:storeId/product-discount-policy': setting('max_product_discount_percent', discountCap),
  'PUT /stores/:storeId/partner-minimum-order-policy': setting('block_partner_minimum_order', flag),
  'PUT /stores/:storeId/business-credit-policy': setting('block_business_credit_limit', note(integer, '1 or 0')),
  'GET /stores/:storeId/marketplace-visibility': { reply: VISIBILITY },
  'PUT /stores/:storeId/marketplace-visibility': { body: { ...VISIBILITY, loaded: asOpened() }, reply: VISIBILITY },
} satisfies CallShapes;

/**
 * Needed both to ask for a closure and to take it back, so neither happens without the typed name
 * and a reason.
 */
const CONFIRMED = { typed_store_name: text, reason: note(text, '8 characters or more') };

/**
 * Null as long as the outlet is not closing. Otherwise it repeats what was typed, with the day of
 * removal and the time of asking.
 */
const closure = orNull({ ...CONFIRMED, remove_by: time, requested_at: time });

/**
 * All three calls answer the same closure, so a client can show the reply of any of them. The day
 * is given as its midnight in UTC, and today counts: at 15:00 UTC, 00:00 of the same day is still
 * taken. Taking it back is a DELETE that carries a body, which a client must not drop.
 */
export const closureCalls = {
  'GET /stores/:storeId/closure': { reply: { closure } },
  'POST /stores/:storeId/close': {
    about: 'Asks for the outlet to be closed.',
    body: { ...CONFIRMED, remove_by: note(time, 'a midnight in UTC, today or later') },
    reply: { closure },
    refuses: { 400: "Another name than the outlet's, or a date that is past or none." },
  },
  'DELETE /stores/:storeId/close': {
    about: 'Takes that back.',
    body: CONFIRMED,
    reply: { closure },
    refuses: { 409: 'The outlet is not closing.' },
  },
} satisfies CallShapes;

/**
 * The plain shapes. The reply below loosens only the catalog, and the request takes the listing
 * mode from here, so its two words and their meaning are written once.
 */
const ASSETS = {
  catalog_id: text,
  catalog_listing_mode: note(
    oneOf('auto_all', 'pick_listings'),
    'auto_all: the outlet lists each new product of its catalog; pick_listings: only those that are turned on there',
  ),
  warehouse_ids: [text],
  supplier_ids: [text],
} as const;

/**
 * An outlet may have no catalog yet, so the reply allows null.
 */
const assets = { ...ASSETS, catalog_id: orNull(text) };

/**
 * The keys are the same as those in `outletAssetRoutes`, so a path is changed in both places
 * together. For the two lists, leaving one out keeps it, while sending one replaces what was
 * assigned. `list_all_catalog_products` works without a new catalog too, and then lists what the
 * present one still has to offer. The preview answers counts of products and orders, not of units:
 * 30 bags of one product on the floor are 1.
 */
export const outletAssetCalls = {
  'GET /merchants/:merchantId/outlets/:outletId/assets': {
    about: 'What the outlet draws on.',
    reply: assets,
  },
  'PUT /merchants/:merchantId/outlets/:outletId/assets': {
    about: 'What is left out stays. A new catalog in mode auto_all lists all its products.',
    body: {
      catalog_id: maybe(text),
      catalog_listing_mode: maybe(ASSETS.catalog_listing_mode),
      warehouse_ids: maybe([text]),
      supplier_ids: maybe([text]),
      list_all_catalog_products: maybe(flag),
      loaded: asOpened(),
    },
    reply: assets,
    refuses: { 409: 'The catalog is archived.' },
  },
  'GET /merchants/:merchantId/outlets/:outletId/assets/preview': {
    about: 'What another catalog would change.',
    query: { catalog_id: text },
    reply: {
      products_leaving: integer,
      products_joining: integer,
      stranded_floor_stock: note(integer, 'products that lie on the floor, and could no more be sold'),
      stranded_van_stock: integer,
      booked_orders_with_old_lines: note(integer, 'open ones that hold such products'),
    },
  },
} satisfies CallShapes;
