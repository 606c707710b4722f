import { withoutDust } from '#lib/quantity.ts';
import { readStockCount } from '#lib/trade/stock-count.ts';
import { asRecord, firstText } from '#lib/values.ts';
import { pick, requireNumber, requireText } from '../../core/input.ts';
import { evenOutCalledOffStock, evenOutChangedStock } from '../../sales/order-stock.ts';
import { floorId, requireLocation } from '../../stock/locations.ts';
import { balanceAt, isLegacyOutlet, isRetired, moveStock, timeHere } from '../../stock/movements.ts';
import {
  type Ask,
  type EntityHandler,
  mayDo,
  notAllowed,
  ownRow,
  SALE_RIGHTS,
  type Work,
  waitFor,
} from './operation.ts';

const BY_HAND: Ask = [
  'change stock by hand',
  'inventory:adjust',
  'inventory:count',
  'products:create',
  'products:update',
  'products:delete',
];

/** The goods of a sale or return move with it. What a till knew of the sale may still be on its way. */
function isOfSale({ cloud, payload, sentIds }: Work): boolean {
  const id = firstText(payload.reference_id);
  return id !== null && (sentIds.has(id) || Boolean(cloud.db.get('transactions', id) ?? cloud.db.get('sales', id)));
}

const isOwnVan = ({ cloud, actor, payload }: Work): boolean =>
  cloud.db.get('inventory_locations', firstText(payload.location_id))?.assigned_user_id === actor.userId;

const OF_SALE = ['sale', 'return', 'void'];

export const inventory: EntityHandler = {
  changedHands: true,

  right(work) {
    const isCount = readStockCount(work.payload.metadata) !== null;
    if (!isCount && isOfSale(work)) return ['move the goods of sales', ...SALE_RIGHTS];
    if (isOwnVan(work)) return null;
    const isAhead = !isCount && OF_SALE.includes(String(work.payload.reference_type));
    if (isAhead && !mayDo(work, BY_HAND) && mayDo(work, ['', ...SALE_RIGHTS]))
      throw waitFor('sale_missing', 'Waiting for the sale to sync.');
    return BY_HAND;
  },

  apply(work) {
    const { cloud, actor, payload, id, entityId } = work;
    const { store } = actor;
    const returnedSaleId = firstText(asRecord(payload.metadata).originalTransactionId);
    // Movements of a sale that was called off are evened out where it was sold.
    for (const saleId of [returnedSaleId, firstText(payload.reference_id)]) ownRow(work, 'sales', saleId);
    const product_id = requireText({ product_id: entityId.split(':').at(-1), ...payload }, 'product_id');
    const product = cloud.db.get('products', product_id);
    if (product && product.merchant_id !== store.merchant_id) {
      // Its sale is kept without the product, and so has taken nothing off a shelf.
      if (OF_SALE.includes(String(payload.reference_type))) return undefined;
      throw notAllowed("move another business's goods");
    }
    const named = cloud.db.get('inventory_locations', firstText(payload.location_id));
    if (named && (named.merchant_id !== store.merchant_id || (named.store_id ?? store.id) !== store.id)) {
      throw notAllowed("move another outlet's stock");
    }
    // A van that was given up since still takes its late movements.
    const location = named ?? requireLocation(cloud, store, floorId(store.id));
    const isLegacyFloor = location.location_type === 'floor' && isLegacyOutlet(cloud, store.id);

    const count = readStockCount(payload.metadata);
    const movement = moveStock(cloud, location, {
      ...pick(payload, ['reason', 'adjusted_by', 'reference_type', 'reference_id']),
      id: firstText(payload.adjustment_id) ?? id,
      product_id,
      location_id: isLegacyFloor && !named ? null : location.id,
      quantity_change: requireNumber({ quantity_change: payload.delta, ...payload }, 'quantity_change'),
      adjustment_type: firstText(payload.adjustment_type) ?? 'manual',
      counted: count?.quantity,
      created_at: timeHere(cloud, count?.at ?? payload.timestamp, work.clockAheadMs),
    });
    evenOutChangedStock(cloud, movement.reference_id);
    evenOutCalledOffStock(cloud, returnedSaleId ?? movement.reference_id, returnedSaleId !== null);
    if (isRetired(cloud, product_id)) return undefined;

    // The device adopts the figure, so a movement that comes again is told the stock as it is now.
    const balance = balanceAt(cloud, location, product_id);
    const quantity = balance?.quantity_base ?? 0;
    const stock = { product_id, store_id: movement.store_id, updated_at: cloud.nowIso() };
    if (isLegacyFloor) {
      const version = cloud.db.find('inventory', { product_id, store_id: store.id })?.version;
      return { server_inventory: { ...stock, quantity, version } };
    }
    // The feed brings this balance as well, which the device would drop if the answer bore a later time.
    const updated_at = balance?.updated_at ?? stock.updated_at;
    const figures = { quantity_before: withoutDust(quantity - movement.quantity_change), quantity_after: quantity };
    return {
      server_location_balance: {
        ...stock,
        ...figures,
        updated_at,
        location_id: location.id,
        adjustment_id: movement.id,
      },
    };
  },
};
