// Two people may pack one order, neither knowing of the other. Who says nothing of its lines has found what their till took
// off the shelf. Only the first of their movements counts, as both have the same id.

import { planShortSupply } from '#lib/trade/orders/short-supply.ts';
import { asRecord, sumBy } from '#lib/values.ts';
import type { Cloud } from '../core/cloud.ts';
import { save } from '../core/rows.ts';
import { baseOf, orderedLinesOf, TOLERANCE } from './lines.ts';
import type { Sale } from './sale-state.ts';
import { batchGiverId } from './taken-for-orders.ts';

const packerId = (cloud: Cloud, sale: Sale): string => `${sale.id}:${cloud.deviceKey}`;

/** Call when a till decides how much of each line there is. */
export function noteFound(cloud: Cloud, sale: Sale, lines: unknown): void {
  const found_all = planShortSupply(sale, orderedLinesOf(cloud, sale.id), lines).isShort ? 0 : 1;
  save(cloud, 'order_packers', { id: packerId(cloud, sale), sale_id: sale.id, found_all });
}

/** Whether this till has said that goods were missing, also where a colleague had packed all of them before. */
export const hasMissedGoods = (cloud: Cloud, sale: Sale): boolean =>
  cloud.db.get('order_packers', packerId(cloud, sale))?.found_all === 0;

/** Call when nobody has looked for the goods before. What somebody has taken since tells more than such a word. */
export function forgetFound(cloud: Cloud, sale_id: string): void {
  for (const { id } of cloud.db.where('order_packers', { sale_id, found_all: 1 }))
    save(cloud, 'order_packers', { id, found_all: null });
}

/** Call when a till pays missing goods back. What it has found may still be on its way. */
export function noteMissed(cloud: Cloud, saleId: string | null): void {
  const sale = cloud.db.get('sales', saleId);
  if (!sale) return;
  const id = packerId(cloud, sale);
  const found_all = cloud.db.get('order_packers', id)?.found_all ?? 0;
  save(cloud, 'order_packers', { id, sale_id: sale.id, found_all });
}

/** Call when a till takes goods for an order, also where another one has taken them. */
export function noteTakenByTill(cloud: Cloud, sale: Sale, movementId: string, quantity: number): void {
  const id = packerId(cloud, sale);
  const taken = { ...asRecord(cloud.db.get('order_packers', id)?.taken), [movementId]: quantity };
  save(cloud, 'order_packers', { id, sale_id: sale.id, user_id: cloud.workerId, taken });
}

/** By product, what tills have ever taken for it. What came back since may have been somewhere else meanwhile. */
export function everTaken(cloud: Cloud, sale: Sale): Map<string, number> {
  const most = new Map<string, number>();
  for (const { taken } of cloud.db.where('order_packers', { sale_id: sale.id }))
    for (const [id, quantity] of Object.entries(asRecord(taken)))
      most.set(id, Math.max(most.get(id) ?? 0, Number(quantity)));
  const byProduct = new Map<string, number>();
  for (const [id, quantity] of most) {
    const product = cloud.db.get('inventory_adjustments', id)?.product_id;
    if (product) byProduct.set(product, (byProduct.get(product) ?? 0) + quantity);
  }
  return byProduct;
}

/** What this person took beyond what counts: of two who packed one order, that is what the first one took. */
export const takenBesides = (cloud: Cloud, sale: Sale, user_id: string) =>
  cloud.db.where('order_packers', { sale_id: sale.id, user_id }).flatMap(({ taken }) =>
    Object.entries(asRecord(taken)).flatMap(([movementId, quantity]) => {
      const counted = cloud.db.get('inventory_adjustments', movementId);
      const name = cloud.db.get('products', counted?.product_id)?.name;
      if (!counted || !name) return [];
      return { product_id: counted.product_id, name, quantity: Number(quantity) + counted.quantity_change };
    }),
  );

/** Who has packed all that was ordered: nobody has by a word alone, without any goods that their till took. */
export function wholePackerId(cloud: Cloud, sale: Sale): string | null {
  const ordered = sumBy(orderedLinesOf(cloud, sale.id), (line) => (line.product_id ? baseOf(line) : 0));
  const giverId = batchGiverId(cloud, sale);
  const packer = cloud.db.where('order_packers', { sale_id: sale.id }).find(({ user_id, found_all, taken }) => {
    const tookCount = sumBy(Object.values(asRecord(taken)), Number);
    if (found_all !== null) return found_all === 1 && tookCount > 0;
    return user_id !== giverId && tookCount > ordered - TOLERANCE;
  });
  return packer?.user_id ?? null;
}
