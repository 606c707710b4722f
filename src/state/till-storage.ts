import { createJSONStorage, type PersistStorage, type StorageValue } from 'zustand/middleware';
import { randomHex } from '#lib/ids.ts';
import { HOUR_MS, nowMs } from '#lib/time.ts';
import { asRecord, isEqual, type JsonRecord } from '#lib/values.ts';
import { durableStorage } from '#platform/durable-storage.ts';

/** Neither a power cut nor a full storage may cost a sale that is being rung up or waits. */
export const tillStorage = <State>() => createJSONStorage<State>(() => durableStorage);

/** What this window had changed since `base` when another, which had not read it yet, wrote over it. */
export interface Overwritten<State> {
  base: State;
  mine: State;
}

interface SharedStorage<State> extends PersistStorage<State> {
  /** Found by the last reading, and told once: whoever takes it does the same again on top of what was read. */
  takeOverwritten(): Overwritten<State> | null;
}

/** A payment under way reads nothing, and may take minutes. */
const UNREAD_AT_MOST_MS = HOUR_MS;

const isRecent = (at: unknown): boolean => Number(at) > nowMs() - UNREAD_AT_MOST_MS;

/**
 * For a state that all windows show and change. With it is stored the time of the last change that it holds of each window,
 * so that a window whose change crossed another's can tell.
 */
export function sharedStorage<State>(
  parse: (stored: JsonRecord) => State,
  save: (name: string, value: StorageValue<State>) => void = durableStorage.setJson,
): SharedStorage<State> {
  const me = randomHex(4);
  let latest = parse({});
  let held: JsonRecord = {};
  let changes: { at: number; before: State }[] = [];
  let lastAt = 0;
  let overwritten: Overwritten<State> | null = null;

  return {
    getItem(name) {
      const stored = asRecord(durableStorage.getJson(name));
      const state = parse(asRecord(stored.state));
      // It is this window's own, which the others may still write over.
      if (held[me] && isEqual(stored.held, held)) return { ...stored, state };
      held = asRecord(stored.held);
      // An older version stores no times.
      const unread = stored.held ? changes.find(({ at }) => isRecent(at) && !(Number(held[me]) >= at)) : undefined;
      overwritten = unread ? { base: unread.before, mine: latest } : null;
      changes = [];
      latest = state;
      return { ...stored, state };
    },
    setItem(name, { state, ...rest }) {
      // Storing the same again would undo what another window has changed meanwhile.
      if (isEqual(state, latest)) return;
      lastAt = Math.max(nowMs(), lastAt + 1);
      while (changes[0] && !isRecent(changes[0].at)) changes.shift();
      changes.push({ at: lastAt, before: latest });
      latest = state;
      const others = Object.entries(held).filter(([, at]) => isRecent(at));
      held = { ...Object.fromEntries(others), [me]: lastAt };
      save(name, { ...rest, state, held } as StorageValue<State>);
    },
    removeItem: durableStorage.removeItem,
    takeOverwritten() {
      const taken = overwritten;
      overwritten = null;
      return taken;
    },
  };
}

/**
 * A tap on a product is shown before it is stored. A sale that begins, ends, is parked or resumed is stored at once:
 * one that is paid must not come back.
 */
export function cartStorage<State extends { saleId: string | null }>(parse: (stored: JsonRecord) => State) {
  let storedId: string | null = null;
  return sharedStorage(parse, (name, value) => {
    const { saleId } = value.state;
    const goesOn = saleId !== null && saleId === storedId;
    storedId = saleId;
    (goesOn ? durableStorage.setJsonAfterFrame : durableStorage.setJson)(name, value);
  });
}
