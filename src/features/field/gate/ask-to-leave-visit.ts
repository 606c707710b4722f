import { choose } from '#platform/alerts.ts';
import { visitHasWork } from '#services/field/agent-visit-service.ts';
import {
  UNPRODUCTIVE_REASON_LABELS,
  UNPRODUCTIVE_REASONS,
  type UnproductiveReason,
} from '#services/field/visits/productivity.ts';
import { agreesToLoseCart } from './agrees-to-lose-cart.ts';

type Leaving = { reason: UnproductiveReason | null };

const MISTAKE = { text: 'Begun by mistake: discard that visit', answer: { reason: null } };

const REASONS = UNPRODUCTIVE_REASONS.map((reason) => ({
  text: UNPRODUCTIVE_REASON_LABELS[reason],
  answer: { reason },
}));

interface Question {
  title: string;
  message: string;
  confirmText: string;
}

/**
 * Null when the rep stays. Where nothing was done, the answers are why: a visit that was begun by mistake must not count
 * as one without a sale.
 */
export async function askToLeaveVisit(visitId: string, { title, message, confirmText }: Question) {
  const leaving = (await visitHasWork(visitId))
    ? await choose<Leaving>(title, message, [{ text: confirmText, answer: { reason: null } }])
    : await choose<Leaving>(title, `${message} Nothing was done at the open visit. Why?`, [MISTAKE, ...REASONS]);
  return leaving && (await agreesToLoseCart()) ? leaving : null;
}
