import { create } from 'zustand';
import { persist } from 'zustand/middleware';
import { asRecord } from '#lib/values.ts';
import { durableKeyRestored } from '#platform/durable-storage.ts';
import { activeStoreId, useAuthStore } from '#stores/auth-store.ts';
import { tillStorage } from '#stores/till-storage.ts';

const STORAGE_KEY = 'pos-stock-papers';

const usePapers = create<Record<string, unknown>>()(
  persist(() => ({}), { name: STORAGE_KEY, storage: tillStorage(), merge: asRecord }),
);

function readAgain(key: string | null): void {
  if (key === STORAGE_KEY) void usePapers.persist.rehydrate();
}
durableKeyRestored.subscribe(readAgain);
globalThis.window?.addEventListener('storage', ({ key }) => readAgain(key));

/**
 * `useState` for what is typed on a stock paper. It outlasts a reload, a power cut and a sign-out, and is shown to
 * nobody else. All tabs share it, or a forgotten one would receive a delivery again. Set `initial` to be rid of it.
 */
export function useKept<Value>(name: string, initial: Value) {
  const key = useAuthStore((state) => `${name}:${activeStoreId(state)}:${state.user?.id}`);
  const valueIn = (papers: Record<string, unknown>) => (papers[key] as Value | undefined) ?? initial;
  const value = usePapers(valueIn);
  function setValue(next: Value | ((value: Value) => Value)): void {
    const typed = next instanceof Function ? next(valueIn(usePapers.getState())) : next;
    usePapers.setState({ [key]: typed === initial ? undefined : typed });
  }
  return [value, setValue] as const;
}

/** Hands each change on, so that it is stored before the next step. */
export class NotedMap<Item> extends Map<string, Item> {
  // Absent while the entries are filled in.
  private note?: (entries: [string, Item][]) => void;

  constructor(entries: readonly [string, Item][], note: (entries: [string, Item][]) => void) {
    super(entries);
    this.note = note;
  }

  override set(key: string, item: Item): this {
    super.set(key, item);
    this.note?.([...this]);
    return this;
  }

  override delete(key: string): boolean {
    const had = super.delete(key);
    this.note?.([...this]);
    return had;
  }
}

/** The same for a record's fields. */
export const notedFields = <Fields extends object>(fields: Fields, note: (fields: Fields) => void): Fields =>
  new Proxy(
    { ...fields },
    {
      set(target, name, value) {
        Reflect.set(target, name, value);
        note({ ...target });
        return true;
      },
    },
  );
