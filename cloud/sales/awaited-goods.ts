import { MINUTE_MS, toIso } from '#lib/time.ts';
import type { Cloud } from '../core/cloud.ts';
import { save } from '../core/rows.ts';

/** Movements travel with their void, return or order or right behind it, unless the line breaks just there. */
const GOODS_COME_WITHIN_MS = 10 * MINUTE_MS;

/**
 * Call when goods have come back, or were missing: their till still has to say what has moved. `missing-goods.ts` then
 * looks at them.
 */
export function awaitGoods(cloud: Cloud, id: string, at = cloud.nowIso()): void {
  const known = cloud.db.get('awaited_goods', id);
  const due_at = toIso(cloud.now() + GOODS_COME_WITHIN_MS);
  save(cloud, 'awaited_goods', known ? { id, due_at } : { id, at, user_id: cloud.userId, due_at });
}
