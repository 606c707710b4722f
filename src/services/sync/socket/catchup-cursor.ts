import { advancePullCursor, isPullRewound, readPullCursor } from '../pull/pull-cursor.ts';

// The socket and the HTTP pull share one cursor for each outlet. It is never held in memory, where it would outlive
// a change of outlet or a wiped database.

export async function persistCatchupCursor(storeId: string, cursor: string): Promise<void> {
  try {
    // Only the pull may advance a cursor that was rewound on purpose, or the socket would skip the replay.
    if (!(await isPullRewound(storeId))) await advancePullCursor(cursor, storeId);
  } catch (error) {
    console.warn('[Socket] Failed to persist sync cursor', cursor, error);
  }
}

export const readCatchupCursor = (storeId: string): Promise<string | null> =>
  readPullCursor(storeId).catch((error) => {
    console.warn('[Socket] Failed to read sync cursor', error);
    return null;
  });
