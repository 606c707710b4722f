// Whoever can read an author's token here can act in their name. So it stays while they are signed in, or something of
// theirs waits.
import { keyValueStorage } from '#platform/storage.ts';
import { useAuthStore } from '#stores/auth-store.ts';
import { authorOfStoredToken } from './author-token.ts';
import { updateOutboxWhere } from './marks.ts';
import { SQL_DONE_WITH } from './overtaking.ts';
import { countOutboxRows } from './queries.ts';
import { SQL_OPEN } from './rules.ts';

const isNeeded = async (userId: string): Promise<boolean> =>
  userId === useAuthStore.getState().user?.id ||
  (await countOutboxRows(`created_by_user_id = ? AND ${SQL_OPEN}`, [userId])) > 0;

export async function forgetNeedlessAuthorTokens(): Promise<void> {
  for (const key of keyValueStorage.keys()) {
    const userId = authorOfStoredToken(key);
    if (userId && !(await isNeeded(userId))) keyValueStorage.removeItem(key);
  }
  const isLeftOver = `outbox_author_token IS NOT NULL AND created_by_user_id IS NOT ? AND ${SQL_DONE_WITH}`;
  await updateOutboxWhere('outbox_author_token = NULL', isLeftOver, [useAuthStore.getState().user?.id ?? null]);
}
