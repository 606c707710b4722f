// An order's stage, and every word that tills, the cloud and marketplaces have for one. A new stage is a word here, at
// its place in the line, and what the compiler then asks for.
import { firstText, statusWord } from '../../values.ts';
import { wordGroup } from '../word-group.ts';

/** An order only moves forward through these. */
export const STAGE_ORDER = ['placed', 'processing', 'packing', 'packed', 'shipped', 'delivered'] as const;

export type FulfillmentStage = (typeof STAGE_ORDER)[number];

type Status = string | null | undefined;

type Reading = readonly [
  stage: FulfillmentStage | null,
  moves: FulfillmentStage | 'cancelled' | null,
  stored: string,
  listed: string,
];

/** Each stage is a word for itself. */
type Readings = Record<string, Reading> & { [Stage in FulfillmentStage]: readonly [Stage, Stage, Stage, string] };

/**
 * - `stage`: how far the goods have come, which decides the next step.
 * - `moves`: how far the word moves an order whose other row says something else. No till writes "ready", "completed" or
 *   "closed". A marketplace may say them of goods that nobody has packed here, so they overrule no stage of a till.
 * - `stored`: what a `sales` row gets that is made from a transaction or an order.
 * - `listed`: lists tell an order that only waits for its day ("ready") from one that still needs a date ("packed").
 */
// biome-ignore format: one row for each word
const READINGS = {
  // word               stage         moves         stored          listed
  placed:             ['placed',     'placed',     'placed',       'new'],
  pending:            ['placed',     'placed',     'pending',      'new'],
  processing:         ['processing', 'processing', 'processing',   'processing'],
  assigned:           ['processing', 'processing', 'assigned',     'processing'],
  packing:            ['packing',    'packing',    'packing',      'packing'],
  packed:             ['packed',     'packed',     'packed',       'packed'],
  ready:              ['packed',     null,         'packed',       'ready_for_delivery'],
  ready_for_delivery: ['packed',     null,         'packed',       'ready_for_delivery'],
  shipped:            ['shipped',    'shipped',    'shipped',      'out_for_delivery'],
  out_for_delivery:   ['shipped',    'shipped',    'shipped',      'out_for_delivery'],
  delivered:          ['delivered',  'delivered',  'delivered',    'delivered'],
  fulfilled:          ['delivered',  'delivered',  'delivered',    'delivered'],
  completed:          ['delivered',  null,         'delivered',    'delivered'],
  closed:             ['delivered',  null,         'delivered',    'closed'],
  cancelled:          [null,         'cancelled',  'cancelled',    'cancelled'],
  canceled:           [null,         'cancelled',  'cancelled',    'cancelled'],
  not_required:       [null,         null,         'not_required', 'delivered'],
  other:              [null,         null,         'pending',      'others'],
} as const satisfies Readings;

/** The stages as lists and filters tell them apart. */
export type ListedStage = (typeof READINGS)[keyof typeof READINGS][3] | 'approved';

function readingOf(status: Status) {
  const word = statusWord(status).replaceAll('-', '_');
  if (!Object.hasOwn(READINGS, word)) return undefined;
  const [stage, moves, stored, listed] = READINGS[word as keyof typeof READINGS];
  return { stage, moves, stored, listed };
}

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
  wordGroup(...Object.entries(READINGS).flatMap(([word, [stage]]) => (stage && stages.includes(stage) ? word : [])));

/** Those from one on, until the other is reached. */
export const stagesBetween = (from: FulfillmentStage, until: FulfillmentStage): FulfillmentStage[] =>
  STAGE_ORDER.slice(STAGE_ORDER.indexOf(from), STAGE_ORDER.indexOf(until));

/** Those that an order goes through before it gets there. */
export const stagesBefore = (mark: FulfillmentStage): FulfillmentStage[] => stagesBetween('placed', mark);

export const stagesAfter = (mark: FulfillmentStage): FulfillmentStage[] =>
  STAGE_ORDER.slice(STAGE_ORDER.indexOf(mark) + 1);

/** As lists and filters call them. */
export const listedAs = (stages: readonly FulfillmentStage[]): ListedStage[] =>
  stages.map((stage) => READINGS[stage][3]);

export const DELIVERED = stageWords('delivered');

/** Nothing is left to be done for these. */
export const HANDED_OVER = wordGroup(NOT_REQUIRED, ...DELIVERED.words);

export const OPEN_STAGES = stageWords(...stagesBefore('delivered'));

/** -1 for a string that is not a stage. */
export const stageRank = (stage: string): number => STAGE_ORDER.indexOf(stage as FulfillmentStage);

export const isAtOrPast = (stage: string, mark: string): boolean => stageRank(stage) >= stageRank(mark);

/**
 * Whether the order has come to the one stage, and not yet to the other. So a stage that is put between them later can do all
 * that could be done there.
 */
export const isBetween = (stage: string, from: FulfillmentStage, until: FulfillmentStage): boolean =>
  isAtOrPast(stage, from) && !isAtOrPast(stage, until);

const ORDER_STATUS: Record<FulfillmentStage, string> = {
  placed: 'pending',
  processing: 'processing',
  packing: 'processing',
  packed: 'processing',
  shipped: 'shipped',
  delivered: 'completed',
};

export const orderStatusForStage = (stage: string): string =>
  stageRank(stage) < 0 ? stage : ORDER_STATUS[stage as FulfillmentStage];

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
