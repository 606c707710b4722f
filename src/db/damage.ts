import { withLocalDb } from './connection.ts';
import { isStorageTrouble } from './storage-trouble.ts';

/** Reads the whole file, which takes a moment for each hundred megabytes. */
export async function isDatabaseDamaged(): Promise<boolean> {
  try {
    const found = await withLocalDb((db) => db.first<{ quick_check: string }>('PRAGMA quick_check(1)'));
    // It also reports values that a column should refuse, and those stand in a sound file.
    return found?.quick_check.startsWith('*** in database') ?? false;
  } catch (error) {
    if (isStorageTrouble(error, 'damaged')) return true;
    throw error;
  }
}

/** What a damaged file can't tell is left out, and `report` says so. Any other failure is the caller's. */
export async function unlessDamaged<T>(report: string, work: () => Promise<T>): Promise<T | undefined> {
  try {
    return await work();
  } catch (error) {
    if (!isStorageTrouble(error, 'damaged')) throw error;
    console.warn(report, error);
    return undefined;
  }
}
