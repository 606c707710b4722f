// An outlet's position in the cloud's change feed: digits, of any length.
import { deleteAppState, getAppState, setAppState } from '#db/app-state.ts';
import type { LocalDb } from '#db/types.ts';

export const OPLOG_CURSOR_KEY_PREFIX = 'sync:oplog_cursor:';

type StoreId = string | null | undefined;

/**
 * One value for the whole module, not for each outlet, and false until the setter is called.
 */
let isFeedOffered = false;

/** The handshake says whether the cloud offers the feed. */
export function setOplogChangefeedCapability(offered: unknown): void {
  isFeedOffered = Boolean(offered);
}

export const isOplogChangefeedCapable = (): boolean => isFeedOffered;

export const oplogCursorKeyForStore = (storeId: string): string => OPLOG_CURSOR_KEY_PREFIX + storeId;

export const isOplogCursorString = (value: unknown): value is string =>
  typeof value === 'string' && /^\d+$/.test(value);

/**
 * Null, undefined and '' give the fallback. Anything else must be digits once trimmed: ' 42 '
 * gives '42', while '-1' and '4a' throw.
 */
export function coerceOplogCursor(value: unknown, fallback = '0'): string {
  if (value == null || value === '') return fallback;
  const cursor = String(value).trim();
  if (!isOplogCursorString(cursor)) throw new Error(`Invalid oplog cursor: ${cursor}`);
  return cursor;
}

/**
 * BigInt keeps long cursors exact, and numeric order differs from text order: '9' against '10'
 * gives -1. A missing side counts as '0'.
 */
export const compareOplogCursors = (a: unknown, b: unknown): number =>
  Math.sign(Number(BigInt(coerceOplogCursor(a)) - BigInt(coerceOplogCursor(b))));

/** "0", the start of the feed, when none is stored. */
export async function getOplogCursor(storeId: StoreId, db?: LocalDb): Promise<string> {
  // Without an outlet, or with stored text that isn't all digits, this also reads as '0' instead
  // of throwing.
  const stored = storeId && (await getAppState(oplogCursorKeyForStore(storeId), db));
  return isOplogCursorString(stored) ? stored : '0';
}

export async function setOplogCursor(cursor: string, storeId: StoreId, db?: LocalDb): Promise<void> {
  // The check comes before the outlet is looked at, so a malformed cursor throws even when there
  // is nowhere to store it.
  if (!isOplogCursorString(cursor)) throw new Error(`Invalid oplog cursor: ${cursor}`);
  if (storeId) await setAppState(oplogCursorKeyForStore(storeId), cursor, db);
}

export async function clearOplogCursor(storeId: StoreId, db?: LocalDb): Promise<void> {
  if (storeId) await deleteAppState(oplogCursorKeyForStore(storeId), db);
}
