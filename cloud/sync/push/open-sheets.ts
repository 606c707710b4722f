// Whoever leaves a line of a count at the record has compared the shelf with what their till had heard by then.

import { parseTimeMs, toIso } from '#lib/time.ts';
import { readOpenMs } from '#lib/trade/goods/stock-count.ts';
import { timeHere } from '../../core/device-clock.ts';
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
 * Call with a line that was left at the record, once it has moved. Anybody could have asked for news in the name of its till, so that the
 * sheet seemed to know more than it did, and whoever sends the line could say anything of that. So what came back is looked for by both.
 * True if that has to be done anew.
 */
export function noteSaidSheet(authored: AuthoredOperation, movement_id: string | null): boolean {
  const { cloud, payload, madeAfter, clockAheadMs } = authored;
  const left = cloud.db.get('untyped_counts', movement_id);
  const heardMs = parseTimeMs(madeAfter);
  if (!left || heardMs === null) return false;
  const postedMs = Date.parse(timeHere(cloud, payload.timestamp, clockAheadMs));
  const said_since = toIso(Math.max(0, Math.min(postedMs - readOpenMs(payload.metadata), heardMs)));
  if ([left.since, left.said_since].includes(said_since)) return false;
  save(cloud, 'untyped_counts', { movement_id: left.movement_id, said_since });
  return true;
}

/** Call with a line that comes again, after somebody else had sent it. */
export function lookBehindSheet(authored: AuthoredOperation, movement_id: string | null): void {
  const row = authored.cloud.db.get('inventory_adjustments', movement_id);
  if (row && noteSaidSheet(authored, row.id)) notePutBackMeanwhile(authored.cloud, [{ row }]);
}
