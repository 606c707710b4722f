// What can be wrong with the device's own storage, told to whoever stands at the till.
import { createSignal } from '#lib/signal.ts';
import { UserError } from '#lib/user-error.ts';
import { createDbBusyError, isDbBusyError, sqliteError } from './errors.ts';

export type StorageTrouble = 'damaged' | 'full';

const TROUBLES: Record<StorageTrouble, { signs: RegExp; message: string }> = {
  damaged: {
    signs: /not a database|disk image is malformed|disk I\/O error/i,
    message: 'The data saved on this device is damaged; sales that were not sent yet are safe in a copy.',
  },
  full: {
    signs: /disk is full|QuotaExceededError/i,
    message: 'This device’s storage is full. Free up space, then try again.',
  },
};

/** Its message is for the screen; what the database said is the cause. */
export class StorageError extends UserError {
  override name = 'StorageError';
  readonly trouble: StorageTrouble;
  constructor(trouble: StorageTrouble, cause: unknown) {
    super(TROUBLES[trouble].message, { cause });
    this.trouble = trouble;
  }
}

/** Tells of every read or write that failed so. */
export const storageFailed = createSignal<StorageTrouble>('[DB]');

/** For what a driver reports; null when the storage is not at fault. */
export function storageErrorOf(report: string): StorageError | null {
  const trouble = (['damaged', 'full'] as const).find((kind) => TROUBLES[kind].signs.test(report));
  if (!trouble) return null;
  storageFailed.emit(trouble);
  return new StorageError(trouble, report);
}

/** The one place that reads what a driver reports. */
export const databaseErrorOf = (report: string, resultCode?: number): Error =>
  storageErrorOf(report) ?? (isDbBusyError(report) ? createDbBusyError(report) : sqliteError(report, resultCode));

export const isStorageTrouble = (error: unknown, trouble: StorageTrouble): boolean =>
  error instanceof StorageError && error.trouble === trouble;
