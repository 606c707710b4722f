// What whoever is signed in can't send. Who left it when they lost their access can't either, but the next to sign in can.
// What only its author may do waits for them, if nothing proves that it is theirs.
import type { LocalDb } from '#db/types.ts';
import { useAuthStore } from '#state/auth-store.ts';
import { FRESH_START, markFailed, patchOutboxRows, withOutboxWrite } from './marks.ts';
import { requeueWhatOvertook } from './overtaking.ts';
import { selectOutboxRows } from './queries.ts';
import type { OutboxRow } from './types.ts';

const ACCESS_ENDED = 'Access ended — could not sync this change';

export const freezeRows = (ids: readonly string[]): Promise<void> =>
  markFailed(ids, ACCESS_ENDED, { retryPolicyReason: 'non_retriable' });

/** Colleagues are told of it under Review. It goes up once somebody signs in who works there. */
export const STORE_SESSION_MISMATCH_PARK_MESSAGE =
  'This change belongs to another store. Sign in to that store to send it.';

export const NEEDS_ITS_AUTHOR = 'Waits until whoever made this change signs in here with a network.';

type Authored = Pick<OutboxRow, 'created_by_user_id' | 'outbox_author_token'>;

/** Somebody who signed in without a network, after a sign-out with one, has no token here. */
export const lacksItsAuthor = ({ created_by_user_id, outbox_author_token }: Authored): boolean =>
  !outbox_author_token && created_by_user_id !== null && created_by_user_id !== useAuthStore.getState().user?.id;

export const keepForAuthor = (id: string, db: LocalDb): Promise<void> =>
  markFailed(id, NEEDS_ITS_AUTHOR, { retryPolicyReason: 'non_retriable' }, db);

/** The cloud judges each row by what its author was allowed at the time. */
export function thawFrozenRows(): Promise<void> {
  const userId = useAuthStore.getState().user?.id ?? null;
  return withOutboxWrite(async (db) => {
    const rows = await selectOutboxRows(
      `sync_status = 'failed' AND (last_error IN (?, ?) OR (last_error = ? AND created_by_user_id = ?))`,
      [ACCESS_ENDED, STORE_SESSION_MISMATCH_PARK_MESSAGE, NEEDS_ITS_AUTHOR, userId],
      db,
    );
    const ids = rows.map(({ id }) => id);
    await patchOutboxRows(ids, { ...FRESH_START, retry_count: 0 }, db);
    for (const id of ids) await requeueWhatOvertook(id, db);
  });
}
