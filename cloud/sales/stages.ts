import { laterFulfillmentStatus, NOT_REQUIRED, progressOf } from '#lib/trade/orders/fulfillment-stage.ts';

/** A word that is no stage changes nothing. */
export const laterStage = (current: string | null | undefined, sent: string | null): string =>
  (progressOf(sent) < 0 ? current : laterFulfillmentStatus(current, sent)) ?? NOT_REQUIRED;

export const STAGE_KEYS = ['fulfillmentStatus', 'fulfillment_status'];

/** Clients read the stage under both names. */
export const stageMetadata = (stage: string | null) => ({ fulfillmentStatus: stage, fulfillment_status: stage });
