// A manager's correction of one product's floor stock. It works offline.
import { withDbTransaction } from '#db/transaction.ts';
import type { LocalDb } from '#db/types.ts';
import { newSyncUuid } from '#lib/ids.ts';
import { roundQuantity } from '#lib/quantity.ts';
import { countMetadata } from '#lib/trade/goods/stock-count.ts';
import { type AdjustMode, stockReason } from '#lib/trade/goods/stock-reasons.ts';
import { UserError } from '#lib/user-error.ts';
import { isOnline } from '#platform/network.ts';
import { secureStorage } from '#platform/secure-storage.ts';
import { getStoreId } from '#services/auth/store-context.ts';
import { type Moment, momentNow, timeOf } from '#services/cloud/clock.ts';
import { getIsolationLocationId } from '#services/inventory/locations.ts';
import { recordInventoryAdjustment } from '#services/inventory/movements.ts';
import type { PackagingUnit } from '#services/inventory/packaging.ts';
import { floorPlace, readChangeSince, readCountsTypedAnew } from '#services/inventory/since-count.ts';
import { requireChange, requireStock, StockRefusal } from '#services/inventory/stock-entry.ts';
import { getInventoryProductById, type InventoryProduct } from './inventory-list.ts';

export interface FloorAdjustment {
  product: Pick<InventoryProduct, 'id' | 'stock_quantity' | 'base_uom_id'>;
  units: readonly PackagingUnit[];
  intent: 'opening' | 'adjust';
  mode: AdjustMode;
  /** In base units; null while nothing is typed. */
  total: number | null;
  /** When the total was typed. */
  typedAt?: Moment | null;
  reason: string | null;
  notes: string;
}

export const movesToIsolation = ({ mode, reason }: Pick<FloorAdjustment, 'mode' | 'reason'>): boolean =>
  mode === 'remove' && stockReason(reason)?.isolates === true;

export const stockChangeOf = (mode: AdjustMode, total: number, current: number): number =>
  roundQuantity({ add: total, remove: -total, set: total - current }[mode]);

function checkedChange({ product, units, mode, total, reason }: FloorAdjustment, current: number): number {
  // An empty count is no count of 0: one stray press would empty the shelf.
  if (total === null || !(mode === 'set' ? total >= 0 : total > 0)) {
    const wanted = mode === 'set' ? 'count of 0 or more' : 'quantity greater than 0';
    throw new StockRefusal('Invalid Quantity', `Please enter a valid ${wanted}`);
  }
  if (mode === 'remove') requireStock(total, current, units, product.base_uom_id);
  if (!reason) throw new StockRefusal('Reason Required', 'Please select a reason for this adjustment');
  const change = stockChangeOf(mode, total, current);
  if (mode !== 'set') requireChange(change);
  return change;
}

const kindOf = (delta: number, reason: string | null) =>
  delta > 0 ? 'received' : (stockReason(reason)?.kind ?? 'correction');

/**
 * A count names itself, unless it puts right what the same person has counted just before. Goods that were damaged or
 * stolen since are a change of their own.
 */
async function nameCount({ product, reason }: FloorAdjustment, storeId: string, db: LocalDb) {
  const adjustmentId = newSyncUuid();
  const typedAnew =
    reason === 'recount'
      ? await readCountsTypedAnew(storeId, await floorPlace(storeId, db), [product.id], db)
      : undefined;
  return { adjustmentId, referenceType: 'count', referenceId: typedAnew?.get(product.id) ?? adjustmentId };
}

/** One transaction: no sale slips in between the reading and a count, and what leaves the floor reaches the depot. */
export async function saveFloorAdjustment(entry: FloorAdjustment): Promise<void> {
  const { product, reason } = entry;
  if (entry.intent === 'opening' && !(await isOnline())) {
    throw new StockRefusal('Offline', 'Connect to record opening stock.');
  }
  const [storeId, adjustedBy] = await Promise.all([getStoreId(), secureStorage.getUserId()]);
  if (!storeId) throw new UserError('Store ID not found');
  const notes = entry.notes.trim() && `: ${entry.notes.trim()}`;
  const at = timeOf(entry.typedAt ?? momentNow());
  // Whoever counts between the typing and the saving has seen the change already.
  const timestamp = entry.mode === 'set' ? undefined : at;
  const common = { storeId, productId: product.id, adjustedBy, timestamp };

  const change = await withDbTransaction(async (db) => {
    const current = ((await getInventoryProductById(storeId, product.id, db)) ?? product).stock_quantity;
    // What has moved since somebody counted is not in the count.
    const place = { storeId, productId: product.id };
    const moved = entry.mode === 'set' ? (await readChangeSince(place, at, db)).change : 0;
    const delta = checkedChange(entry, current - moved);
    if (!movesToIsolation(entry)) {
      const counted = entry.mode === 'set' && entry.total !== null ? { quantity: entry.total, at } : null;
      const isOpening = entry.intent === 'opening';
      const movement = {
        delta,
        adjustmentType: kindOf(delta, reason),
        reason: `${reason}${notes}`,
        metadata: counted && countMetadata(counted),
        ...(counted && !isOpening
          ? await nameCount(entry, storeId, db)
          : { referenceType: isOpening ? 'opening' : null }),
      } as const;
      await recordInventoryAdjustment({ ...common, ...movement }, { db });
      return delta;
    }
    const locationId = await getIsolationLocationId(storeId, db);
    if (!locationId) throw new UserError('Isolation depot location not found locally. Please connect and sync first.');
    const why = `(${reason})${notes}`;
    await recordInventoryAdjustment(
      { ...common, delta, adjustmentType: 'damage', reason: `Floor removal ${why}` },
      { db },
    );
    await recordInventoryAdjustment(
      {
        ...common,
        delta: -delta,
        adjustmentType: 'received',
        locationId,
        skipFloorInventory: true,
        reason: `Isolated from floor ${why}`,
      },
      { db },
    );
    return delta;
  });
  requireChange(change);
}
