import { sha256Hex } from '#lib/ids.ts';
import { isRecord } from '#lib/values.ts';
import {
  hasColumn,
  type IntrospectionOptions,
  introspectLocalSchema,
  type LocalSchemaIntrospection,
} from './introspection.ts';
import { LOCAL_REQUIRED_COLUMNS, SHAPE_FINGERPRINT_SCHEME } from './schema/shape.ts';
import type { LocalDb } from './types.ts';

export interface LocalFingerprint {
  fingerprint: string;
  introspection: LocalSchemaIntrospection;
}

/** JSON with sorted keys and no spaces: equal values give equal texts. */
export function canonicalJson(value: unknown): string {
  if (Array.isArray(value)) return `[${value.map(canonicalJson).join(',')}]`;
  if (!isRecord(value)) return JSON.stringify(value);
  const entries = Object.keys(value)
    .sort()
    .map((key) => `${JSON.stringify(key)}:${canonicalJson(value[key])}`);
  return `{${entries.join(',')}}`;
}

/** Only which of the required columns exist counts: no types, no order, no extras. */
export function shapeFingerprintText(
  introspection: LocalSchemaIntrospection,
  required = LOCAL_REQUIRED_COLUMNS,
): string {
  const present = Object.entries(required).map(([table, columns]) => [
    table,
    columns.filter((column) => hasColumn(introspection, table, column)).sort(),
  ]);
  return canonicalJson({ scheme: SHAPE_FINGERPRINT_SCHEME, tables: Object.fromEntries(present) });
}

/** The introspection covers `includeTables` and the required tables, or without that list every table. */
export async function computeLocalFingerprint(
  db: LocalDb,
  options: IntrospectionOptions = {},
): Promise<LocalFingerprint> {
  const includeTables = options.includeTables?.length
    ? [...options.includeTables, ...Object.keys(LOCAL_REQUIRED_COLUMNS)]
    : [];
  const introspection = await introspectLocalSchema(db, { includeTables });
  return { fingerprint: `sha256:${sha256Hex(shapeFingerprintText(introspection))}`, introspection };
}
