// Whoever can read an author's token here can act in their name. So it stays while they are signed in, or something of
// theirs waits.
import { secureStorage } from '#platform/secure-storage.ts';
import { keyValueStorage } from '#platform/storage.ts';
import { authorOfStoredToken } from './author-token.ts';
import { updateOutboxWhere } from './marks.ts';
import { SQL_DONE_WITH } from './overtaking.ts';
import { countOutboxRows } from './queries.ts';
import { SQL_OPEN } from './rules.ts';

export const hasWork = async (userId: string): Promise<boolean> =>
  (await countOutboxRows(`created_by_user_id = ? AND ${SQL_OPEN}`, [userId])) > 0;

export async function forgetNeedlessAuthorTokens(): Promise<void> {
  // The first sync of a sign-in runs before the auth store names anybody.
  const signedInId = await secureStorage.getUserId();
  for (const key of keyValueStorage.keys()) {
    const userId = authorOfStoredToken(key);
    if (userId && userId !== signedInId && !(await hasWork(userId))) keyValueStorage.removeItem(key);
  }
  const isLeftOver = `outbox_author_token IS NOT NULL AND created_by_user_id IS NOT ? AND ${SQL_DONE_WITH}`;
  await updateOutboxWhere('outbox_author_token = NULL', isLeftOver, [signedInId]);
}
