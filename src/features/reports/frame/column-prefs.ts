// Which columns of a report a user has chosen, remembered on this device.
import { useMemo, useState } from 'react';
import { attemptSync } from '#lib/attempt.ts';
import { parseJson, toggled } from '#lib/values.ts';
import { keyValueStorage } from '#platform/storage.ts';

type Keys = readonly string[];

export const REPORT_FRAME_COLUMNS_STORAGE_PREFIX = 'report-frame-columns-v1';

/**
 * The ids are joined with colons, as in "report-frame-columns-v1:sales:s1:u1", so each user has a
 * separate choice per report and store.
 */
export const reportFrameColumnsStorageKey = (ids: { reportId: string; storeId: string; userId: string }): string =>
  [REPORT_FRAME_COLUMNS_STORAGE_PREFIX, ids.reportId, ids.storeId, ids.userId].join(':');

/**
 * Keeps the order of the choice, not that of the report: "c, a, c" becomes "c, a".
 */
export const sanitizeVisibleColumnKeys = (keys: Keys, availableKeys: Keys): string[] =>
  [...new Set(keys)].filter((key) => availableKeys.includes(key));

/**
 * Gives null rather than an empty list when nothing usable is stored, while `["gone","b",3]` gives
 * "gone" and "b". Whether a column still exists is checked later, on resolving.
 */
export function parseStoredColumnKeys(text: string | null | undefined): string[] | null {
  const stored = parseJson(text);
  const keys = Array.isArray(stored) ? stored.filter((key) => typeof key === 'string' && key !== '') : [];
  return keys.length > 0 ? keys : null;
}

interface Columns {
  availableKeys: Keys;
  defaultKeys?: Keys;
}

export function resolveVisibleColumnKeys({
  stored,
  availableKeys,
  defaultKeys,
}: Columns & { stored?: Keys | null }): Keys {
  // Each list is cleaned before it is judged, so a stored choice made up only of columns that are
  // gone falls through to the defaults, and from there to all columns.
  const choices = [stored, defaultKeys].map((keys) => sanitizeVisibleColumnKeys(keys ?? [], availableKeys));
  return choices.find((keys) => keys.length > 0) ?? availableKeys;
}

/** The last column cannot be hidden. */
export function toggleVisibleColumnKey({
  current,
  key,
  availableKeys,
}: {
  current: Keys;
  key: string;
  availableKeys: Keys;
}): Keys {
  const next = sanitizeVisibleColumnKeys(toggled(current, key), availableKeys);
  return next.length > 0 ? next : current;
}

type Owner = Record<'reportId' | 'storeId' | 'userId', string | null | undefined>;

const read = (storageKey: string) =>
  parseStoredColumnKeys(attemptSync('[report-columns] reading the choice', () => keyValueStorage.getItem(storageKey)));

/** Without one of the three ids the defaults show, and nothing is read or written. */
export function useReportFrameColumnPrefs({ reportId, storeId, userId, availableKeys, defaultKeys }: Owner & Columns) {
  const storageKey = reportId && storeId && userId ? reportFrameColumnsStorageKey({ reportId, storeId, userId }) : null;
  const restored = useMemo(() => (storageKey ? read(storageKey) : null), [storageKey]);
  const [chosen, setChosen] = useState<{ storageKey: string; keys: Keys }>();
  // The choice carries the key it was made under. When the report, store or user changes, it no
  // longer matches and the restored one is used.
  const stored = chosen?.storageKey === storageKey ? chosen.keys : restored;
  // biome-ignore lint/correctness/useExhaustiveDependencies: callers make their lists anew with each render
  const visibleKeys = useMemo(
    () => resolveVisibleColumnKeys({ stored, availableKeys, defaultKeys }),
    [stored, availableKeys.join(), defaultKeys?.join()],
  );

  function toggle(key: string): void {
    if (!storageKey) return;
    const keys = toggleVisibleColumnKey({ current: visibleKeys, key, availableKeys });
    // Shown from state at once; `restored` is not read again for the same key.
    setChosen({ storageKey, keys });
    attemptSync('[report-columns] saving the choice', () => keyValueStorage.setJson(storageKey, keys));
  }

  /** For a picker that hands over the whole choice, of which one press changes one column. */
  function choose(keys: Keys): void {
    // Takes the first column that differs and toggles it: with "a, b" visible and "a" handed over,
    // that is "b". Going through `toggle` keeps the rule about the last column and the saving in
    // one place.
    const changed = availableKeys.find((key) => keys.includes(key) !== visibleKeys.includes(key));
    if (changed) toggle(changed);
  }

  return { visibleKeys, toggle, choose };
}
