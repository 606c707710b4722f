import { useEffect, useEffectEvent, useState } from 'react';
import { create } from 'zustand';
import { persist } from 'zustand/middleware';
import { newSyncUuid } from '#lib/ids.ts';
import { rebase } from '#lib/rebase.ts';
import { asRecord, changedFields, pick } from '#lib/values.ts';
import { durableKeyRestored } from '#platform/durable-storage.ts';
import { useAddress } from '#platform/navigation.ts';
import { activeStoreId, useAuthStore } from '#state/auth-store.ts';
import { tillStorage } from '#state/till-storage.ts';
import { useForm } from '#ui/index.ts';

const STORAGE_KEY = 'pos-stock-papers';

const usePapers = create<Record<string, unknown>>()(
  persist(() => ({}), { name: STORAGE_KEY, storage: tillStorage(), merge: asRecord }),
);

function readAgain(key: string | null): void {
  if (key === STORAGE_KEY) void usePapers.persist.rehydrate();
}
durableKeyRestored.subscribe(readAgain);
globalThis.window?.addEventListener('storage', ({ key }) => readAgain(key));

function useEntry<Value>(key: string, initial: Value) {
  const valueIn = (papers: Record<string, unknown>) => (papers[key] as Value | undefined) ?? initial;
  const value = usePapers(valueIn);
  function setValue(next: Value | ((value: Value) => Value)): void {
    const typed = next instanceof Function ? next(valueIn(usePapers.getState())) : next;
    usePapers.setState({ [key]: typed === initial ? undefined : typed });
  }
  return [value, setValue] as const;
}

/**
 * `useState` for what is typed on a stock paper. It outlasts a reload, a power cut and a sign-out, and is shown to
 * nobody else. All tabs share it, or a forgotten one would receive a delivery again. Set `initial` to be rid of it.
 */
export function useKept<Value>(name: string, initial: Value) {
  const key = useAuthStore((state) => `${name}:${activeStoreId(state)}:${state.user?.id}`);
  return useEntry(key, initial);
}

/**
 * `useState` for a page that asks before it is left: what is typed there outlasts a reload and a power cut, but not the
 * way to another page. Without a `name` it is plain state.
 */
export function useHeld<Value>(name: string | undefined, initial: Value) {
  // Without the outlet, which a start may learn only after the page is drawn.
  const key = useAuthStore(({ user }) => `${name}:${user?.id}`);
  const [kept, keep] = useEntry(key, initial);
  const [value, setValue] = useState(name ? kept : initial);
  // A start draws the page before it knows whose it is.
  const [seenKey, setSeenKey] = useState(key);
  if (key !== seenKey) {
    setSeenKey(key);
    setValue(name ? kept : initial);
  }
  const note = useEffectEvent((value: Value) => {
    if (name) keep(value);
  });
  useEffect(() => note(value), [value]);
  useEffect(() => {
    const { pathname } = useAddress.getState();
    // While a page starts it may be drawn more than once, and that is no leaving.
    return () => {
      if (useAddress.getState().pathname !== pathname) note(initial);
    };
  }, [initial]);
  return [value, setValue] as const;
}

interface HeldForm<Values> {
  entryId: string;
  from: Values;
  typed: Values;
}

/** `useForm` for a page whose half-typed form outlasts a reload. `entryId` is the same until the form is left. */
export function useHeldForm<Values extends object, Output = Values>(
  name: string,
  options: Parameters<typeof useForm<Values, Output>>[0],
) {
  const [held, hold] = useHeld<HeldForm<Values> | null>(name, null);
  const [entryId, setEntryId] = useState(newSyncUuid);
  const [from] = useState(options.initial);
  const form = useForm(options);
  const { values, dirty } = form;
  // What stood under the fields that were typed over before the reload.
  const [shown, setShown] = useState<Partial<Values>>({});

  const takeUp = useEffectEvent(() => {
    if (!held || held.entryId === entryId) return;
    setEntryId(held.entryId);
    setShown(pick(held.from, Object.keys(changedFields(held.from, held.typed))) as Partial<Values>);
    form.set(rebase(held.from, held.typed, from));
  });
  // biome-ignore lint/correctness/useExhaustiveDependencies: runs for what a start finds late
  useEffect(() => takeUp(), [held]);
  // Until then the empty form must not take its place: a start may draw the page anew before the next step.
  const isTakenUp = !held || held.entryId === entryId;
  useEffect(() => {
    if (isTakenUp) hold(dirty ? { entryId, from, typed: values } : null);
  }, [hold, isTakenUp, entryId, from, values, dirty]);
  return { ...form, opened: { ...form.opened, ...shown }, entryId };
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
