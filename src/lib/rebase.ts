import { isEqual, isRecord, type JsonRecord } from './values.ts';

/** A record that was just made may get another id when it is saved, but keeps its name. */
const KEYS = ['uom_id', 'key', 'id', 'name'];

const isListOfRecords = (value: unknown): value is JsonRecord[] => Array.isArray(value) && value.every(isRecord);

function find(list: readonly JsonRecord[], item: JsonRecord): JsonRecord | undefined {
  const key = KEYS.find((key) => item[key] && list.some((other) => other[key] === item[key]));
  return key === undefined ? undefined : list.find((other) => other[key] === item[key]);
}

function rebaseList(from: readonly JsonRecord[], to: readonly JsonRecord[], onto: readonly JsonRecord[]): JsonRecord[] {
  const kept = to.flatMap((item) => {
    const [before, current] = [find(from, item), find(onto, item)];
    if (before && current) return [rebase(before, item, current)];
    return before && isEqual(before, item) ? [] : [item];
  });
  return [...kept, ...onto.filter((item) => !find(from, item) && !find(to, item))];
}

/**
 * What was edited `from` one state `to` another, on top of a newer state: all that was not edited is as it stands there.
 * In a list, each record is edited by itself.
 */
export function rebase<T>(from: T, to: T, onto: T): T {
  if (isEqual(from, onto)) return to;
  if (isEqual(from, to)) return onto;
  if (isListOfRecords(from) && isListOfRecords(to) && isListOfRecords(onto)) return rebaseList(from, to, onto) as T;
  if (!isRecord(from) || !isRecord(to) || !isRecord(onto)) return to;
  const names = Object.keys({ ...onto, ...to });
  return Object.fromEntries(names.map((name) => [name, rebase(from[name], to[name], onto[name])])) as T;
}
