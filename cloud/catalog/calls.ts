/*
 * Describes as plain data the HTTP calls of the catalog: what each takes in its query and body,
 * what it answers and for which reasons it refuses. The calls stand in groups, as objects keyed by
 * method and path, and `satisfies CallShapes` checks each group while it keeps the exact keys in
 * its type. Shapes that several calls share are declared once above their first group and spread
 * or nested from there. Handlers stand elsewhere: catalog-routes.ts hands `catalogCalls` to
 * `described` together with the functions that answer. A change to a shared shape therefore
 * changes the contract of every call that uses it.
 */
import { columnsOf, row, typedColumnsOf } from '../contract/rows.ts';
import {
  anyOf,
  asOpened,
  type CallShapes,
  cents,
  flag,
  integer,
  leftAlone,
  maybe,
  note,
  number,
  oneOf,
  orMore,
  orNull,
  record,
  text,
  time,
} from '../contract/words.ts';

/**
 * One value for the calls that answer a bare product row, among them the sample goods further
 * down. Creating a product spreads the columns instead, because that reply adds `uom_stacks`.
 */
const product = row('products');

/**
 * Replacing price tiers answers just this. Replacing units spreads it and adds the base unit that
 * now holds.
 */
const done = { success: flag };

/**
 * Creating and changing a product refuse with the same 409, so both take their words from here.
 */
const TAKEN = 'SKU_EXISTS or BARCODE_EXISTS, with `existing_name`: another product of the business has it.';

/**
 * A flag in a query travels as an optional number, because a URL has no booleans.
 * `flagInQuery('those priced 0')` is noted as "1: those priced 0", and leaving the parameter out
 * means no.
 */
const flagInQuery = (meaning: string) => note(maybe(integer), `1: ${meaning}`);

/**
 * A stored unit row holds only the id of its unit, so the names are added on reading. They are
 * optional because `unitRowsOf` leaves them undefined where it finds no such unit. Both short
 * forms are filled from the same `abbreviation`.
 */
const NAMED_UNIT = {
  ...columnsOf('product_uom_stacks'),
  uom_name: maybe(text),
  uom_abbr: maybe(text),
  uom_abbreviation: note(maybe(text), 'the same'),
};

/**
 * Creating a product, its sell options and its stack all answer with this one record, so a client
 * can read units from the three in the same way.
 */
const unit = record('UnitOfProduct', NAMED_UNIT);

/**
 * The keys have to match those of the handlers in catalog-routes.ts. Where a body spreads the
 * columns of a table first, the entries after it replace those of the same name, which is how
 * `name` becomes required for a new product and stays as the table has it for a changed one. `GET
 * /products` has two reply shapes, and `envelope` picks between them: a bare list, or `data` with
 * `complete`. `as_of` is optional because the answer that is not complete carries none.
 */
export const catalogCalls = {
  'GET /products': {
    about: 'What sells at the outlet, or with `envelope` at what price it does.',
    query: { store_id: maybe(text), envelope: flagInQuery('its listings and outlet prices instead of the products') },
    reply: anyOf([{ ...columnsOf('products'), shelf_label_name: orNull(text) }], {
      data: {
        listings: [row('store_products')],
        sell_options: [row('store_product_sell_options')],
        complete: note(flag, 'only then does a device switch off what is not listed'),
        as_of: maybe(time),
      },
    }),
  },
  'POST /merchants/:merchantId/catalogs/:catalogId/products': {
    about: 'A known `id` gives that product as it is, also a deleted one.',
    body: {
      ...typedColumnsOf('products'),
      id: note(maybe(text), 'from the client'),
      name: text,
      base_uom_id: note(maybe(text), 'else pieces'),
      is_fractional: note(maybe(flag), 'of its unit'),
      stock_quantity: note(maybe(number), 'what lies at `origin_store_id`; for legacy outlets only'),
      origin_store_id: note(maybe(text), 'the outlet that makes it'),
      also_list_at_store_ids: note(maybe([text]), 'outlets that would not list it by themselves'),
      ...leftAlone({ spec_schema_version: maybe(integer) }),
    },
    reply: { ...columnsOf('products'), uom_stacks: [unit] },
    refuses: { 400: 'There is stock, and it is not said at which of several outlets.', 409: TAKEN },
  },
  'GET /products/:productId': { reply: product },
  'PUT /products/:productId': {
    about: 'Changes what is sent. With `store_id`, the shelf label is that outlet’s choice alone.',
    query: { store_id: maybe(text) },
    body: { ...typedColumnsOf('products'), loaded: asOpened(), ...leftAlone({ spec_schema_version: maybe(integer) }) },
    reply: product,
    refuses: { 409: TAKEN },
  },
  'DELETE /products/:productId': {
    about: "Takes it off the outlet's list, no more.",
    query: { store_id: maybe(text) },
  },
  'GET /products/:productId/sell-options': {
    about: 'The units in which the outlet sells it, at what it charges today.',
    query: { store_id: maybe(text) },
    reply: { sell_options: [unit], default_sell_option: orNull(unit) },
  },
  'GET /products/:productId/uom-stack': { about: 'In their order.', reply: [unit] },
  'POST /products/:productId/uom-stack': {
    about: 'Replaces all units.',
    body: {
      stack: [
        orMore({
          ...typedColumnsOf('product_uom_stacks'),
          uom_id: text,
          discount_price_cents: maybe(cents),
          discount_percentage: maybe(integer),
          discount_start_date: maybe(text),
          discount_end_date: maybe(text),
        }),
      ],
      base_uom_id: note(maybe(text), 'else it stays'),
    },
    reply: { ...done, base_uom_id: orNull(text) },
  },
  'GET /products/:productId/price-tiers': {
    about: 'Those that hold at every outlet and for everybody.',
    reply: [row('product_price_tiers')],
  },
  'PUT /products/:productId/price-tiers': {
    about: 'Replaces these.',
    body: { tiers: [{ ...typedColumnsOf('product_price_tiers'), id: maybe(text), uom_id: text }] },
    reply: done,
  },
  'GET /global-units': {
    about: 'Those in use, by name.',
    query: { ...leftAlone({ cb: note(maybe(text), 'differs each time, so that no cache answers') }) },
    reply: [row('global_units')],
  },
  'POST /global-units': {
    about: 'A name that is known gives the unit that has it.',
    body: {
      ...typedColumnsOf('global_units'),
      id: note(maybe(text), 'from the client; the same again is the same unit'),
      name: text,
      ...leftAlone({ conversion_factor: note(maybe(number), 'always 1') }),
    },
    reply: row('global_units'),
  },
  'PATCH /global-units/:id': {
    about: 'Changes what is sent.',
    body: { ...typedColumnsOf('global_units'), loaded: asOpened(), ...leftAlone({ conversion_factor: maybe(number) }) },
    reply: row('global_units'),
    refuses: { 409: 'Another business added it or sells by it too, or another unit has this name.' },
  },
} satisfies CallShapes;

/**
 * A list, since an outlet can serve both kinds of customers: ["b2c", "b2b"] is a valid value. `as
 * const` keeps it a tuple of one shape instead of widening it to an array.
 */
const target = [oneOf('b2c', 'b2b')] as const;

/**
 * Listings and sell options by outlet both spread this, so they name an outlet by the same three
 * fields.
 */
const OUTLET = { store_id: text, store_name: text, store_target: target };

/**
 * The override has three values and the second field two. A reader who wants to know whether the
 * outlet chose for itself needs the first, because false and null differ there; one who wants a
 * plain yes or no takes the second.
 */
const marketplace = {
  marketplace_override: note(orNull(flag), "the outlet's own choice; null = as the product says"),
  marketplace_enabled: flag,
};

/**
 * How one product stands at one outlet. `price_cents` is null where the outlet set no price, while
 * `effective_price_cents` is there in either case, so a client need not work out offers or fall
 * back to the product's price itself.
 */
const listing = record('Listing', {
  ...OUTLET,
  ...marketplace,
  is_active: flag,
  is_listed: note(flag, 'the same'),
  price_cents: note(orNull(cents), "the outlet's own"),
  effective_price_cents: note(cents, 'what a walk-in pays there today for one base unit, offers included'),
});

/**
 * Both prices are sent so that a client can show what the outlet would go back to. With a master
 * price of 3400, an own price of null means 3400 and an own price of 3200 means 3200, before
 * offers.
 */
const outletUnit = record('OutletUnit', {
  ...marketplace,
  uom_id: text,
  display_name: maybe(text),
  is_active: flag,
  sell_price_cents: note(orNull(cents), "the outlet's own"),
  master_sell_price_cents: note(cents, "the business's"),
});

/**
 * The back office sees a product across outlets, so what differs by outlet is nested under
 * `listings` and the rest is said once. The fields are written out instead of spread from the
 * table, so a new column has to be added here to be part of this reply. Stock is a number and not
 * an integer, because goods sold in fractions leave fractions.
 */
const catalogProduct = record('CatalogProduct', {
  id: text,
  name: text,
  sku: orNull(text),
  barcode: orNull(text),
  catalog_id: orNull(text),
  shelf_label_id: orNull(text),
  base_uom_id: orNull(text),
  base_price_cents: cents,
  offer_price_cents: note(orNull(cents), 'of an offer at a fixed price'),
  is_active: flag,
  sellable_unit_count: integer,
  stock_quantity: note(number, 'at all outlets, in base units'),
  uom_name: orNull(text),
  listings: note([listing], 'at each outlet of its catalog'),
});

/**
 * `total` counts all matches and not the products on the page. Four matches read with a limit of 3
 * and an offset of 2 give a total of 4 and two products.
 */
const catalogPage = { products: [catalogProduct], total: integer } as const;

/**
 * Each paged call spreads these. An outlet's catalog of 61 products read without a limit shows 50,
 * and a second request with an offset of 50 brings the other 11.
 */
const PAGE = {
  search: note(maybe(text), 'in name, SKU and barcode'),
  limit: note(maybe(integer), 'at most 500, else 50'),
  offset: maybe(integer),
};

/**
 * Creating and changing a catalog answer with this too, so the caller has the outlets and counts
 * without asking again. An outlet in mode "auto_all" lists a new product of the catalog by itself;
 * one in mode "pick_listings" does so only when it is chosen.
 */
const catalog = record('Catalog', {
  ...columnsOf('catalogs'),
  assigned_stores: [
    {
      id: text,
      name: text,
      listed_count: note(integer, 'how many of its products the outlet sells'),
      catalog_listing_mode: oneOf('auto_all', 'pick_listings'),
    },
  ],
  productCount: integer,
  productCountKnown: flag,
  counts: { products: integer },
});

/**
 * These calls only read. Costs are optional and not nullable on purpose of the contract: for a
 * member who may not see them the key is missing, so a client must not read a missing cost as 0.
 * The price grid has a row for each unit, which means that one `product_id` can come back several
 * times and only together with `uom_id` tells a row apart. Its own outlet prices are a list of
 * exceptions; an outlet that is not in it has no price of its own for that unit.
 */
export const businessCatalogCalls = {
  'GET /merchants/:merchantId/catalog': {
    about: 'The products of all catalogs, or of one.',
    query: { ...PAGE, catalog_id: maybe(text) },
    reply: { ...catalogPage, stores: [{ id: text, name: text, target }] },
  },
  'GET /merchants/:merchantId/catalogs': { reply: [catalog] },
  'GET /merchants/:merchantId/catalogs/:catalogId': { reply: catalog },
  'GET /merchants/:merchantId/catalogs/:catalogId/products': { query: PAGE, reply: catalogPage },
  'GET /merchants/:merchantId/catalogs/:catalogId/detail/products': {
    query: {
      ...PAGE,
      category_id: note(maybe(text), 'a shelf label'),
      sold_at_store_id: maybe(text),
      not_sold: flagInQuery('those that no outlet sells'),
      placeholder_price: flagInQuery('those priced 0'),
    },
    reply: catalogPage,
  },
  'GET /merchants/:merchantId/products/:productId/sell-options': {
    about: 'By outlet.',
    reply: { stores: [{ ...OUTLET, units: [outletUnit] }] },
  },
  'GET /merchants/:merchantId/shelf-labels': {
    reply: {
      shelf_labels: [
        {
          id: text,
          name: text,
          store_id: text,
          product_count: note(integer, 'at the outlet that made it'),
          outlet_ids: note([text], 'where goods have come under it'),
        },
      ],
    },
  },
  'GET /merchants/:merchantId/outlets/:outletId/catalog-listings': {
    about: "All products of the outlet's catalog.",
    query: { ...PAGE, shelf_label_id: maybe(text) },
    reply: {
      products: [
        {
          ...columnsOf('products'),
          cost_cents: note(maybe(cents), 'left out for those who may not see costs'),
          is_listed: flag,
          listing_price_cents: orNull(cents),
        },
      ],
      total: integer,
    },
  },
  'GET /merchants/:merchantId/price-grid': {
    about: 'The units of all products, or of those that an outlet can sell.',
    query: { ...PAGE, store_id: maybe(text), product_ids: note(maybe(text), 'with commas') },
    reply: {
      rows: [
        {
          product_id: text,
          product_name: text,
          sku: orNull(text),
          barcode: orNull(text),
          uom_id: text,
          unit_label: orNull(text),
          is_default_sell: flag,
          sell_price_cents: cents,
          buy_cost_cents: note(maybe(cents), 'left out for those who may not see costs'),
          outlet_prices: note(
            [{ store_id: text, store_name: text, sell_price_cents: cents }],
            'of outlets with a price of their own',
          ),
          offer_price_cents: note(orNull(cents), "the fixed price of the product's offer, on its base unit"),
          volume_prices: note(
            [{ min_quantity: number, unit_price_cents: cents }],
            'that hold at every outlet and for everybody',
          ),
        },
      ],
      total: integer,
    },
  },
} satisfies CallShapes;

/**
 * Both POST calls are marked repeatable and take an id from the client, so a device that got no
 * answer can send the same form again and meet the same row. Without an id of its own the client
 * cannot name that row beforehand. In the PATCH each field is optional, and `is_active: false` is
 * the one that can meet the 409, since a catalog in use may not be archived.
 */
export const libraryCalls = {
  'POST /merchants/:merchantId/catalogs': {
    about: "The business's first one is its default.",
    body: {
      id: note(maybe(text), 'from the client; the same again is the same catalog'),
      name: text,
      code: maybe(text),
      is_default: maybe(flag),
    },
    reply: catalog,
    isRepeatable: true,
  },
  'PATCH /merchants/:merchantId/catalogs/:catalogId': {
    body: {
      name: maybe(text),
      code: maybe(text),
      is_default: maybe(flag),
      is_active: note(maybe(flag), 'false archives it'),
      loaded: asOpened(),
      ...leftAlone({ archive: note(maybe(flag), 'comes with that') }),
    },
    reply: catalog,
    refuses: {
      409: 'Outlets or active products use what is to be archived, or the business would have no default in use.',
    },
  },
  'POST /merchants/:merchantId/shelf-labels': {
    body: {
      id: note(maybe(text), 'from the client; the same again is the same label'),
      name: note(text, 'up to 80 characters'),
      store_id: text,
    },
    isRepeatable: true,
    reply: { id: text, name: text, store_id: text },
    refuses: { 409: 'The outlet has one of this name.' },
  },
} satisfies CallShapes;

/**
 * Shared by the two calls that set what an outlet sells. As in `TAKEN`, the code comes before the
 * colon and the explanation after it.
 */
const OFF_CATALOG = "OFF_CATALOG_LISTING: the product is not in the outlet's catalog.";

/**
 * These calls touch what an outlet decides and leave the product itself alone. The two PUT bodies
 * are lists whose rows name their outlet or unit, so a caller sends only the rows that change. A
 * price of null is a choice too: `{ store_id, is_active: true, price_cents: null }` keeps the
 * product listed and puts the outlet back on the product's price.
 */
export const listingCalls = {
  'PUT /merchants/:merchantId/products/:productId/listings': {
    about: 'Outlets that are not named stay as they are.',
    body: [
      {
        store_id: text,
        is_active: flag,
        price_cents: note(maybe(cents), "null = the product's"),
        loaded: asOpened(),
      },
    ],
    reply: { listings: [listing] },
    refuses: { 409: OFF_CATALOG },
  },
  'PUT /merchants/:merchantId/products/:productId/sell-options/:outletId': {
    about: 'Units that are not named stay as they are.',
    body: [
      {
        uom_id: text,
        is_active: maybe(flag),
        marketplace_enabled: note(maybe(flag), 'null = as the unit says'),
        sell_price_cents: note(maybe(cents), "null = the business's"),
        loaded: asOpened(),
      },
    ],
    reply: { units: [outletUnit] },
    refuses: { 409: OFF_CATALOG },
  },
  'POST /merchants/:merchantId/shelf-labels/bulk-assign': {
    about: 'The outlet sells all products under one of its shelf labels, or none of them.',
    body: { store_id: text, shelf_label_id: text, is_active: flag },
    reply: { product_ids: [text], product_count: integer },
  },
} satisfies CallShapes;

/**
 * Here the product itself changes, for the whole business, unlike in `listingCalls`. The DELETE is
 * also not that of `catalogCalls`, which only takes a product off one outlet's list. Because the
 * grid is saved as a whole, one refused change means that the others of the request are not kept
 * either.
 */
export const masterCalls = {
  'PATCH /merchants/:merchantId/price-grid': {
    about: 'All of it or nothing. Those of the base unit are those of the product.',
    body: {
      changes: [
        {
          product_id: text,
          uom_id: text,
          sell_price_cents: maybe(cents),
          buy_cost_cents: maybe(cents),
          end_offer: note(maybe(flag), "the product's discount ends"),
          loaded: asOpened(),
        },
      ],
    },
    reply: { updated_count: integer },
  },
  'DELETE /merchants/:merchantId/products/:productId': {
    about: 'Retires the product everywhere.',
    body: { confirm_name: note(text, 'its name, as somebody typed it'), loaded: asOpened() },
    refuses: { 400: 'The name is another one. Blanks and capital letters do not matter.' },
  },
} satisfies CallShapes;

/**
 * Acknowledging names no items, so it clears the list as a whole: the next GET answers an empty
 * one. `store_name` is null where the correction is about the product's own price and not about
 * that of an outlet.
 */
export const priceCorrectionCalls = {
  'GET /merchants/:merchantId/price-corrections': {
    about: 'Where a product had two prices and the cloud kept one, until somebody has seen it.',
    reply: {
      items: [
        {
          id: text,
          product_id: text,
          product_name: text,
          unit_name: orNull(text),
          unit_price_cents: note(cents, 'the one that holds'),
          old_price_cents: cents,
          kind: note(oneOf('product_price', 'outlet_price'), 'which one was replaced'),
          status: oneOf('corrected', 'keep_current'),
          store_name: orNull(text),
        },
      ],
    },
  },
  'POST /merchants/:merchantId/price-corrections/acknowledge': {},
} satisfies CallShapes;

/**
 * Reading and switching answer the same shape, so the caller sees the result of a switch at once.
 * `marketplace_listed` is told apart from `state`, because units can be online at an outlet that
 * shoppers do not find.
 */
const availability = {
  state: oneOf('online', 'partial', 'offline'),
  marketplace_listed: note(flag, 'whether shoppers find the outlet'),
  online_uom_count: integer,
  uom_count: note(integer, 'the units of products that it sells'),
};

/**
 * The switch has two positions but the state has three, since units can also be switched one by
 * one through `marketplace_enabled` in `listingCalls`. Sending false ends in "offline".
 */
export const marketplaceSwitchCalls = {
  'GET /merchants/:merchantId/outlets/:outletId/marketplace': { reply: availability },
  'PUT /merchants/:merchantId/outlets/:outletId/marketplace': {
    about: 'All that the outlet sells goes online or offline. Its tills sell as before.',
    body: { enabled: flag },
    reply: availability,
  },
} satisfies CallShapes;

/**
 * The form, its answer and the list of resets share this. "new_catalog" is the mode that uses
 * `new_catalog_name`.
 */
const MODE = oneOf('unlist_all', 'new_catalog');

/**
 * The `reset_id` of the answer is what the undo takes in its path, and the GET finds it again for
 * a client that lost it. The undo brings back listings and not products: of 14 that were unlisted,
 * one deleted since leaves `restored_count` 13 and `skipped_count` 1. An undone reset leaves the
 * list, and undoing it again is a 409.
 */
export const productResetCalls = {
  'GET /merchants/:merchantId/outlets/:outletId/product-reset': {
    about: 'Those that can still be undone, the latest first.',
    reply: { resets: [{ id: text, mode: MODE, unlisted_count: integer, created_at: time }] },
  },
  'POST /merchants/:merchantId/outlets/:outletId/product-reset': {
    about: 'The outlet has nothing on sale then. No product is deleted.',
    body: {
      mode: MODE,
      confirm_name: note(text, "the outlet's name, as somebody typed it"),
      new_catalog_name: note(maybe(text), 'for "new_catalog"'),
    },
    reply: {
      mode: MODE,
      unlisted_count: integer,
      new_catalog: orNull({ id: text, name: text }),
      reset_id: text,
    },
  },
  'POST /merchants/:merchantId/outlets/:outletId/product-reset/:resetId/undo': {
    about: 'For 24 hours.',
    reply: { restored_count: integer, skipped_count: note(integer, 'deleted since') },
    refuses: { 409: 'It was undone, is too old, or the outlet has moved to another catalog since.' },
  },
} satisfies CallShapes;

/**
 * Asking again while the outlet still sells the samples adds nothing, by the same rule that
 * protects goods of its own.
 */
export const sampleProductCalls = {
  'POST /stores/:storeId/seed-products': {
    about: 'Sample goods that only this outlet sells. None where it sells something already.',
    reply: { message: text, count: integer, products: [product] },
  },
} satisfies CallShapes;

/**
 * Channels, categories and subcategories need no more than this to be chosen from a list.
 */
const node = { id: text, name: text };

/**
 * A name alone can stand under several parents, so the path says which one is meant. `parent_id`
 * is not nullable: a leaf has something above it.
 */
const leaf = record('TaxonomyLeaf', {
  ...node,
  breadcrumb_path: note(text, 'such as "Groceries / Drinks / Juice"'),
  slug: text,
  parent_id: text,
});

/**
 * A client walks down from the channels to the leaves of one of them, and with the id of a leaf
 * asks for its schema. Channels and categories differ only in the key that holds the list, so one
 * cannot simply stand in for the other. `enum_options` is nullable because a field such as a date
 * has nothing to choose from.
 */
export const taxonomyCalls = {
  'GET /platform-catalog/channels': {
    about: "The top of the platform's categories, which are the same for every business.",
    reply: { channels: [node] },
  },
  'GET /platform-catalog/categories': { about: 'The same, for older clients.', reply: { categories: [node] } },
  'GET /platform-catalog/categories/:id/subcategories': { reply: { subcategories: [node] } },
  'GET /platform-catalog/channels/:id/leaves': { reply: { leaves: [leaf] } },
  'GET /platform-catalog/leaves': { reply: { leaves: [leaf] } },
  'GET /platform-catalog/subcategories/:id/schema': {
    about: 'What is asked of products under a subcategory or leaf; their `spec_values` have it by `key`.',
    reply: {
      schema_version: note(integer, '0 where nothing is asked'),
      fields: [
        {
          id: text,
          key: text,
          label: text,
          field_type: oneOf('text', 'select', 'multiselect', 'boolean', 'integer', 'decimal', 'date'),
          enum_options: orNull([text]),
          is_required: flag,
          unit: orNull(text),
          placeholder: orNull(text),
          help_text: orNull(text),
        },
      ],
    },
  },
} satisfies CallShapes;

/**
 * Both replies below use it in shorthand, so the name of this constant is also the name of the
 * field on the wire. Renaming it changes the contract.
 */
const confidence = note(number, '0 to 1');

/**
 * Unlikely products are left out of the suggestions, so three ids may bring two answers: match
 * them by `product_id` and not by position. That id is nullable because a guess by a bare name has
 * no product to point to. The match answers one leaf at most, with null where there is none.
 */
export const classificationCalls = {
  'POST /stores/:storeId/products/classification-suggestions': {
    about: 'Guesses by one name, or by those of products. What has no likely category is left out.',
    body: { product_name: maybe(text), product_ids: maybe([text]) },
    reply: {
      suggestions: [{ product_id: orNull(text), suggested_taxonomy_leaf_id: text, confidence, reason: text }],
    },
  },
  'POST /stores/:storeId/products/taxonomy-match': {
    body: { product_name: text },
    reply: { taxonomy_leaf_id: orNull(text), match: orNull({ taxonomy_leaf_id: text, confidence }) },
  },
} satisfies CallShapes;
