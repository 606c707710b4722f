// What a till has yet to say of a sale, a void or a return, by rows of their own.
import { MINUTE_MS, toIso } from '#lib/time.ts';
import type { Cloud } from '../core/cloud.ts';
import { save } from '../core/rows.ts';

/** They travel with what they belong to or right behind it, unless the line breaks just there. */
export const ROWS_COME_WITHIN_MS = 10 * MINUTE_MS;

export const rowsComeBy = (cloud: Cloud): string => toIso(cloud.now() + ROWS_COME_WITHIN_MS);

/**
 * Call when goods have come back, or were missing: their till still has to say what has moved. `missing-goods.ts` then
 * looks at them.
 */
export function awaitGoods(cloud: Cloud, id: string, at = cloud.nowIso()): void {
  const due_at = rowsComeBy(cloud);
  const known = cloud.db.get('awaited_goods', id);
  const { workerId: user_id, senderId: sent_by } = cloud;
  save(cloud, 'awaited_goods', known ? { id, due_at } : { id, at, user_id, sent_by, due_at });
}
