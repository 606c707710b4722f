// What a fulfilment status is called, and which of the marks stands for it.

import { keyInWords } from '#lib/key-in-words.ts';
import { CALLED_OFF } from '#lib/trade/orders/called-off.ts';
import { type ListedStage, listedStage, NOT_REQUIRED } from '#lib/trade/orders/fulfillment-stage.ts';
import { statusWord } from '#lib/values.ts';

type Status = string | null | undefined;

export const FULFILLMENT_VISUALS = {
  new: { label: 'New', hint: 'Awaiting batch & assign', icon: 'flash' },
  approved: { label: 'Approved', hint: 'Batched for warehouse pick', icon: 'sync' },
  processing: { label: 'Processing', hint: 'Batched for warehouse pick', icon: 'sync' },
  packing: { label: 'Packing', hint: 'At packing station — verify items', icon: 'cube' },
  packed: { label: 'Packed', hint: 'Packed — confirm delivery date next', icon: 'archive' },
  ready_for_delivery: {
    label: 'Ready for delivery',
    hint: 'Packed and waiting for delivery schedule',
    icon: 'checkmark-done',
  },
  out_for_delivery: { label: 'Out for delivery', hint: 'Delivery date locked — out on the route', icon: 'bicycle' },
  delivered: { label: 'Delivered', hint: 'Order completed and closed', icon: 'checkmark-circle' },
  closed: { label: 'Closed', hint: 'Order completed and closed', icon: 'checkmark-circle' },
  cancelled: { label: 'Cancelled', hint: 'Order cancelled', icon: 'close-circle' },
  others: { label: 'Other', hint: 'Other status', icon: 'ellipse' },
} as const satisfies Record<ListedStage, object>;

/** No stage, and no choice of a filter: what is shown of an order in place of the last one that it had reached. */
const RETURNED = { label: 'Returned', hint: 'All of it came back', icon: 'arrow-undo' } as const;

export type FulfillmentVisualKey = ListedStage | 'returned';

export const visualOf = (key: FulfillmentVisualKey) => (key === 'returned' ? RETURNED : FULFILLMENT_VISUALS[key]);

/** Where an order stands. One that was voided, or came back whole, keeps its last stage in the database. */
export function standingOf(status: Status, paymentStatus: Status): string | null {
  if ([status, paymentStatus].some(CALLED_OFF.includes)) return 'cancelled';
  return statusWord(paymentStatus) === 'refunded' ? 'returned' : (status ?? null);
}

const wordOf = (status: Status): string => statusWord(status, 'placed').replaceAll('-', '_');

/** A report gives the key itself. */
const keyOf = (word: string): FulfillmentVisualKey | undefined =>
  word === 'returned' || Object.hasOwn(FULFILLMENT_VISUALS, word) ? (word as FulfillmentVisualKey) : listedStage(word);

export function fulfillmentStatusLabel(status: Status): string {
  const word = wordOf(status);
  const key = word === NOT_REQUIRED ? undefined : keyOf(word);
  return key ? visualOf(key).label : keyInWords(word);
}

/** Why an order can't go on here, such as one that a newer till has put on hold. */
export const laterStageMessage = (status: Status): string =>
  `This order is at "${fulfillmentStatusLabel(status)}", which this till doesn't know yet. It can go on here after the till's next update.`;

export const resolveFulfillmentVisualKey = (status: Status): FulfillmentVisualKey => keyOf(wordOf(status)) ?? 'others';
