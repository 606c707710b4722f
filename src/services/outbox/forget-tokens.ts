// Whoever can read an author's token here can act in their name. So it stays only while they are signed in.
import { sha256Hex } from '#lib/ids.ts';
import { narrowed, queuedWords } from '#lib/trade/people/queued-proof.ts';
import { secureStorage } from '#platform/secure-storage.ts';
import { keyValueStorage } from '#platform/storage.ts';
import { authorOfSealedToken, authorOfStoredToken } from './author-token.ts';
import { updateOutboxWhere, withOutboxWrite } from './marks.ts';
import { SQL_DONE_WITH } from './overtaking.ts';
import { countOutboxRows, selectOutboxRows } from './queries.ts';
import { queuedChange } from './queued-change.ts';
import { SQL_OPEN } from './rules.ts';

export { openAuthorTokens } from './author-token.ts';

export const hasWork = async (userId: string): Promise<boolean> =>
  (await countOutboxRows(`created_by_user_id = ? AND ${SQL_OPEN}`, [userId])) > 0;

/** A narrowed token has a longer last part. It has been one since its author signed out. */
const SQL_LEFT_WHOLE = `substr(outbox_author_token, -65, 1) <> '.' AND created_by_user_id IS NOT ? AND ${SQL_OPEN}`;

/** What others have left here is proven to be theirs, row by row. */
async function narrowProofs(signedInId: string | null): Promise<void> {
  if ((await countOutboxRows(SQL_LEFT_WHOLE, [signedInId])) === 0) return;
  await withOutboxWrite(async (db) => {
    const left = await selectOutboxRows(SQL_LEFT_WHOLE, [signedInId], db);
    const proofs = left.map((row) => {
      const words = queuedWords(queuedChange(row));
      return { id: row.id, proof: narrowed(row.outbox_author_token ?? '', words, sha256Hex) };
    });
    const sql = `UPDATE sync_queue SET outbox_author_token = left.value ->> 'proof'
      FROM json_each(?) AS left WHERE sync_queue.id = left.value ->> 'id'`;
    await db.run(sql, [JSON.stringify(proofs)]);
  });
}

/** Call as somebody signs out, and after a sync: a page may have died before it could. */
export async function forgetAuthorTokens(isOnline: boolean): Promise<void> {
  // The first sync of a sign-in runs before the auth store names anybody.
  const signedInId = await secureStorage.getUserId();
  await narrowProofs(signedInId);
  for (const key of keyValueStorage.keys()) {
    const userId = authorOfStoredToken(key);
    if (userId && userId !== signedInId) keyValueStorage.removeItem(key);
    const sealedFor = authorOfSealedToken(key);
    // Without a network they may sign in again here before anybody can send what they did.
    const isNeeded = !isOnline || sealedFor === signedInId || (sealedFor && (await hasWork(sealedFor)));
    if (sealedFor && !isNeeded) keyValueStorage.removeItem(key);
  }
  const isLeftOver = `outbox_author_token IS NOT NULL AND created_by_user_id IS NOT ? AND ${SQL_DONE_WITH}`;
  await updateOutboxWhere('outbox_author_token = NULL', isLeftOver, [signedInId]);
}
