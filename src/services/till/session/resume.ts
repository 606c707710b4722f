import { attempt } from '#lib/attempt.ts';
import { readActiveVisit } from '#services/customers/active-visit.ts';
import { listLocalBagStock } from '#services/inventory/van-stock.ts';
import { effectiveCartCustomerId, liveTillHasSale, replaceLiveTill, useCartStore } from '#state/cart-store.ts';
import type { CartActiveVisit, LiveSale } from '#state/cart-types.ts';
import {
  addSession,
  clearParkedTill,
  type ParkedTillSession,
  parkedSaleOf,
  sessionsFor,
  type TillOwner,
} from '#state/parked-till-store.ts';
import { loadCustomerBook } from '../cart/partner-sync.ts';
import { storeRepriced } from '../cart/prices.ts';
import { dropAgreedPrice, repriceCartItems } from '../cart/pricing.ts';
import { applyLiveStock, clampQuantitiesToStock } from '../cart/quantities.ts';
import { chargeOfCart } from '../cart/standing.ts';
import { readRegisterProducts } from '../register/product.ts';
import { snapshotLiveTill, tillContext } from './pause.ts';

const TAG = '[TillSession]';

type ResumeResult =
  | { ok: true; session: ParkedTillSession; swapped: boolean; clampedNames: string[] }
  | { ok: false; reason: 'not_found' | 'no-context' | 'processing' | 'other-customer' };

type MaySellTo = (visit: CartActiveVisit) => Promise<boolean>;

/** The visit that the rep is at now, which need not be the one where the sale was paused. */
async function openVisitFor(sale: LiveSale, { storeId, userId }: TillOwner): Promise<CartActiveVisit | null> {
  const known = [useCartStore.getState().activeVisit, sale.activeVisit].filter((visit) => visit !== null);
  if (known.length === 0) return null;
  const open = await attempt(`${TAG} Visit check failed:`, () => readActiveVisit(storeId, userId));
  const visit = known.find(({ visitId }) => visitId === open?.id);
  return visit ? { ...visit, hubAction: sale.activeVisit?.hubAction } : null;
}

/** Null: it was rung up for another customer than the one visited, and stays theirs. */
async function saleAtOpenVisit(session: ParkedTillSession, maySellTo: MaySellTo): Promise<LiveSale | null> {
  const sale = parkedSaleOf(session);
  const activeVisit = await openVisitFor(sale, session);
  if (!activeVisit || activeVisit.visitId === sale.activeVisit?.visitId) return { ...sale, activeVisit };
  const { customerId } = activeVisit;
  const isForThem = (effectiveCartCustomerId(sale) ?? customerId) === customerId;
  if (!isForThem && !(await maySellTo(activeVisit))) return null;
  const items = isForThem ? sale.items : sale.items.map(dropAgreedPrice);
  return { ...sale, items, activeVisit, checkout: { ...sale.checkout, customerId } };
}

async function vanStockOf(productIds: string[], { storeId, userId }: TillOwner): Promise<Map<string, number>> {
  const van = await listLocalBagStock(storeId, userId);
  return new Map([
    ...productIds.map((id) => [id, 0] as const),
    ...van.map((line) => [line.product_id, line.quantity_base] as const),
  ]);
}

/** Refreshes what may have changed while the sale was parked. What can't be read keeps its parked value. */
async function readAfresh(session: ParkedTillSession, sale: LiveSale) {
  const { storeId } = session;
  const productIds = sale.items.map((line) => line.product_id);
  const customerId = effectiveCartCustomerId(sale);
  const products = await attempt(`${TAG} Prices stay as parked:`, () => readRegisterProducts(storeId, productIds));
  const stock = sale.activeVisit
    ? await attempt(`${TAG} Stock stays as parked:`, () => vanStockOf(productIds, session))
    : new Map(products?.map((product) => [product.id, product.stock_quantity]));
  return { products, stock, partnerPricing: customerId ? await loadCustomerBook(storeId, customerId) : null };
}

const findOwn = (id: string) => sessionsFor(tillContext()).find((session) => session.id === id);

/**
 * A sale already on the till is parked in place of the resumed one, under `liveCustomerName`. `maySellTo` is asked
 * where the rep is by now at another customer than the sale's.
 */
export async function resumeParkedTill(
  id: string,
  liveCustomerName?: string | null,
  maySellTo: MaySellTo = async () => false,
): Promise<ResumeResult> {
  if (!tillContext()) return { ok: false, reason: 'no-context' };
  const session = findOwn(id);
  if (!session) return { ok: false, reason: 'not_found' };
  const sale = await saleAtOpenVisit(session, maySellTo);
  if (!sale) return { ok: false, reason: 'other-customer' };
  const { products, stock, partnerPricing } = await readAfresh(session, sale);

  // No await from here on: neither sale can be lost between the two stores, and a second press finds nothing.
  if (!findOwn(id)) return { ok: false, reason: 'not_found' };
  if (useCartStore.getState().paymentProcessing) return { ok: false, reason: 'processing' };
  const swapped = liveTillHasSale();
  if (swapped) addSession(snapshotLiveTill({ userId: session.userId, storeId: session.storeId }, liveCustomerName));
  replaceLiveTill(sale);
  clearParkedTill(id);

  // Its customer was asked for these goods at these prices, and the cloud may have taken the stock for this very sale.
  if (chargeOfCart()) return { ok: true, session, swapped, clampedNames: [] };
  if (products) storeRepriced(repriceCartItems(sale.items, products, partnerPricing), { partnerPricing });
  if (stock) applyLiveStock(stock);
  return { ok: true, session, swapped, clampedNames: clampQuantitiesToStock() };
}
