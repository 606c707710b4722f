// What this device remembers of an outlet's last download.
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

export async function getBootstrapMetadata(storeId: string): Promise<BootstrapMetadata | null> {
  const stored = asRecord(await secureStorage.getItem(getBootstrapMetadataKey(storeId)));
  const version = firstText(stored.version);
  return version ? { ...stored, version } : null;
}

export const saveBootstrapMetadata = (storeId: string, metadata: BootstrapMetadata): Promise<void> =>
  secureStorage.setItem(getBootstrapMetadataKey(storeId), JSON.stringify(metadata));
