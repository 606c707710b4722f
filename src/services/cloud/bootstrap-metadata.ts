// What this device remembers of an outlet's last download.
import { getAppState, setAppState } from '#db/app-state.ts';
import type { LocalDb } from '#db/types.ts';
import { attempt } from '#lib/attempt.ts';
import { asRecord, firstText } from '#lib/values.ts';
import { secureStorage } from '#platform/secure-storage.ts';

export interface BootstrapMetadata {
  version: string;
  generatedAt?: string | null;
  downloadedAt?: string;
  counts?: { products?: number; customers?: number; transactions?: number };
}

export const getBootstrapMetadataKey = (storeId: string): string => `store_bootstrap_metadata:${storeId}`;

export const lastBootstrapKey = (storeId: string): string => `bootstrap:last_time:${storeId}`;

/**
 * The same key serves both places. A null or undefined from the app state falls through to the
 * secure storage, while a value found in the app state wins even when it holds no version.
 */
export async function getBootstrapMetadata(storeId: string, db?: LocalDb): Promise<BootstrapMetadata | null> {
  const key = getBootstrapMetadataKey(storeId);
  const saved = await attempt('[StoreService] Failed to read the download mark', () => getAppState(key, db));
  // Earlier versions kept the mark in the page's storage.
  const stored = asRecord(saved ?? (await secureStorage.getItem(key)));
  const version = firstText(stored.version);
  // A mark without a version counts as no mark at all. The other members pass through as they were
  // stored, so their shapes are not checked here.
  return version ? { ...stored, version } : null;
}

/**
 * Writes to the app state alone, which the read consults first, so a new mark outranks one left in
 * the secure storage.
 */
export const saveBootstrapMetadata = (storeId: string, metadata: BootstrapMetadata, db: LocalDb): Promise<void> =>
  setAppState(getBootstrapMetadataKey(storeId), JSON.stringify(metadata), db);
