// This device's own version number for each record.
import type { LocalDb } from '#db/types.ts';

interface ChangedRecord {
  entityType: string;
  entityId: string;
  lastModifiedAt: string;
  lastModifiedBy?: string | null;
}

/** Gives each of these records its next version. */
export async function upsertMetadata(changed: readonly ChangedRecord[], db: LocalDb): Promise<void> {
  await db.runMany(
    `INSERT INTO sync_metadata (id, entity_type, entity_id, version, last_modified_at, last_modified_by)
     VALUES (?1 || ':' || ?2, ?1, ?2, 1, ?3, ?4)
     ON CONFLICT (id) DO UPDATE SET version = version + 1,
       last_modified_at = excluded.last_modified_at, last_modified_by = excluded.last_modified_by`,
    changed.map((record) => [record.entityType, record.entityId, record.lastModifiedAt, record.lastModifiedBy ?? null]),
  );
}
