// What can be done to several ticked orders at once.
import {
  type FulfillmentStage,
  isBetween,
  parseStage,
  stagesBefore,
  stageWords,
} from '#lib/trade/orders/fulfillment-stage.ts';
import type { FulfilmentMode } from '#state/fulfillment-mode-store.ts';
import type { SalesRecord } from '../../records/types.ts';
import { showsAssignmentActions } from '../delivery/mode.ts';

type Order = Pick<SalesRecord, 'fulfillmentStatus' | 'fulfillmentBatchId'>;

/**
 * The keys also define `BulkActionId`, so a new action starts with an entry here.
 */
const ICONS = {
  batch_assign: 'people-outline',
  mark_picked: 'cube-outline',
  pack: 'checkbox-outline',
  lock_delivery: 'calendar-outline',
  mark_delivered: 'checkmark-done-outline',
  reassign: 'swap-horizontal-outline',
  export: 'download-outline',
} as const;

export type BulkActionId = keyof typeof ICONS;

export interface BulkAction {
  id: BulkActionId;
  label: string;
  kind: 'primary' | 'secondary';
  icon: (typeof ICONS)[BulkActionId];
}

const action = (id: BulkActionId, label: string, kind: BulkAction['kind'] = 'primary') => ({
  id,
  label,
  kind,
  icon: ICONS[id],
});

export const normalizeFulfillmentStatus = parseStage;

/**
 * Worked out once from the stages ahead of 'packing', as the words an order's status may hold, so
 * the check below can compare the raw status without parsing it.
 */
const TO_PICK = stageWords(...stagesBefore('packing'));

export const isBatchableRecord = (order: Order): boolean =>
  !order.fulfillmentBatchId && TO_PICK.includes(order.fulfillmentStatus);

/**
 * An order without a batch adds nothing, and repeats collapse: A, none, A, B gives A and B.
 */
export const uniqueBatchIds = (orders: readonly Order[]): string[] => [
  ...new Set(orders.flatMap((order) => order.fulfillmentBatchId || [])),
];

/**
 * Offers an action only if every ticked order qualifies for it. `every` is true for an empty list,
 * so the caller has to rule that out first, as `deriveBulkActions` does.
 */
function assignmentActions(orders: readonly Order[]): BulkAction[] {
  const allBetween = (from: FulfillmentStage, until: FulfillmentStage) =>
    orders.every((order) => isBetween(normalizeFulfillmentStatus(order.fulfillmentStatus), from, until));
  const allBatched = orders.every((order) => order.fulfillmentBatchId);
  // Counts batches and not orders: three orders from two batches read "Mark picked (2 batches)".
  const batches = uniqueBatchIds(orders).length;
  // The order matters, because `getPrimaryBulkAction` takes the first primary entry. Conditions
  // that fail leave `false` behind, which the filter removes. Reassigning needs exactly one batch,
  // as `reassignBatch` works on a single id.
  return [
    orders.every(isBatchableRecord) && action('batch_assign', `Batch & assign (${orders.length})`),
    allBatched &&
      allBetween('processing', 'packing') &&
      action('mark_picked', batches > 1 ? `Mark picked (${batches} batches)` : 'Mark picked'),
    allBetween('packing', 'packed') && action('pack', 'Pack'),
    allBetween('packed', 'shipped') && action('lock_delivery', 'Lock delivery'),
    allBetween('shipped', 'delivered') && action('mark_delivered', 'Mark delivered'),
    allBatched && batches === 1 && allBetween('processing', 'shipped') && action('reassign', 'Reassign', 'secondary'),
  ].filter((each) => each !== false);
}

/**
 * Null if there are only secondary actions, which is what brings up the hint.
 */
export const getPrimaryBulkAction = (actions: readonly BulkAction[]): BulkAction | null =>
  actions.find(({ kind }) => kind === 'primary') ?? null;

export const getSecondaryBulkActions = (actions: readonly BulkAction[]): BulkAction[] =>
  actions.filter(({ kind }) => kind === 'secondary');

export function deriveBulkActions(
  orders: readonly Order[],
  { canFulfill, fulfilmentMode = 'assignment' }: { canFulfill: boolean; fulfilmentMode?: FulfilmentMode },
): { actions: BulkAction[]; hint: string | null } {
  if (orders.length === 0) return { actions: [], hint: null };
  const isTeam = showsAssignmentActions(fulfilmentMode);
  // Export is there for any selection, whatever the mode or the permission. Being secondary, it
  // doesn't suppress the hint.
  const actions = [...(isTeam && canFulfill ? assignmentActions(orders) : []), action('export', 'Export', 'secondary')];
  const hint = isTeam ? 'Select orders in the same stage for more actions.' : 'Open a row with Ticket to fulfil it.';
  return { actions, hint: getPrimaryBulkAction(actions) ? null : hint };
}
