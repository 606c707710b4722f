import { createJSONStorage } from 'zustand/middleware';
import { parseJson } from '#lib/values.ts';

interface KeyValueStorage {
  getItem(key: string): string | null;
  /** Throws when the storage is full. */
  setItem(key: string, value: string): void;
  removeItem(key: string): void;
  /** Undefined when the entry is missing or no JSON. */
  getJson(key: string): unknown;
  setJson(key: string, value: unknown): void;
  keys(): string[];
  clear(): void;
}

type StorageName = 'localStorage' | 'sessionStorage';

function pageStorage(name: StorageName): Storage | undefined {
  try {
    return globalThis.window?.[name];
  } catch {
    // A browser that blocks site data throws on the mere access.
    return undefined;
  }
}

function createStorage(name: StorageName): KeyValueStorage {
  const memory = new Map<string, string>();
  const inMemory = {
    getItem: (key: string) => memory.get(key) ?? null,
    setItem: (key: string, value: string) => void memory.set(key, value),
    removeItem: (key: string) => void memory.delete(key),
    clear: () => memory.clear(),
  };
  const backing = () => pageStorage(name) ?? inMemory;
  const storage: KeyValueStorage = {
    getItem: (key) => backing().getItem(key),
    setItem: (key, value) => backing().setItem(key, value),
    removeItem: (key) => backing().removeItem(key),
    getJson: (key) => parseJson(storage.getItem(key)),
    setJson: (key, value) => storage.setItem(key, JSON.stringify(value)),
    keys() {
      const page = pageStorage(name);
      return page ? Array.from({ length: page.length }, (_, index) => page.key(index) ?? '') : [...memory.keys()];
    },
    clear: () => backing().clear(),
  };
  return storage;
}

/** Outlives the page and is shared by its tabs. Where the page has no storage, it lives in memory. */
export const keyValueStorage = createStorage('localStorage');

/** Belongs to one tab: survives a reload, but not the tab's end. */
export const tabStorage = createStorage('sessionStorage');

/** The `storage` option of a persisted zustand store. */
export const persistStorage = <State>() => createJSONStorage<State>(() => keyValueStorage);
