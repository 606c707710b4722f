import { UserError } from '#lib/user-error.ts';
import { isRecord } from '#lib/values.ts';

export const STORAGE_BLOCKED_MESSAGE =
  'Offline storage is blocked in this browser session. Please exit Incognito/Private mode, allow site data for this site, then reload and try again.';

export const STORAGE_BLOCKED = 'storage_blocked';

const textOf = (error: unknown): string => String((isRecord(error) ? error.message : error) ?? '').toLowerCase();

export const isOfflineStorageBlockedError = (error: unknown): boolean =>
  error instanceof Error && ['getdirectory', 'securityerror'].every((word) => textOf(error).includes(word));

/** Another tab holds the file, or one that was killed still does. Safari has a name of its own for it. */
export const isHeldFileError = (error: unknown): boolean =>
  /nomodificationallowederror|invalidstateerror|invalid vfs state/.test(textOf(error));

/** The browser's file layer failed. Never a reason to delete anything. */
export const isWebSqliteVfsOrAccessError = (error: unknown): boolean =>
  isHeldFileError(error) || /no modification allowed|quota exceeded/.test(textOf(error));

/** A fresh connection may get past it. */
export const isWebLockOrVfsError = (error: unknown): boolean =>
  error instanceof Error && (isWebSqliteVfsOrAccessError(error) || textOf(error).includes('database is locked'));

/** SQLite's own words, which help nobody at a till. A storage that is damaged or full says so itself. */
export const isDatabaseFaultError = (error: unknown): boolean =>
  /constraint failed|no such (table|column)|sqlite|datatype mismatch/.test(textOf(error));

/** Waiting may get past it, which is not so for a full disk. */
export const isDbBusyError = (error: unknown): boolean =>
  isHeldFileError(error) ||
  /database is locked|sqlite_busy/.test(textOf(error)) ||
  (isRecord(error) && /^(ERR_)?SQLITE_BUSY$/i.test(String(error.code)));

const BUSY_MESSAGE = 'This device is still busy with another save. Wait a moment, then try again.';

export const createDbBusyError = (message = 'database is locked'): UserError =>
  Object.assign(new UserError(message), { code: 'SQLITE_BUSY', told: BUSY_MESSAGE });

/** The primary ones of SQLite. */
const RESULT_CODES = { constraint: 19 };

/** What a driver reports, with SQLite's result code. */
export const sqliteError = (message: string, resultCode?: number): Error =>
  Object.assign(new Error(message), resultCode !== undefined && { resultCode });

export const resultCodeOf = (error: unknown): number | undefined =>
  isRecord(error) && typeof error.resultCode === 'number' ? error.resultCode & 0xff : undefined;

/** A row breaks a rule of its table. Any other error, such as a full disk, is no fault of a row. */
export const breaksConstraint = (error: unknown): boolean => resultCodeOf(error) === RESULT_CODES.constraint;
