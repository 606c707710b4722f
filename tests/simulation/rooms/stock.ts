// Stock that moves without a sale: at a till, and in the cloud.
import { moveDemoStock } from '../../../cloud/demo/seed-stock.ts';
import { floorId } from '../../../cloud/stock/locations.ts';
import { newId, PRODUCTS, short } from '../picks.ts';
import type { Plan, Room } from '../room.ts';

const moveStock: Plan = async ({ page, storeId }, dice) => {
  const [productId, delta, reason] = [dice.pick(PRODUCTS), dice.pick([24, 6, -1]), newId(dice)];
  const adjustmentType = delta > 0 ? 'restock' : 'damage';
  return {
    told: `moves ${delta} × ${short(productId)}`,
    act: () => page.recordInventoryAdjustment({ storeId, productId, delta, adjustmentType, reason }),
    proof: ['SELECT 1 FROM inventory_adjustments WHERE reason = ?', reason],
    book: (books) => books.moveStock(storeId, productId, delta),
  };
};

export const stock: Room = {
  deeds: { stock: moveStock },
  happenings: {
    'delivery booked in the cloud'({ time, books, cloud: { cloud } }, { storeId }, dice) {
      const product_id = dice.pick(PRODUCTS);
      time.note('cloud', `receives 12 × ${product_id.slice(-4)}`);
      const delivery = { product_id, quantity_change: 12, adjustment_type: 'received' };
      cloud.write(() => moveDemoStock(cloud, floorId(storeId), delivery));
      books.moveStock(storeId, product_id, 12);
    },
  },
  views: {
    stock: `SELECT product_id AS key, quantity FROM inventory WHERE store_id = ?1`,
    floor: `SELECT product_id AS key, quantity_base AS quantity FROM inventory_balances b
    JOIN inventory_locations l ON l.id = b.location_id AND l.code = 'floor' AND l.store_id = ?1
    JOIN store_settings ss ON ss.store_id = ?1 AND ss.stock_authority = 'balances_v1'`,
    movement: `SELECT id AS key, product_id, quantity_change FROM inventory_adjustments WHERE store_id = ?1`,
  },
  audit({ storeId, books, opening, closing, compare }) {
    for (const [id, { quantity }] of opening('stock')) {
      compare(
        `stock of ${id} at`,
        closing('stock').get(id)?.quantity,
        Number(quantity) + books.stockChange(storeId, id),
      );
    }
  },
};
