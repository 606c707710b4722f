/*
 * Puts one duty day's forced checkout behind its questions, then reports the outcome as a toast or
 * a notice. The checkout is reached only once each question that applies has been agreed to.
 */
import { errorMessage } from '#lib/values.ts';
import { confirm, showInfo } from '#platform/alerts.ts';
import { DUTY_DAY_COPY as COPY, forceEndDayBody, forceEndDayDone } from '#services/field/duty/duty-copy.ts';
import { type AgentDutySession, forceCheckoutDutySession } from '#services/field/duty-session-service.ts';
import { followOpenVisit } from '#services/field/visits/cart-visit.ts';
import { showSuccessToast } from '#ui/index.ts';
import { agreesToLoseCart } from '../gate/agrees-to-lose-cart.ts';
import { repNameOf } from './oversight-models.ts';

/** Asks first; for one's own day also about the sale that would go with it. */
export async function forceEndDay(entry: AgentDutySession, actorUserId: string): Promise<void> {
  const [name, storeId, isOwn] = [repNameOf(entry), entry.store_id, entry.agent_user_id === actorUserId];
  const answers = { confirmText: COPY.forceEndDay, destructive: true };
  if (!(await confirm(COPY.forceEndDayQuestion, forceEndDayBody(name), answers))) return;
  // Asked second, and only for one's own day; a no returns before the checkout is called.
  if (isOwn && !(await agreesToLoseCart())) return;
  try {
    // Awaited inside the try, so a rejected checkout skips both the visit step and the success
    // toast.
    await forceCheckoutDutySession({ storeId, sessionId: entry.id, actorUserId });
    if (isOwn) await followOpenVisit(storeId, actorUserId);
    showSuccessToast(forceEndDayDone(name));
  } catch (error) {
    showInfo(COPY.forceEndDayFailed, errorMessage(error, COPY.couldNotForceEndDay));
  }
}
