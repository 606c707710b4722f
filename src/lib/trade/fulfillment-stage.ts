import { firstText, statusWord } from '../values.ts';

/** An order only moves forward through these. */
export const STAGE_ORDER = ['placed', 'processing', 'packing', 'packed', 'shipped', 'delivered'] as const;

export type FulfillmentStage = (typeof STAGE_ORDER)[number];

type Status = string | null | undefined;

const ALIASES = new Map<string, FulfillmentStage>([
  ['assigned', 'processing'],
  ['ready', 'packed'],
  ['ready_for_delivery', 'packed'],
  ['out_for_delivery', 'shipped'],
  ['fulfilled', 'delivered'],
  ['closed', 'delivered'],
  ['completed', 'delivered'],
]);

const ORDER_STATUS = new Map([
  ['placed', 'pending'],
  ['packing', 'processing'],
  ['packed', 'processing'],
  ['delivered', 'completed'],
]);

/** Any string that is not a stage counts as "placed": test for "cancelled" and "not_required" first. */
export function parseStage(status: Status): FulfillmentStage {
  const text = statusWord(status);
  return STAGE_ORDER.find((stage) => stage === text) ?? ALIASES.get(text) ?? 'placed';
}

/** -1 for a string that is not a stage. */
export const stageRank = (stage: string): number => STAGE_ORDER.indexOf(stage as FulfillmentStage);

/** @public */
export const getFulfillmentStageRank = (status: Status): number => stageRank(parseStage(status));

export const isAtOrPast = (stage: string, mark: string): boolean => stageRank(stage) >= stageRank(mark);

export const orderStatusForStage = (stage: string): string => ORDER_STATUS.get(stage) ?? stage;

const PROGRESS = [
  ['placed', 'pending'],
  ['assigned', 'processing'],
  ['packing'],
  ['packed'],
  ['shipped', 'out_for_delivery'],
  ['delivered', 'fulfilled'],
  ['cancelled', 'canceled'],
];

const progressOf = (status: string): number => PROGRESS.findIndex((words) => words.includes(status.toLowerCase()));

/** Returns the later of two stages. A cancellation always wins; a tie goes to the first. */
export function laterFulfillmentStatus(first: Status, second: Status): string | null {
  const [a, b] = [firstText(first), firstText(second)];
  if (!a || !b) return a ?? b;
  return progressOf(b) > progressOf(a) ? b : a;
}
