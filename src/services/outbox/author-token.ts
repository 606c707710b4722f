// The cloud judges a change by its author's rights, also when a colleague's session sends it. This token proves the author.
import { randomHex, sha256Hex } from '#lib/ids.ts';
import { secureStorage, toStoredKey } from '#platform/secure-storage.ts';
import { keyValueStorage } from '#platform/storage.ts';

type Id = string | null | undefined;

const TOKEN = 'outbox_author_token';
/** For whoever signs in here again without a network. */
const SEALED = 'sealed_author_token';

const keyOf = (kind: string, storeId: string, userId: string) => `${kind}:${storeId}:${userId}`;

const storedKey = (kind: string) => new RegExp(`^${toStoredKey(keyOf(kind, '(.+)', '(.+)'))}$`);

const [STORED_TOKEN, STORED_SEALED] = [storedKey(TOKEN), storedKey(SEALED)];

/** Whose token lies under this name in the key-value storage, if it is one. */
export const authorOfStoredToken = (key: string): string | null => STORED_TOKEN.exec(key)?.[2] ?? null;

export const authorOfSealedToken = (key: string): string | null => STORED_SEALED.exec(key)?.[2] ?? null;

/** Of whoever has signed in last, until this page ends. */
let seal: { userId: string; salt: string; secret: string } | null = null;

const secretOf = (salt: string, passcode: string): string => sha256Hex(`author:${salt}:${passcode}`);

/** Hides the letters, or shows them again. */
function masked(letters: string, secret: string): string {
  const mask = sha256Hex(`1:${secret}`) + sha256Hex(`2:${secret}`);
  const codes = Array.from(
    letters,
    (letter, at) => letter.charCodeAt(0) ^ Number.parseInt(mask.slice(2 * at, 2 * at + 2), 16),
  );
  return String.fromCharCode(...codes);
}

/** Only its signature is a secret. */
function sealed(token: string, { salt, secret }: { salt: string; secret: string }): string {
  const end = token.lastIndexOf('.') + 1;
  return JSON.stringify([salt, token.slice(0, end), masked(token.slice(end), secret + token.slice(0, end))]);
}

function opened(text: string, passcode: string): string {
  const [salt, content, signature]: string[] = JSON.parse(text);
  return `${content}${masked(String(signature), secretOf(String(salt), passcode) + content)}`;
}

export async function saveOutboxAuthorToken(storeId: Id, userId: Id, token: Id): Promise<void> {
  if (!storeId || !userId || !token) return;
  await secureStorage.setItem(keyOf(TOKEN, storeId, userId), token);
  if (seal?.userId === userId) await secureStorage.setItem(keyOf(SEALED, storeId, userId), sealed(token, seal));
}

/** Call as somebody signs in. Without a network their tokens of the last time hold. */
export async function openAuthorTokens(userId: string, passcode: string, isOffline: boolean): Promise<void> {
  const salt = randomHex(16);
  seal = { userId, salt, secret: secretOf(salt, passcode) };
  for (const key of isOffline ? keyValueStorage.keys() : []) {
    const [, storeId = '', ownerId] = STORED_SEALED.exec(key) ?? [];
    const text = ownerId === userId && keyValueStorage.getItem(key);
    if (text) await secureStorage.setItem(keyOf(TOKEN, storeId, userId), opened(text, passcode));
  }
}

export async function getOutboxAuthorToken(storeId: Id, userId: Id): Promise<string | null> {
  return storeId && userId ? secureStorage.getItem(keyOf(TOKEN, storeId, userId)) : null;
}

/** Does not throw: a token that can't be read must not stop the change from being saved. */
export const findOutboxAuthorToken = (storeId: Id, userId: Id): Promise<string | null> =>
  getOutboxAuthorToken(storeId, userId).catch((error) => {
    console.warn('[syncService] Failed to read the outbox author token', error);
    return null;
  });
