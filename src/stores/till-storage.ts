import { createJSONStorage } from 'zustand/middleware';
import { attemptSync } from '#lib/attempt.ts';
import { keyValueStorage } from '#platform/storage.ts';

/** A full storage must not stop a sale: the till goes on from memory, and the next change tries again. */
export const tillStorage = <State>() =>
  createJSONStorage<State>(() => ({
    ...keyValueStorage,
    setItem: (key, value) => attemptSync(`[Till] Could not store ${key}`, () => keyValueStorage.setItem(key, value)),
  }));
