import {
  DELIVERED,
  laterFulfillmentStatus,
  NOT_REQUIRED,
  progressOf,
  storedStage,
} from '#lib/trade/orders/fulfillment-stage.ts';
import { asRecord, firstText, type JsonRecord } from '#lib/values.ts';
import type { Cloud } from '../core/cloud.ts';

/** A word that is no stage changes nothing, and of several words for one stage the same is kept. */
export const laterStage = (current: string | null | undefined, sent: string | null): string =>
  (progressOf(sent) < 0 ? current : laterFulfillmentStatus(current, storedStage(sent))) ?? NOT_REQUIRED;

export const STAGE_KEYS = ['fulfillmentStatus', 'fulfillment_status'];

/** Clients read the stage under both names. */
export const stageMetadata = (stage: string | null) => ({ fulfillmentStatus: stage, fulfillment_status: stage });

const deliveredAtOf = (details: unknown): string | null => {
  const { deliveredAt, delivered_at } = asRecord(details);
  return firstText(deliveredAt, delivered_at);
};

interface Delivery {
  before: string | null | undefined;
  stage: string | null;
  known: unknown[];
  /** What names its time. */
  sent: unknown[];
  /** When it was delivered, if nothing says so. */
  at: string;
  placedAt: string | null | undefined;
}

/**
 * The first time that the cloud hears of stays: its rep is paid for the goods on that day, whatever another till says
 * later, and no order is delivered before it was placed. One that was delivered before such times were kept has none.
 */
export function deliveryTimes(cloud: Cloud, { before, stage, known, sent, at, placedAt }: Delivery): JsonRecord {
  if (!DELIVERED.includes(stage)) return {};
  const isFirst = !DELIVERED.includes(before);
  // Whoever delivers it says when, and nobody before or after that: what was handed over as it was sold has no such time.
  const said = (isFirst ? sent : known).map(deliveredAtOf).find((time) => time !== null && time <= cloud.nowIso());
  const time = said && placedAt && said < placedAt ? placedAt : (said ?? (isFirst ? at : null));
  // Without a time, what a later row says of it goes.
  return { deliveredAt: time ?? undefined, delivered_at: time ?? undefined };
}
