// An order's stage, and every word that tills, the cloud and marketplaces have for one.
import { firstText, statusWord } from '../../values.ts';
import { wordGroup } from '../word-group.ts';

/** An order only moves forward through these. */
export const STAGE_ORDER = ['placed', 'processing', 'packing', 'packed', 'shipped', 'delivered'] as const;

export type FulfillmentStage = (typeof STAGE_ORDER)[number];

/** The stages as lists and filters tell them apart. */
export type ListedStage =
  | 'new'
  | 'approved'
  | 'processing'
  | 'packing'
  | 'packed'
  | 'ready_for_delivery'
  | 'out_for_delivery'
  | 'delivered'
  | 'closed'
  | 'cancelled'
  | 'others';

type Status = string | null | undefined;

type Reading = [
  word: string,
  stage: FulfillmentStage | null,
  moves: FulfillmentStage | 'cancelled' | null,
  stored: string,
  listed: ListedStage,
];

/**
 * - `stage`: how far the goods have come, which decides the next step.
 * - `moves`: how far the word moves an order whose other row says something else. No till writes "ready", "completed" or
 *   "closed". A marketplace may say them of goods that nobody has packed here, so they overrule no stage of a till.
 * - `stored`: what a `sales` row gets that is made from a transaction or an order.
 * - `listed`: lists tell an order that only waits for its day ("ready") from one that still needs a date ("packed").
 */
// biome-ignore format: one row for each word
const TABLE: Reading[] = [
  // word                 stage         moves         stored          listed
  ['placed',             'placed',     'placed',     'placed',       'new'],
  ['pending',            'placed',     'placed',     'pending',      'new'],
  ['processing',         'processing', 'processing', 'processing',   'processing'],
  ['assigned',           'processing', 'processing', 'assigned',     'processing'],
  ['packing',            'packing',    'packing',    'packing',      'packing'],
  ['packed',             'packed',     'packed',     'packed',       'packed'],
  ['ready',              'packed',     null,         'packed',       'ready_for_delivery'],
  ['ready_for_delivery', 'packed',     null,         'packed',       'ready_for_delivery'],
  ['shipped',            'shipped',    'shipped',    'shipped',      'out_for_delivery'],
  ['out_for_delivery',   'shipped',    'shipped',    'shipped',      'out_for_delivery'],
  ['delivered',          'delivered',  'delivered',  'delivered',    'delivered'],
  ['fulfilled',          'delivered',  'delivered',  'delivered',    'delivered'],
  ['completed',          'delivered',  null,         'delivered',    'delivered'],
  ['closed',             'delivered',  null,         'delivered',    'closed'],
  ['cancelled',          null,         'cancelled',  'cancelled',    'cancelled'],
  ['canceled',           null,         'cancelled',  'cancelled',    'cancelled'],
  ['not_required',       null,         null,         'not_required', 'delivered'],
  ['other',              null,         null,         'pending',      'others'],
];

const READINGS = new Map(TABLE.map(([word, stage, moves, stored, listed]) => [word, { stage, moves, stored, listed }]));

const readingOf = (status: Status) => READINGS.get(statusWord(status).replaceAll('-', '_'));

/** Of a sale whose goods were handed over with it. */
export const NOT_REQUIRED = 'not_required';

/** Null for a word that is no stage, such as "cancelled" and "not_required". */
export const knownStage = (status: Status): FulfillmentStage | null => readingOf(status)?.stage ?? null;

/** Any string that is not a stage counts as "placed": test for "cancelled" and "not_required" first. */
export const parseStage = (status: Status): FulfillmentStage => knownStage(status) ?? 'placed';

export const storedStage = (status: Status): string => readingOf(status)?.stored ?? 'pending';

export const listedStage = (status: Status): ListedStage | undefined => readingOf(status)?.listed;

/** Every word for these stages. */
export const stageWords = (...stages: FulfillmentStage[]) =>
  wordGroup(...TABLE.flatMap(([word, stage]) => (stage && stages.includes(stage) ? word : [])));

export const DELIVERED = stageWords('delivered');

/** Nothing is left to be done for these. */
export const HANDED_OVER = wordGroup(NOT_REQUIRED, ...DELIVERED.words);

export const OPEN_STAGES = stageWords('placed', 'processing', 'packing', 'packed', 'shipped');

/** -1 for a string that is not a stage. */
export const stageRank = (stage: string): number => STAGE_ORDER.indexOf(stage as FulfillmentStage);

export const isAtOrPast = (stage: string, mark: string): boolean => stageRank(stage) >= stageRank(mark);

const ORDER_STATUS = new Map([
  ['placed', 'pending'],
  ['packing', 'processing'],
  ['packed', 'processing'],
  ['delivered', 'completed'],
]);

export const orderStatusForStage = (stage: string): string => ORDER_STATUS.get(stage) ?? stage;

/** How far a word moves an order: -1 for not at all. Nothing follows a cancellation. */
export function progressOf(status: Status): number {
  const moves = readingOf(status)?.moves;
  return moves === 'cancelled' ? STAGE_ORDER.length : stageRank(moves ?? '');
}

/** Returns the later of two stages. A cancellation always wins; a tie goes to the first. */
export function laterFulfillmentStatus(first: Status, second: Status): string | null {
  const [a, b] = [firstText(first), firstText(second)];
  if (!a || !b) return a ?? b;
  return progressOf(b) > progressOf(a) ? b : a;
}
