import { familiarStage, OPEN_STAGES } from './fulfillment-stage.ts';

interface Standing {
  /** All of its goods have come back. */
  isReturned: boolean;
  /** Goods that came back unpaid are owed by nobody. */
  isOwed: boolean;
  stage: string | null;
}

/** The `lifecycle_status` of a sale that nobody has called off. */
export function lifecycleOf({ isReturned, isOwed, stage }: Standing): 'returned' | 'open' | 'completed' {
  if (isReturned) return 'returned';
  // What a later version has done with it can't be known here, so it stays to be done.
  const isUnderWay = OPEN_STAGES.includes(stage) || familiarStage(stage) === null;
  return isOwed || isUnderWay ? 'open' : 'completed';
}
