// This device's own version number for each record.
import { withLocalDb } from '#db/connection.ts';
import { upsertRow } from '#db/rows.ts';
import type { Row } from '#db/schema/index.ts';
import type { LocalDb } from '#db/types.ts';
import { nowIso } from '#lib/time.ts';

interface SyncMetadataEntry {
  entityType: string;
  entityId: string;
  version?: number;
  checksum?: string | null;
  lastModifiedAt?: string;
  lastModifiedBy?: string | null;
}

export function getMetadata(entityType: string, entityId: string, db?: LocalDb): Promise<Row<'sync_metadata'> | null> {
  const sql = 'SELECT * FROM sync_metadata WHERE entity_type = ? AND entity_id = ? ORDER BY version DESC';
  return withLocalDb((db) => db.first<Row<'sync_metadata'>>(sql, [entityType, entityId]), db);
}

export async function upsertMetadata(entry: SyncMetadataEntry, db?: LocalDb): Promise<string> {
  const id = `${entry.entityType}:${entry.entityId}`;
  await upsertRow(
    'sync_metadata',
    {
      id,
      entity_type: entry.entityType,
      entity_id: entry.entityId,
      version: entry.version ?? 1,
      checksum: entry.checksum ?? null,
      last_modified_at: entry.lastModifiedAt ?? nowIso(),
      last_modified_by: entry.lastModifiedBy ?? null,
    },
    db,
  );
  return id;
}
