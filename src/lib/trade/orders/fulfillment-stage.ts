// An order's stages, and every word that tills, the cloud and marketplaces have for one. A new stage is a row here, at its
// place in the line, and what the compiler then asks for.
import { firstText, statusWord } from '../../values.ts';
import { wordGroup } from '../word-group.ts';

interface StageFacts {
  /** What lists and filters call it. */
  listed: string;
  /** The `status` of the order meanwhile. */
  order: string;
  /** Only some orders are sent here, so it is never the next step by itself, and no other order shows it on its way. */
  isAside: boolean;
  /** Once its delivery date is confirmed, an order leaves from here by itself. */
  leavesOnDate: boolean;
}

// biome-ignore format: one row for each stage
const STAGES = {
  placed:     { listed: 'new',              order: 'pending',    isAside: false, leavesOnDate: false },
  processing: { listed: 'processing',       order: 'processing', isAside: false, leavesOnDate: false },
  packing:    { listed: 'packing',          order: 'processing', isAside: false, leavesOnDate: false },
  packed:     { listed: 'packed',           order: 'processing', isAside: false, leavesOnDate: true },
  shipped:    { listed: 'out_for_delivery', order: 'shipped',    isAside: false, leavesOnDate: false },
  delivered:  { listed: 'delivered',        order: 'completed',  isAside: false, leavesOnDate: false },
} as const satisfies Record<string, StageFacts>;

export type FulfillmentStage = keyof typeof STAGES;

/** An order only moves forward through these. */
export const STAGE_ORDER = Object.keys(STAGES) as FulfillmentStage[];

type Status = string | null | undefined;

type Reading<Listed = string> = readonly [
  stage: FulfillmentStage | null,
  moves: FulfillmentStage | 'cancelled' | null,
  stored: string,
  listed: Listed,
];

/**
 * - `stage`: how far the goods have come, which decides the next step.
 * - `moves`: how far the word moves an order whose other row says something else. No till writes "ready", "completed" or
 *   "closed". A marketplace may say them of goods that nobody has packed here, so they overrule no stage of a till.
 * - `stored`: what a `sales` row gets that is made from a transaction or an order.
 * - `listed`: lists tell an order that only waits for its day ("ready") from one that still needs a date ("packed").
 */
// biome-ignore format: one row for each word
const OTHER_WORDS = {
  // word               stage         moves         stored          listed
  pending:            ['placed',     'placed',     'pending',      'new'],
  assigned:           ['processing', 'processing', 'assigned',     'processing'],
  ready:              ['packed',     null,         'packed',       'ready_for_delivery'],
  ready_for_delivery: ['packed',     null,         'packed',       'ready_for_delivery'],
  out_for_delivery:   ['shipped',    'shipped',    'shipped',      'out_for_delivery'],
  fulfilled:          ['delivered',  'delivered',  'delivered',    'delivered'],
  completed:          ['delivered',  null,         'delivered',    'delivered'],
  closed:             ['delivered',  null,         'delivered',    'closed'],
  cancelled:          [null,         'cancelled',  'cancelled',    'cancelled'],
  canceled:           [null,         'cancelled',  'cancelled',    'cancelled'],
  not_required:       [null,         null,         'not_required', 'delivered'],
  other:              [null,         null,         'pending',      'others'],
} as const satisfies Record<string, Reading>;

/** The stages as lists and filters tell them apart. */
export type ListedStage =
  (typeof STAGES)[FulfillmentStage]['listed'] | (typeof OTHER_WORDS)[keyof typeof OTHER_WORDS][3] | 'approved';

const READINGS = new Map<string, Reading<ListedStage>>([
  ...STAGE_ORDER.map((stage) => [stage, [stage, stage, stage, STAGES[stage].listed]] as const),
  ...Object.entries(OTHER_WORDS),
]);

function readingOf(status: Status) {
  const reading = READINGS.get(statusWord(status).replaceAll('-', '_'));
  if (!reading) return undefined;
  const [stage, moves, stored, listed] = reading;
  return { stage, moves, stored, listed };
}

/** Of a sale whose goods were handed over with it. */
export const NOT_REQUIRED = 'not_required';

/** Null for a word that is no stage, such as "cancelled" and "not_required". */
export const knownStage = (status: Status): FulfillmentStage | null => readingOf(status)?.stage ?? null;

/** Any string that is not a stage counts as "placed": test for "cancelled" and "not_required" first. */
export const parseStage = (status: Status): FulfillmentStage => knownStage(status) ?? 'placed';

/**
 * As `parseStage`, but null for a word that stands in no table: a later version has written it, and nobody here can tell
 * what may be done there.
 */
export const familiarStage = (status: Status): FulfillmentStage | null =>
  readingOf(status) || !statusWord(status) ? parseStage(status) : null;

export const storedStage = (status: Status): string => readingOf(status)?.stored ?? statusWord(status, 'pending');

export const listedStage = (status: Status): ListedStage | undefined => readingOf(status)?.listed;

/** Every word for these stages. */
export const stageWords = (...stages: FulfillmentStage[]) =>
  wordGroup(...stages.flatMap((stage) => [...READINGS.keys()].filter((word) => knownStage(word) === stage)));

/** Those from one on, until the other is reached. */
export const stagesBetween = (from: FulfillmentStage, until: FulfillmentStage): FulfillmentStage[] =>
  STAGE_ORDER.slice(STAGE_ORDER.indexOf(from), STAGE_ORDER.indexOf(until));

/** Those that an order goes through before it gets there. */
export const stagesBefore = (mark: FulfillmentStage): FulfillmentStage[] => stagesBetween('placed', mark);

export const stagesAfter = (mark: FulfillmentStage): FulfillmentStage[] =>
  STAGE_ORDER.slice(STAGE_ORDER.indexOf(mark) + 1);

/** As lists and filters call them. */
export const listedAs = (stages: readonly FulfillmentStage[]): ListedStage[] =>
  stages.map((stage) => STAGES[stage].listed);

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

export const orderStatusForStage = (stage: string): string =>
  stageRank(stage) < 0 ? stage : STAGES[stage as FulfillmentStage].order;

export const isAsideStage = (stage: string): boolean =>
  stageRank(stage) >= 0 && STAGES[stage as FulfillmentStage].isAside;

/**
 * The stages to show of an order that is at this one: as many for each order, as one to which only some are sent takes the
 * place of the one before it.
 */
export function wayOf(stage: FulfillmentStage): FulfillmentStage[] {
  const replaced = isAsideStage(stage) && stagesBefore(stage).findLast((other) => !isAsideStage(other));
  return STAGE_ORDER.filter((other) => other === stage || !(isAsideStage(other) || other === replaced));
}

export const leavesOnDate = (stage: FulfillmentStage): boolean => STAGES[stage].leavesOnDate;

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

/**
 * Of a sale's own status and the copies in its other rows, of which some may be older. What only a later version knows can't
 * be compared with them, and stands.
 */
export const latestStatus = (own: Status, ...copies: Status[]): string | null =>
  familiarStage(own) ? copies.reduce<string | null>(laterFulfillmentStatus, firstText(own)) : firstText(own);
