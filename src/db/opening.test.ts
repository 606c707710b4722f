/*
 * Tests the life of the page's connection through the calls that callers use: opening, the check
 * of the file's age, recovery, closing and the wipe. Most tests write a value under 'data' or
 * 'old', disturb the connection, and read the value back to learn whether the file has survived.
 * Faults come from troubled(), which wraps a Node driver so that chosen opens fail or a connection
 * misbehaves. The number of opens then tells a shared or remembered failure from a fresh attempt.
 */
import { mkdtempSync, readFileSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import { afterEach, expect, onTestFinished, test, vi } from 'vitest';
import { setClock } from '#lib/time.ts';
import { keyValueStorage } from '#platform/storage.ts';
import { switchDatabase, useTestDatabase } from '#tests/database.ts';
import { nodeDriver } from '#tests/node-driver.ts';
import { getAppState, setAppState } from './app-state.ts';
import { getLocalSchemaBaselineBreach } from './baseline.ts';
import {
  clearLocalDatabaseStorage,
  getLocalDb,
  recoverWebSqliteConnection,
  resetDatabaseConnection,
} from './connection.ts';
import type { Connection } from './driver/protocol.ts';
import { STORAGE_BLOCKED_MESSAGE } from './errors.ts';
import { isExclusiveDbAccessActive, withExclusiveDbAccess } from './exclusive.ts';

const db = useTestDatabase();
// Runs after a failed test too, so fake timers cannot leak into the next one.
afterEach(() => vi.useRealTimers());

/** A database whose first opens fail with `failures`, and whose connections `alter` may spoil. */
async function troubled(failures: string[], alter = (connection: Connection) => connection) {
  const real = nodeDriver();
  const open = vi.fn(async (onLost: () => void) => {
    // Each open uses up one failure. With ['database is locked'] the first open throws and the
    // second reaches the real driver.
    const failure = failures.shift();
    if (failure) throw new Error(failure);
    return alter(await real.open(onLost));
  });
  const deleteFile = vi.fn(real.deleteFile);
  // The switch comes last, so the next access to the database is the first to meet the failures.
  await switchDatabase({ ...real, open, deleteFile });
  return { open, deleteFile };
}

const stampOld = "UPDATE app_state SET value = '2026-07-12' WHERE key = 'schema:version';";
const queue = (status: string) =>
  `INSERT INTO sync_queue (id, entity_type, entity_id, operation, sync_status) VALUES ('1', 'sales', '1', 'create', '${status}');`;

// The third column is what is left under 'data': null means that the file was wiped and made anew.
// The fourth is the breach that is still reported afterwards, which is undefined once a fresh file
// has taken the old one's place.
test.each([
  ['too old, all sent', stampOld + queue('synced'), null, undefined],
  ['too old, a pending row', stampOld + queue('pending'), 'here', 'below_floor'],
  ['too old, a row on its way', stampOld + queue('processing'), 'here', 'below_floor'],
  ['too old, a failed row', stampOld + queue('failed'), 'here', 'below_floor'],
  ['too old, outbox unreadable', `${stampOld} DROP TABLE sync_queue`, 'here', 'below_floor'],
  ['never stamped', "DELETE FROM app_state WHERE key = 'schema:version'", 'here', 'legacy_unstamped'],
  ['current', '', 'here', undefined],
])('a file is started afresh only when that loses nothing: %s', async (_, sql, left, reason) => {
  await setAppState('data', 'here');
  await db.exec(sql);
  // The baseline is evaluated when a file is opened, so the altered stamp has no effect until the
  // connection has been reset and the next read opens it again.
  await resetDatabaseConnection();
  expect(await getAppState('data')).toBe(left);
  expect(getLocalSchemaBaselineBreach()?.reason).toBe(reason);
});

test('opening a file that needs no change writes nothing', async () => {
  const path = join(mkdtempSync(join(tmpdir(), 'opening-')), 'till.db');
  onTestFinished(() => rmSync(dirname(path), { recursive: true }));
  await switchDatabase(nodeDriver(path));
  await setAppState('data', 'here');
  await recoverWebSqliteConnection();
  // Taken after a first opening has brought the file up to date; the read below makes sure that
  // the file has been opened again before the bytes are compared.
  const before = readFileSync(path);
  expect(await getAppState('data')).toBe('here');
  await recoverWebSqliteConnection();
  expect(readFileSync(path).equals(before)).toBe(true);
});

test('blocked storage is explained, and not tried again', async () => {
  const { open } = await troubled(['SecurityError in getDirectory: denied']);
  await expect(getAppState('any')).rejects.toThrow(STORAGE_BLOCKED_MESSAGE);
  await expect(withExclusiveDbAccess(async () => {})).rejects.toThrow(STORAGE_BLOCKED_MESSAGE);
  // The second call comes within the five seconds for which a failure holds, so it gets the same
  // error without another open. The exclusive section must also give up its place when it fails.
  expect(open).toHaveBeenCalledTimes(1);
  expect(isExclusiveDbAccessActive()).toBe(false);
});

test('an opening that failed for want of a file from the net is tried again by itself, a moment later', async () => {
  // The test moves the clock itself. A failure holds for 5000 ms and counts as stale at exactly
  // that age, so adding 5000 is just enough for a new session, which finds the list of failures
  // empty.
  let now = Date.now();
  setClock(() => now);
  onTestFinished(() => setClock());
  const { open } = await troubled(['Failed to fetch']);
  await expect(getAppState('any')).rejects.toThrow('Failed to fetch');
  await expect(getAppState('any')).rejects.toThrow('Failed to fetch');
  expect(open).toHaveBeenCalledTimes(1);
  now += 5000;
  await expect(getAppState('any')).resolves.toBeNull();
});

test.each(['NoModificationAllowedError', 'InvalidStateError'])(
  'callers share one recovery from a held file, which deletes nothing: %s',
  async (name) => {
    const { open, deleteFile } = await troubled([name]);
    // The first caller to see the error replaces the session before it awaits anything. The others
    // then find that the session is no longer theirs and join the new one, which makes two opens:
    // the failed one and the recovery.
    await Promise.all([getLocalDb(), getLocalDb(), getAppState('any')]);
    expect(open).toHaveBeenCalledTimes(2);
    expect(deleteFile).not.toHaveBeenCalled();
  },
);

test('a failed recovery gives the first error; the next waits for somebody to ask for it', async () => {
  // The first call uses up two failures, its own and that of its recovery, and reports its own.
  // The second call opens anew and meets 'quota exceeded'; the third shares that failure. After
  // the explicit recovery the list is empty, so the opening succeeds.
  await troubled(['database is locked', 'invalid vfs state', 'quota exceeded']);
  await expect(getLocalDb()).rejects.toThrow('database is locked');
  await expect(getLocalDb()).rejects.toThrow('quota exceeded');
  await expect(getLocalDb()).rejects.toThrow('quota exceeded');
  await recoverWebSqliteConnection();
  await expect(getAppState('any')).resolves.toBeNull();
});

test('a failed initialisation runs again on the same connection', async () => {
  const failures = ['disk I/O error'];
  const { open } = await troubled([], (connection) => ({
    ...connection,
    // Just the first commit is refused. The session keeps its opened connection and drops its
    // ready promise, so the next access runs the initialisation again without a second open.
    send: (request) =>
      request.op === 'commit' && failures[0] ? Promise.reject(new Error(failures.pop())) : connection.send(request),
  }));
  await expect(getLocalDb()).rejects.toThrow('disk I/O error');
  await expect(getAppState('schema:version')).resolves.not.toBeNull();
  expect(open).toHaveBeenCalledTimes(1);
});

test('a close that hangs is abandoned after two seconds', async () => {
  // The first close gets a promise that never settles; later ones close for real.
  const hangs = [new Promise<void>(() => {})];
  await troubled([], (connection) => ({ ...connection, close: () => hangs.pop() ?? connection.close() }));
  await setAppState('data', 'here');
  vi.useFakeTimers();
  // Both must run together: the recovery waits for a timer that moves only when the fake clock is
  // advanced.
  await Promise.all([recoverWebSqliteConnection(), vi.advanceTimersByTimeAsync(2000)]);
  expect(await getAppState('data')).toBe('here');
});

test('the wipe keeps the session and the theme, and a write made meanwhile lands in the new file', async () => {
  const kept = ['vuno_secure_cursor', 'pos:theme', 'vuno-quick-fix-refresh', 'other'];
  // The keys to keep are set first, because the comparison below also checks their order.
  for (const key of [...kept, 'pos:cart', 'sync_state', 'a-cursor', 'my_vuno']) keyValueStorage.setItem(key, '1');
  await setAppState('old', 'here');
  // The write starts while the wipe is under way. A new session waits for the wipe to end before
  // it opens, so 'new' cannot land in the file that is being deleted.
  await Promise.all([clearLocalDatabaseStorage(), setAppState('new', 'here')]);
  expect(keyValueStorage.keys()).toEqual(kept);
  expect([await getAppState('old'), await getAppState('new')]).toEqual([null, 'here']);
});
