export const STAGES = ['placed', 'processing', 'packing', 'packed', 'shipped', 'delivered'];

const OTHER_NAMES: Record<string, string> = { pending: 'placed', assigned: 'processing', fulfilled: 'delivered' };

/** -1 for a sale that needs no delivery. Nothing follows a cancellation. */
export function stageRank(stage: string | null | undefined): number {
  if (stage === 'cancelled') return STAGES.length;
  return STAGES.indexOf(OTHER_NAMES[stage ?? ''] ?? stage ?? '');
}

export const isOpenStage = (stage: string | null): boolean =>
  stageRank(stage) >= 0 && stageRank(stage) < stageRank('delivered');

export const laterStage = (current: string | null | undefined, sent: string | null): string =>
  (stageRank(sent) > stageRank(current) ? sent : current) ?? 'not_required';

/** Clients read the stage under both names. */
export const stageMetadata = (stage: string | null) => ({ fulfillmentStatus: stage, fulfillment_status: stage });
