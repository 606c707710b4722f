/*
 * Holds which inventory columns are visible, with storage separate for each pair of store and
 * user. A choice made on screen goes before the stored one, and the defaults come last. Keys are
 * sanitized both when read and when set.
 */
import { useMemo, useState } from 'react';
import { parseJson, toggled } from '#lib/values.ts';
import { keyValueStorage } from '#platform/storage.ts';
import { DEFAULT_VISIBLE_COLUMN_KEYS, type InventoryColumnKey, sanitizeColumnKeys } from './columns.ts';

const INVENTORY_GRID_COLUMNS_STORAGE_PREFIX = 'inventory-grid-columns-v1';

const inventoryGridColumnsStorageKey = (storeId: string, userId: string): string =>
  `${INVENTORY_GRID_COLUMNS_STORAGE_PREFIX}:${storeId}:${userId}`;

export function parseStoredColumnKeys(stored: string | null): InventoryColumnKey[] | null {
  const list = parseJson(stored);
  const keys = Array.isArray(list) ? sanitizeColumnKeys(list) : [];
  return keys.length > 0 ? keys : null;
}

/** Each user's own choice at each outlet. One column always stays. */
export function useInventoryColumnPrefs({ storeId, userId }: { storeId?: string; userId?: string }) {
  const storageKey = storeId && userId ? inventoryGridColumnsStorageKey(storeId, userId) : null;
  const stored = useMemo(
    () => (storageKey ? parseStoredColumnKeys(keyValueStorage.getItem(storageKey)) : null),
    [storageKey],
  );
  const [chosen, setChosen] = useState<{ storageKey: string; keys: InventoryColumnKey[] }>();
  // The choice carries its storage key, so after a switch of outlet or user it no longer matches
  // and the stored one applies.
  const visibleKeys = chosen?.storageKey === storageKey ? chosen.keys : (stored ?? DEFAULT_VISIBLE_COLUMN_KEYS);

  function setVisibleKeys(list: readonly unknown[]): void {
    const keys = sanitizeColumnKeys(list);
    // With only one column showing, toggling it gives an empty list, which is refused here.
    if (!storageKey || keys.length === 0) return;
    // Set before the write, so the columns change even when storage throws.
    setChosen({ storageKey, keys });
    try {
      keyValueStorage.setJson(storageKey, keys);
    } catch (error) {
      console.warn('[InventoryGrid] The choice of columns holds for this visit only', error);
    }
  }

  const toggle = (key: InventoryColumnKey) => setVisibleKeys(toggled(visibleKeys, key));
  return { visibleKeys, toggle, setVisibleKeys };
}
