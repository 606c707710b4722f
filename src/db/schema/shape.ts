import { sumBy } from '#lib/values.ts';
import { TABLE_NAMES, tableOf } from './index.ts';

/** Versions compare as plain text. */
export const CURRENT_LOCAL_SCHEMA_VERSION = '2026-10-18';

/** A file stamped with an earlier version is too old to be brought up to date. */
export const MIN_SUPPORTED_LOCAL_SCHEMA_VERSION = '2026-07-13';

export const SHAPE_FINGERPRINT_SCHEME = 'required-columns-v1';

/** The shape that is compared with the cloud. */
export const LOCAL_REQUIRED_COLUMNS: Record<string, readonly string[]> = Object.fromEntries(
  TABLE_NAMES.flatMap((table) => {
    const columns = Object.entries(tableOf(table).columns).filter(([, { spec }]) => !spec.deviceOnly);
    return columns.length > 0 ? [[table, columns.map(([name]) => name)]] : [];
  }),
);

/**
 * A cloud of another shape version may ask for columns that this build has never heard of, and no repair could add them.
 * Columns are only ever added, so with their number each new one makes a new version.
 */
export const MIRRORED_ENSURES_SHAPE_VERSION = `2026-12-28-${sumBy(Object.values(LOCAL_REQUIRED_COLUMNS), (columns) => columns.length)}-columns`;
