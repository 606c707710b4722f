// Whoever leaves a line of a count at the record has compared the shelf with what their till had heard by then.

import { parseTimeMs, toIso } from '#lib/time.ts';
import { readOpenMs } from '#lib/trade/goods/stock-count.ts';
import { save } from '../../core/rows.ts';
import { heardUntilMs } from '../../devices/syncs.ts';
import { notePutBackMeanwhile } from '../../sales/found-losses.ts';
import { heardAtFirstMs } from './made-at.ts';
import type { AuthoredOperation } from './operation.ts';

/** Nobody sees more on a sheet than their till had heard of. Whoever sends a colleague's row could say anything of that. */
export function openMsOf(authored: AuthoredOperation, postedAt: string): number {
  const { cloud, actor, worker, payload, madeAfter } = authored;
  const postedMs = Date.parse(postedAt);
  const firstMs = heardAtFirstMs(cloud, authored) ?? Infinity;
  const knownMs = firstMs <= postedMs ? firstMs : heardUntilMs(cloud, actor.store.id, postedMs);
  const heardMs = (cloud.sentBy === worker.userId ? undefined : knownMs) ?? parseTimeMs(madeAfter) ?? Infinity;
  return Math.max(readOpenMs(payload.metadata), postedMs - heardMs);
}

/**
 * Call with a line that comes again from its author, after a colleague had sent it. Anybody could have asked for news in the name of
 * that till, so that its sheet seemed to know more than it did.
 */
export function noteOlderSheet(authored: AuthoredOperation, movement_id: string | null): void {
  const { db } = authored.cloud;
  const [row, left] = [db.get('inventory_adjustments', movement_id), db.get('untyped_counts', movement_id)];
  if (!row || !left) return;
  const since = toIso(Date.parse(row.created_at) - openMsOf(authored, row.created_at));
  if (since >= left.since) return;
  save(authored.cloud, 'untyped_counts', { movement_id: left.movement_id, since });
  notePutBackMeanwhile(authored.cloud, [{ row }]);
}
