// The open visit stands in the database and in the cart. The register and the tab bar go by the cart's.
import { withLocalDb } from '#db/connection.ts';
import { getRow } from '#db/rows.ts';
import type { LocalDb } from '#db/types.ts';
import { showInfo } from '#platform/alerts.ts';
import { showInfoToast } from '#platform/toast.ts';
import { getCustomerById } from '#services/customers/customer-list.ts';
import { getLocalAgentBagLocationId } from '#services/inventory/van-stock.ts';
import { setCheckout } from '#services/till/cart/prices.ts';
import { snapshotLiveTill, tillContext } from '#services/till/session/pause.ts';
import {
  clearActiveVisit,
  clearCart,
  clearLiveSale,
  effectiveCartCustomerId,
  startActiveVisit,
  useCartStore,
} from '#state/cart-store.ts';
import type { CartActiveVisit } from '#state/cart-types.ts';
import { addSession } from '#state/parked-till-store.ts';
import { resetStillAtStopAsk, visitOfLastSale } from '../stop/still-at-stop.ts';
import { getActiveVisit } from './active-visit.ts';
import { requireVisit } from './end-visit.ts';
import { type AgentVisit, wasEndedForRep } from './visit.ts';

/** What was rung up for another customer waits among the paused sales. A payment under way goes on. */
async function setAsideSaleOfOthers(customerId: string, db?: LocalDb): Promise<void> {
  const customerOfOthers = () => {
    const cart = useCartStore.getState();
    const owner = effectiveCartCustomerId(cart);
    return cart.items.length > 0 && !cart.paymentProcessing && owner !== customerId ? { id: owner } : null;
  };
  const other = customerOfOthers();
  if (!other) return;
  const customer = other.id ? await getCustomerById(other.id, db) : null;
  const till = tillContext();
  if (!till || customerOfOthers()?.id !== other.id) return;
  addSession(snapshotLiveTill(till, customer?.name ?? 'Walk-in'));
  clearCart();
  showInfoToast('The sale that was open is now paused.');
}

/** The outlet or the person may change during a read. */
function isTillOf(storeId: string, userId: string): boolean {
  const cart = useCartStore.getState();
  return (cart.storeId ?? storeId) === storeId && (cart.userId ?? userId) === userId;
}

export async function carryVisit(
  visit: AgentVisit,
  bagLocationId: string | null,
  name?: string | null,
  db?: LocalDb,
): Promise<void> {
  if (!useCartStore.getState().activeVisit) await setAsideSaleOfOthers(visit.customer_id, db);
  if (!isTillOf(visit.store_id, visit.agent_user_id)) return;
  const { activeVisit: held } = useCartStore.getState();
  const isHeld = held?.visitId === visit.id;
  if (held && !isHeld) dropVisit();
  startActiveVisit({
    visitId: visit.id,
    customerId: visit.customer_id,
    customerName: visit.customer_name ?? name ?? undefined,
    startedAt: visit.started_at,
    bagLocationId,
    hubAction: isHeld ? held.hubAction : undefined,
  });
  if (!isHeld) setCheckout({ customerId: visit.customer_id });
}

/** What was rung up for that shop goes too, or the next one would be charged for it. A payment under way stays. */
export function dropVisit(): void {
  resetStillAtStopAsk();
  const { activeVisit, paymentProcessing } = useCartStore.getState();
  if (activeVisit) (paymentProcessing ? clearActiveVisit : clearLiveSale)();
}

/** The rep did not end it, so they must hear of it, and of the cart that went with it. */
async function tellOfEnd({ visitId, customerName }: CartActiveVisit, lostCart: boolean, db?: LocalDb): Promise<void> {
  const visit = await getRow('agent_visits', visitId, db);
  if (!visit || !wasEndedForRep(visit)) return;
  const news = `Your visit at ${customerName ?? 'the last shop'} was ended for you.`;
  if (lostCart) showInfo('Visit ended', `${news} What was in the cart has not been sold.`);
  else showInfoToast(news, { duration: 'long' });
}

/** Brings the cart in line with the rep's own open visit, and returns that. */
export async function followOpenVisit(storeId: string, userId: string, bagLocationId?: string | null, db?: LocalDb) {
  const van = bagLocationId === undefined ? await getLocalAgentBagLocationId(storeId, userId, db) : bagLocationId;
  const visit = await getActiveVisit(storeId, userId, undefined, db);
  if (!isTillOf(storeId, userId)) return visit;
  const { activeVisit, items } = useCartStore.getState();
  const held = activeVisit ?? visitOfLastSale();
  if (visit) await carryVisit(visit, van, undefined, db);
  else dropVisit();
  if (held && held.visitId !== visit?.id)
    await tellOfEnd(held, items.length > 0 && useCartStore.getState().items.length === 0, db);
  return visit;
}

/** The open visit, or the one `writingAt` which somebody else ended meanwhile. */
export async function visitOrUnfinished(storeId: string, userId: string, writingAt: string | null, db?: LocalDb) {
  const open = await followOpenVisit(storeId, userId, undefined, db);
  const left = !open && writingAt && (await getRow('agent_visits', writingAt, db));
  return left && wasEndedForRep(left) ? withLocalDb((db) => requireVisit(storeId, left.id, db), db) : open;
}

/** Sets the register up for a sale from the van, or for an order that is delivered later. */
export async function sellAtVisit(
  visit: AgentVisit,
  bagLocationId: string | null,
  hubAction: 'van_sale' | 'take_order',
): Promise<void> {
  await carryVisit(visit, bagLocationId);
  await setAsideSaleOfOthers(visit.customer_id);
  useCartStore.setState(({ activeVisit }) => ({ activeVisit: activeVisit && { ...activeVisit, hubAction } }));
  setCheckout({
    customerId: visit.customer_id,
    fulfillmentMode: hubAction === 'take_order' ? 'deliver_later' : 'take_now',
  });
}
