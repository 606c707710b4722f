/*
 * Asks a rep whether to leave the open visit and, if no work is known there, why. A visit with
 * work needs a plain yes, one begun here offers the mistake first, and one begun on another phone
 * offers work done there first.
 */
import { choose } from '#platform/alerts.ts';
import { visitHasWork, wasBegunHere } from '#services/field/agent-visit-service.ts';
import {
  UNPRODUCTIVE_REASON_LABELS,
  UNPRODUCTIVE_REASONS,
  type UnproductiveReason,
} from '#services/field/visits/productivity.ts';
import { agreesToLoseCart } from './agrees-to-lose-cart.ts';

/**
 * Wrapped so that two kinds of null stay apart: null alone means stay, { reason: null } means
 * leave without a reason.
 */
type Leaving = { reason: UnproductiveReason | null };

const MISTAKE = { text: 'Begun by mistake: discard that visit', answer: { reason: null } };

const ELSEWHERE = { text: 'I worked there on my other phone', answer: { reason: 'other' } } as const;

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
  async function ask(): Promise<Leaving | null> {
    if (await visitHasWork(visitId)) return choose(title, message, [{ text: confirmText, answer: { reason: null } }]);
    if (await wasBegunHere(visitId))
      return choose<Leaving>(title, `${message} Nothing was done at the open visit. Why?`, [MISTAKE, ...REASONS]);
    const unknown = 'The open visit was begun on another phone, and this one knows of no work there. Why?';
    return choose<Leaving>(title, `${message} ${unknown}`, [ELSEWHERE, ...REASONS, MISTAKE]);
  }
  const leaving = await ask();
  // The cart is asked about last, and only of a rep who has agreed to leave; a no there also means
  // staying.
  return leaving && (await agreesToLoseCart()) ? leaving : null;
}
