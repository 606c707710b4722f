import { attempt } from '#lib/attempt.ts';
import { readActiveVisit } from '#services/customers/active-visit.ts';
import { listLocalBagStock } from '#services/inventory/van-stock.ts';
import { effectiveCartCustomerId, liveTillHasWork, replaceLiveTill, useCartStore } from '#stores/cart-store.ts';
import type { LiveSale } from '#stores/cart-types.ts';
import {
  addSession,
  clearParkedTill,
  type ParkedTillSession,
  parkedSaleOf,
  sessionsFor,
  type TillOwner,
} from '#stores/parked-till-store.ts';
import { loadCustomerBook } from '../cart/partner-sync.ts';
import { storeRepriced } from '../cart/prices.ts';
import { repriceCartItems } from '../cart/pricing.ts';
import { applyLiveStock, clampQuantitiesToStock } from '../cart/quantities.ts';
import { readRegisterProducts } from '../register/product.ts';
import { snapshotLiveTill, tillContext } from './pause.ts';

const TAG = '[TillSession]';

type ResumeResult =
  | { ok: true; session: ParkedTillSession; swapped: boolean; clampedNames: string[] }
  | { ok: false; reason: 'not_found' | 'no-context' | 'processing' };

async function withoutEndedVisit(sale: LiveSale, { storeId, userId }: TillOwner): Promise<LiveSale> {
  if (!sale.activeVisit) return sale;
  const open = await attempt(`${TAG} Visit check failed:`, () => readActiveVisit(storeId, userId));
  return open?.id === sale.activeVisit.visitId ? sale : { ...sale, activeVisit: null };
}

async function vanStockOf(productIds: string[], { storeId, userId }: TillOwner): Promise<Map<string, number>> {
  const van = await listLocalBagStock(storeId, userId);
  return new Map([
    ...productIds.map((id) => [id, 0] as const),
    ...van.map((line) => [line.product_id, line.quantity_base] as const),
  ]);
}

/** Refreshes what may have changed while the sale was parked. What can't be read keeps its parked value. */
async function readAfresh(session: ParkedTillSession) {
  const { storeId } = session;
  const sale = await withoutEndedVisit(parkedSaleOf(session), session);
  const productIds = sale.items.map((line) => line.product_id);
  const customerId = effectiveCartCustomerId(sale);
  const products = await attempt(`${TAG} Prices stay as parked:`, () => readRegisterProducts(storeId, productIds));
  const stock = sale.activeVisit
    ? await attempt(`${TAG} Stock stays as parked:`, () => vanStockOf(productIds, session))
    : new Map(products?.map((product) => [product.id, product.stock_quantity]));
  return { sale, products, stock, partnerPricing: customerId ? await loadCustomerBook(storeId, customerId) : null };
}

const findOwn = (id: string) => sessionsFor(tillContext()).find((session) => session.id === id);

/** A sale already on the till is parked in place of the resumed one, under `liveCustomerName`. */
export async function resumeParkedTill(id: string, liveCustomerName?: string | null): Promise<ResumeResult> {
  if (!tillContext()) return { ok: false, reason: 'no-context' };
  const session = findOwn(id);
  if (!session) return { ok: false, reason: 'not_found' };
  const { sale, products, stock, partnerPricing } = await readAfresh(session);

  // No await from here on: neither sale can be lost between the two stores, and a second press finds nothing.
  if (!findOwn(id)) return { ok: false, reason: 'not_found' };
  if (useCartStore.getState().paymentProcessing) return { ok: false, reason: 'processing' };
  const swapped = liveTillHasWork();
  if (swapped) addSession(snapshotLiveTill({ userId: session.userId, storeId: session.storeId }, liveCustomerName));
  replaceLiveTill(sale);
  clearParkedTill(id);

  if (products) storeRepriced(repriceCartItems(sale.items, products, partnerPricing), { partnerPricing });
  if (stock) applyLiveStock(stock);
  return { ok: true, session, swapped, clampedNames: clampQuantitiesToStock() };
}
