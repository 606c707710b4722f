/*
 * Runs the snapshot against browsers that offer different parts of the storage manager, first only
 * reading the state and then asking for protection.
 */
import { afterEach, expect, test, vi } from 'vitest';
import { ensureStoragePersistence, getStoragePersistenceSnapshot } from './storage-persistence.ts';

const yes = async () => true;
const no = async () => false;
const broken = () => Promise.reject(new Error('broken'));

afterEach(() => void vi.unstubAllGlobals());

test.each([
  [undefined, 'unsupported', 'unsupported'],
  [{ persisted: yes, estimate: broken }, 'persisted', 'persisted'],
  [{ persisted: no }, 'denied', 'unsupported'],
  [{ persisted: no, persist: yes }, 'denied', 'persisted'],
  [{ persisted: no, persist: no }, 'denied', 'denied'],
  [{ persisted: no, persist: broken }, 'denied', 'unknown'],
])('engine %# reads as %s, and after asking as %s', async (storage, read, asked) => {
  // The first row has no storage manager at all, as in older engines.
  vi.stubGlobal('navigator', { storage });
  expect((await getStoragePersistenceSnapshot()).state).toBe(read);
  // The usage is null in each row because `estimate` is either absent or rejects; the second row
  // shows that its failure does not spoil the state.
  expect(await ensureStoragePersistence()).toMatchObject({ state: asked, usageBytes: null });
});
