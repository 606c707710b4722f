/*
 * Answers the calls that `catalogCalls` describes. The entry around a handler first settles who
 * calls, at which outlet and with which rights; the handler then finds the product within the
 * business of that actor, writes through the helpers of products.ts, listings.ts and
 * shelf-labels.ts, and reads the rows back for the reply. Most product routes find the business
 * through the product itself, while taking a product off a list starts from the caller's outlet.
 * What the business shares and what one outlet decides are kept apart throughout, above all for
 * shelf labels.
 */
import { newSyncUuid } from '#lib/ids.ts';
import { asRecords, firstNumber, firstText, isFlagOn, type JsonRecord } from '#lib/values.ts';
import { outletParams } from '../core/audiences.ts';
import { described, oncePerForm, withAccount } from '../core/call.ts';
import type { Cloud } from '../core/cloud.ts';
import { omit, pick, pickTyped, requireText, textList } from '../core/input.ts';
import { conflict, found, invalid } from '../core/refusal.ts';
import { create, remove, save } from '../core/rows.ts';
import { enteredColumns, type Row } from '../core/tables.ts';
import { queryWire, wire, wireRows } from '../core/wire.ts';
import { actorAt, businessActorOf, holdsAnyRight } from '../members/access.ts';
import { ANY_MEMBER, atOutlet, entry, inBusiness, type WorkCall } from '../members/entries.ts';
import { catalogCalls } from './calls.ts';
import { listingModeOf, SELLABLE_SQL, setListing } from './listings.ts';
import { unitAtOutlet } from './outlet-prices.ts';
import {
  changeProduct,
  createProduct,
  editableFields,
  ensureUnit,
  type Product,
  removeUnitRow,
  saveUnitRow,
} from './products.ts';
import { labelAt, placeOnShelf } from './shelf-labels.ts';

/** Units are everybody's, so a new name shows on the receipts of all who sell by one. */
const USED_ELSEWHERE_SQL = `SELECT 1 FROM products p LEFT JOIN product_uom_stacks u ON u.product_id = p.id
  WHERE p.merchant_id IS NOT ? AND ? IN (p.base_uom_id, u.uom_id)`;

/** At an outlet of the business that the product of the path belongs to. */
export const ofProduct = entry((call, ...needs) => {
  // The product is read before any right is checked, because only its `merchant_id` tells in which
  // business the caller needs them.
  const product = found(call.cloud.db.get('products', call.params.productId), 'Product');
  return businessActorOf(call, product.merchant_id, ...needs);
});

/**
 * Asks with the actor's business as a condition. That matters for routes behind `atOutlet`, whose
 * entry knows the outlet but has not looked at the product: one of another business is simply not
 * found.
 */
export const productOf = ({ cloud, params, actor }: WorkCall): Product =>
  found(cloud.db.find('products', { id: params.productId, merchant_id: actor.store.merchant_id }), 'Product');

function unitRowsOf(cloud: Cloud, productId: string): JsonRecord[] {
  const rows = queryWire(
    cloud.db,
    'product_uom_stacks',
    'product_id = ? AND deleted_at IS NULL ORDER BY display_order',
    productId,
  );
  return rows.map((row) => {
    // The stack row has only the id. Where the unit is not found the three names are undefined,
    // and JSON leaves them out.
    const unit = cloud.db.get('global_units', firstText(row.uom_id));
    return { ...row, uom_name: unit?.name, uom_abbr: unit?.abbreviation, uom_abbreviation: unit?.abbreviation };
  });
}

/**
 * Tiers without an outlet and without a price book hold for everybody. Reading and replacing share
 * this filter, so a PUT removes just what the GET shows and leaves the tiers of single outlets and
 * price books alone.
 */
const publicTiers = (product_id: string) => ({ product_id, store_id: null, price_book_id: null, deleted_at: null });

/**
 * Serves the PATCH, and also the POST when its form turns out to have made a unit before. Both
 * checks come before the save, so a refusal changes nothing.
 */
function changeUnit({ cloud, body, actor }: WorkCall, { id }: Row<'global_units'>) {
  const { merchant_id } = actor.store;
  const isOwn = cloud.db.find('unit_makers', { id, merchant_id }) !== undefined;
  // Having made the unit is not enough: one product of another business that uses it, as base unit
  // or in its stack, closes it to changes. `IS NOT` in the query also counts a product whose
  // `merchant_id` is null.
  if (!isOwn || cloud.db.first(USED_ELSEWHERE_SQL, merchant_id, id))
    throw conflict('Other businesses have this unit too. Add one of your own instead.');
  // Leaving out the unit's own id lets it keep its name or change only the capitals. Deleted units
  // do not hold on to theirs.
  const sql = 'SELECT 1 FROM global_units WHERE lower(trim(name)) = lower(?) AND id <> ? AND deleted_at IS NULL';
  if (body.name !== undefined && cloud.db.first(sql, requireText(body, 'name'), id))
    throw conflict('A unit of this name exists.');
  // The id comes last, so one in the body cannot turn the save to another unit.
  const unit = save(cloud, 'global_units', { ...pickTyped(body, enteredColumns('global_units')), id });
  return wire(cloud.db, 'global_units', unit);
}

export const catalogRoutes = described(catalogCalls, {
  'GET /products': atOutlet(ANY_MEMBER, (call) => {
    const { actor, cloud, query } = call;
    const [{ db }, { store }] = [cloud, actor];
    if (isFlagOn(query.envelope)) {
      // Not complete: the till may be shared with colleagues who sell.
      if (!holdsAnyRight(actor)) return { data: { listings: [], sell_options: [], complete: false } };
      // Asked for by outlet alone, with no condition on `is_active`: a device needs the rows that
      // are switched off as well.
      const listings = wireRows(db, 'store_products', { store_id: store.id });
      const sell_options = wireRows(db, 'store_product_sell_options', { store_id: store.id });
      return { data: { listings, sell_options, complete: true, as_of: cloud.nowIso() } };
    }
    if (!holdsAnyRight(actor)) return [];
    return queryWire(db, 'products', `${SELLABLE_SQL} ORDER BY t.name`, outletParams(store)).map((product) => {
      // The outlet's own label takes the place of the one in the product row, so the name has to
      // be looked up by this id.
      const shelf_label_id = labelAt(cloud, store.id, product);
      return {
        ...product,
        shelf_label_id,
        shelf_label_name: db.get('product_categories', shelf_label_id)?.name ?? null,
      };
    });
  }),

  /** A master belongs to an outlet of its catalog: the caller's where that is one. A known id changes nothing. */
  'POST /merchants/:merchantId/catalogs/:catalogId/products': inBusiness('products:create', (call) => {
    const { cloud, body, params, actor } = call;
    const { merchant_id } = actor.store;
    const catalog_id = found(cloud.db.find('catalogs', { id: params.catalogId, merchant_id }), 'Catalog').id;
    const id = firstText(body.id) ?? newSyncUuid();
    // A known id skips all of the creation, so a form that is sent twice makes one product. An id
    // of another business gets past this line too, and ends as not found below.
    if (!cloud.db.get('products', id)) {
      const outlets = cloud.db.where('stores', { catalog_id, deleted_at: null });
      const origin = outlets.find((store) => store.id === body.origin_store_id);
      // With two outlets, 12 in stock and no origin nobody can say where the 12 lie. With no
      // stock, or with one outlet, there is nothing to ask.
      if (!origin && outlets.length > 1 && (firstNumber(body.stock_quantity) ?? 0) > 0)
        throw invalid('origin_store_id', 'Choose the outlet where this stock lies.');
      const chosen = textList(body.also_list_at_store_ids);
      // It is listed where it belongs, so that is an outlet which sells it anyway.
      const sellsIt = ({ id }: Row<'stores'>) => chosen.includes(id) || listingModeOf(cloud, id) === 'auto_all';
      // The first that exists wins. If A picks its products, B lists all and nothing was chosen,
      // the home is B, although A comes first. The caller's outlet is left for a catalog that has
      // none.
      const home = origin ?? outlets.find(sellsIt) ?? outlets[0] ?? actor.store;
      const uom_id = firstText(body.base_uom_id) ?? ensureUnit(cloud, { name: 'Piece', abbreviation: 'pcs' }).id;
      // The body is spread first, so the catalog of the path and the settled base unit win over
      // what was sent.
      const { price_cents } = createProduct(cloud, home, id, {
        ...body,
        catalog_id,
        base_uom_id: uom_id,
      });
      // The base unit gets a stack row of its own, at the price that `createProduct` settled on.
      // Without it `uom_stacks` would have no default unit to sell by.
      saveUnitRow(cloud, newSyncUuid(), {
        product_id: id,
        uom_id,
        sell_price_cents: price_cents,
        is_default_sell: 1,
        is_default_pos: 1,
        is_fractional: isFlagOn(body.is_fractional) ? 1 : 0,
      });
    }
    // A deleted one is answered too: the caller sees its `deleted_at`, and takes another id.
    found(cloud.db.find('products', { id, merchant_id }) && { id }, 'Product');
    return { ...wire(cloud.db, 'products', { id }), uom_stacks: unitRowsOf(cloud, id) };
  }),

  'GET /products/:productId': ofProduct('products:read', (call) => {
    return wire(call.cloud.db, 'products', productOf(call), call.actor.store.id);
  }),

  /** A shelf label that is sent with an outlet is that outlet's choice. */
  'PUT /products/:productId': ofProduct('products:update', (call) => {
    const { cloud, body, query } = call;
    const product = productOf(call);
    // The label is split off, so that an outlet's choice cannot slip into the columns that all
    // outlets share.
    const { shelf_label_id, ...shared } = editableFields(cloud, product.id, body);
    // Undefined means that no label was sent. A label of null was sent, and takes the product off
    // its shelf at that outlet.
    const isPlaced = shelf_label_id !== undefined && firstText(query.store_id) !== null;
    if (isPlaced) {
      // The entry checked the rights for the product's business. The outlet in the query may be
      // another one, so they are asked for again there.
      const { id, merchant_id } = actorAt(call, query.store_id ?? '', 'products:update').store;
      found(merchant_id === product.merchant_id && product, 'Product');
      placeOnShelf(cloud, id, product.id, firstText(shelf_label_id));
    }
    changeProduct(cloud, product, isPlaced ? shared : { ...shared, shelf_label_id });
    // Spread last in the reply, because the actor's outlet may not be the one whose label was just
    // set.
    const label = isPlaced ? { shelf_label_id: firstText(shelf_label_id) } : {};
    return { ...wire(cloud.db, 'products', product, call.actor.store.id), ...label };
  }),

  'DELETE /products/:productId': atOutlet('products:delete', (call) => {
    setListing(call.cloud, call.actor.store.id, productOf(call).id, false);
  }),

  'GET /products/:productId/sell-options': ofProduct('products:read', (call) => {
    const product = productOf(call);
    const options = call.cloud.db.where('store_product_sell_options', {
      store_id: call.actor.store.id,
      product_id: product.id,
    });
    const sell_options = unitRowsOf(call.cloud, product.id).flatMap((row): JsonRecord[] => {
      const option = options.find(({ uom_id }) => uom_id === row.uom_id);
      // An outlet without a row of its own for a unit sells it as the business does. Only an
      // explicit 0 takes the unit out, or a business that does not sell by it at all.
      if (!row.allow_selling || option?.is_active === 0) return [];
      return [unitAtOutlet(call.cloud, call.actor.store.id, product, row as unknown as Row<'product_uom_stacks'>)];
    });
    return { sell_options, default_sell_option: sell_options.find((option) => option.is_default_sell) ?? null };
  }),

  'GET /products/:productId/uom-stack': ofProduct('products:read', (call) =>
    unitRowsOf(call.cloud, productOf(call).id),
  ),

  'POST /products/:productId/uom-stack': ofProduct('products:update', (call) => {
    const { cloud, body } = call;
    const product = productOf(call);
    const stack = asRecords(body.stack);
    const baseId = firstText(body.base_uom_id) ?? product.base_uom_id;
    // The price of the base unit is also that of the product, so it goes along here. If the base
    // unit is not in the stack or has no price, undefined leaves the product's price as it is.
    const { id: product_id, base_uom_id } = changeProduct(cloud, product, {
      base_uom_id: baseId,
      price_cents: stack.find((row) => row.uom_id === baseId)?.sell_price_cents ?? undefined,
    });
    const stored = cloud.db.where('product_uom_stacks', { product_id, deleted_at: null });
    for (const { id, uom_id } of stored) {
      if (!stack.some((row) => row.uom_id === uom_id)) removeUnitRow(cloud, id);
    }
    for (const row of stack) {
      // A unit that stays keeps its row id. Going from Bag and Box to Bag and Sack removes the Box
      // row, updates that of Bag and makes a new one for Sack.
      const id = stored.find(({ uom_id }) => uom_id === row.uom_id)?.id ?? newSyncUuid();
      saveUnitRow(cloud, id, { ...omit(row, ['deleted_at', 'version']), product_id });
    }
    return { success: true, base_uom_id };
  }),

  'GET /products/:productId/price-tiers': ofProduct('products:read', (call) =>
    wireRows(call.cloud.db, 'product_price_tiers', publicTiers(productOf(call).id)),
  ),

  'PUT /products/:productId/price-tiers': ofProduct('products:update', (call) => {
    const product_id = productOf(call).id;
    // Old tiers go first, since the new ones would match the same filter. An empty list therefore
    // leaves the product with none.
    remove(call.cloud, 'product_price_tiers', publicTiers(product_id));
    for (const tier of asRecords(call.body.tiers))
      create(call.cloud, 'product_price_tiers', { ...pick(tier, enteredColumns('product_price_tiers')), product_id });
    return { success: true };
  }),

  'GET /global-units': withAccount(({ cloud }) =>
    queryWire(cloud.db, 'global_units', 'deleted_at IS NULL AND is_active IS NOT 0 ORDER BY name'),
  ),

  'POST /global-units': atOutlet(['products:create', 'products:update'], (call) =>
    oncePerForm(call, 'global_units', {}, (_, first) =>
      first
        ? changeUnit(call, first)
        : wire(call.cloud.db, 'global_units', ensureUnit(call.cloud, call.body, call.actor)),
    ),
  ),

  'PATCH /global-units/:id': atOutlet('products:update', (call) =>
    changeUnit(call, found(call.cloud.db.get('global_units', call.params.id), 'Unit')),
  ),
});
