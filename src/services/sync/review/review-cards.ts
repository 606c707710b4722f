import type { LocalDb } from '#db/types.ts';
// Review as a person goes through it: one card for each change, a sale with its goods and its debt being one.
import { type Decider, groupByChange, isPartOfSale } from '#services/outbox/whole-changes.ts';
import { inDeviceWords } from '../health/device-words.ts';
import { sendReviewedAgain } from './decisions.ts';
import { explainSyncReviewItem, SYNC_REVIEW_INTRO, type SyncReviewExplanation, WHO_CAN_SEND } from './explain.ts';
import { listNeedsReview, type NeedsReviewItem } from './review-list.ts';

export interface ReviewCard {
  item: NeedsReviewItem;
  /** What else waits of the same sale. */
  others: NeedsReviewItem[];
  explanation: SyncReviewExplanation;
}

const NOT_SENT_INTRO = 'These did not go online. They are safe on this device.';
const CAN_BE_SENT_INTRO = 'These did not go online. They are safe on this device, and can be sent again.';

/** As many as the list of uploads holds: a choice that is left out here would pass for an upload that merely waits. */
const SHOWN_ROWS = 100;

/** Merely refused: where another version is saved online, a person has to choose. */
const canBeSentAgain = (item: NeedsReviewItem, { choices }: SyncReviewExplanation): boolean =>
  !item.orphanPayment && choices.some(({ id }) => id === 'send_again');

function toCard([item, ...others]: NeedsReviewItem[]): ReviewCard[] {
  if (!item) return [];
  const explanation = explainSyncReviewItem(item);
  const details = new Set([item, ...others].flatMap((row) => explainSyncReviewItem(row).details?.split('\n') ?? []));
  // After all that is missing, also of the other parts.
  if (details.delete(WHO_CAN_SEND)) details.add(WHO_CAN_SEND);
  return [{ item, others, explanation: { ...explanation, details: [...details].join('\n') || null } }];
}

export const listReviewCards = async (decider?: Decider, db?: LocalDb): Promise<ReviewCard[]> =>
  groupByChange(await listNeedsReview(SHOWN_ROWS, decider, db)).flatMap(toCard);

export const countSendable = (cards: ReviewCard[]): number =>
  cards.filter(({ item, explanation }) => canBeSentAgain(item, explanation)).length;

/** Two phones are only to blame where there are two versions. */
export function reviewIntro(cards: ReviewCard[]): string {
  const hasTwoVersions = cards.some(
    ({ item, explanation }) => item.orphanPayment || explanation.choices.some(({ id }) => id === 'keep_server'),
  );
  if (hasTwoVersions) return inDeviceWords(SYNC_REVIEW_INTRO);
  return countSendable(cards) === cards.length ? CAN_BE_SENT_INTRO : NOT_SENT_INTRO;
}

export async function sendAllAgain(decider?: Decider): Promise<void> {
  const waiting = await listNeedsReview(-1, decider);
  const refused = waiting.filter((item) => canBeSentAgain(item, explainSyncReviewItem(item)));
  await sendReviewedAgain(refused.map(({ id }) => id));
}

/** Splits what else waits of the sale: its goods and its debt go up whichever version of the sale stays. */
export const splitOthers = ({ others }: ReviewCard) => ({
  parts: others.filter(({ entityType, saleId }) => isPartOfSale(entityType, saleId)),
  versions: others.filter(({ entityType, saleId }) => !isPartOfSale(entityType, saleId)),
});
