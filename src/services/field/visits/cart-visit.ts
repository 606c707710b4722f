// The open visit stands in the database and in the cart. The register and the tab bar go by the cart's.
import { getRow } from '#db/rows.ts';
import { showInfo } from '#platform/alerts.ts';
import { showInfoToast } from '#platform/toast.ts';
import { getLocalAgentBagLocationId } from '#services/inventory/van-stock.ts';
import { setCheckout } from '#services/till/cart/prices.ts';
import { clearActiveVisit, clearLiveSale, startActiveVisit, useCartStore } from '#stores/cart-store.ts';
import type { CartActiveVisit } from '#stores/cart-types.ts';
import { resetStillAtStopAsk } from '../stop/still-at-stop.ts';
import { getActiveVisit } from './active-visit.ts';
import { type AgentVisit, wasEndedForRep } from './visit.ts';

export function carryVisit(visit: AgentVisit, bagLocationId: string | null, name?: string | null): void {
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
async function tellOfEnd({ visitId, customerName }: CartActiveVisit, lostCart: boolean): Promise<void> {
  const visit = await getRow('agent_visits', visitId);
  if (!visit || !wasEndedForRep(visit)) return;
  const news = `Your visit at ${customerName ?? 'the last shop'} was ended for you.`;
  if (lostCart) showInfo('Visit ended', `${news} What was in the cart has not been sold.`);
  else showInfoToast(news, { duration: 'long' });
}

/** Brings the cart in line with the rep's own open visit, and returns that. */
export async function followOpenVisit(storeId: string, userId: string, bagLocationId?: string | null) {
  const van = bagLocationId === undefined ? await getLocalAgentBagLocationId(storeId, userId) : bagLocationId;
  const visit = await getActiveVisit(storeId, userId);
  // The outlet or the person may have changed during the read.
  const cart = useCartStore.getState();
  if ((cart.storeId ?? storeId) !== storeId || (cart.userId ?? userId) !== userId) return visit;
  if (visit) carryVisit(visit, van);
  else dropVisit();
  const { activeVisit: held, items } = cart;
  if (held && held.visitId !== visit?.id)
    await tellOfEnd(held, items.length > 0 && useCartStore.getState().items.length === 0);
  return visit;
}

/** Sets the register up for a sale from the van, or for an order that is delivered later. */
export function sellAtVisit(
  visit: AgentVisit,
  bagLocationId: string | null,
  hubAction: 'van_sale' | 'take_order',
): void {
  carryVisit(visit, bagLocationId);
  useCartStore.setState(({ activeVisit }) => ({ activeVisit: activeVisit && { ...activeVisit, hubAction } }));
  setCheckout({
    customerId: visit.customer_id,
    fulfillmentMode: hubAction === 'take_order' ? 'deliver_later' : 'take_now',
  });
}
