/*
 * Gives four tables `institution_id` in place of `organization_id` and keeps the values. The
 * schema is read once, and a table is touched only if it has the old column and lacks the new, so
 * a later run passes over what is done.
 */
import { hasColumn, introspectLocalSchema } from '../introspection.ts';
import type { LocalDb } from '../types.ts';

const RENAMES = ['customers', 'departments', 'institution_outlet_terms', 'orders'].map((table) => ({
  table,
  from: 'organization_id',
  to: 'institution_id',
}));

async function renameColumn(db: LocalDb, table: string, from: string, to: string): Promise<void> {
  try {
    await db.exec(`ALTER TABLE ${table} RENAME COLUMN ${from} TO ${to}`);
    console.log(`[LocalDbMigration] Renamed ${table}.${from} → ${to}`);
  } catch (error) {
    // The old column stays beside the copy; a failure here goes up to the caller.
    await db.exec(`ALTER TABLE ${table} ADD COLUMN ${to} TEXT; UPDATE ${table} SET ${to} = ${from}`);
    console.warn(`[LocalDbMigration] Copied ${table}.${from} → ${to} after rename failed`, error);
  }
}

/** Comes before the repairs, which would add the new column empty beside the old one. */
export async function applyInstitutionIdentityRenames(db: LocalDb): Promise<void> {
  const shape = await introspectLocalSchema(db, { includeTables: RENAMES.map(({ table }) => table) });
  for (const { table, from, to } of RENAMES) {
    if (hasColumn(shape, table, from) && !hasColumn(shape, table, to)) await renameColumn(db, table, from, to);
  }
}
