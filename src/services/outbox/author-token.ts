// The cloud judges a change by its author's rights, also when a colleague's session sends it. This token proves the author.
import { secureStorage, toStoredKey } from '#platform/secure-storage.ts';

type Id = string | null | undefined;

const keyOf = (storeId: string, userId: string) => `outbox_author_token:${storeId}:${userId}`;

const STORED_KEY = new RegExp(`^${toStoredKey(keyOf('.+', '(.+)'))}$`);

/** Whose token lies under this name in the key-value storage, if it is one. */
export const authorOfStoredToken = (key: string): string | null => STORED_KEY.exec(key)?.[1] ?? null;

export async function saveOutboxAuthorToken(storeId: Id, userId: Id, token: Id): Promise<void> {
  if (storeId && userId && token) await secureStorage.setItem(keyOf(storeId, userId), token);
}

export async function getOutboxAuthorToken(storeId: Id, userId: Id): Promise<string | null> {
  return storeId && userId ? secureStorage.getItem(keyOf(storeId, userId)) : null;
}

/** Does not throw: a token that can't be read must not stop the change from being saved. */
export const findOutboxAuthorToken = (storeId: Id, userId: Id): Promise<string | null> =>
  getOutboxAuthorToken(storeId, userId).catch((error) => {
    console.warn('[syncService] Failed to read the outbox author token', error);
    return null;
  });
