import { withLocalDb } from '#db/connection.ts';
import { insertRow } from '#db/rows.ts';
import { withDbTransaction } from '#db/transaction.ts';
import { singleFlight } from '#lib/async.ts';
import { newSyncUuid } from '#lib/ids.ts';
import { nowIso } from '#lib/time.ts';
import { enqueue } from '#services/outbox/enqueue.ts';
import { createGlobalUnit } from './global-units.ts';

const PIECE = { name: 'Piece', abbreviation: 'pcs', type: 'count', conversion_factor: 1 };

const FIND_PIECE_SQL = `
  SELECT id FROM global_units WHERE COALESCE(is_active, 1) = 1 AND lower(name) LIKE '%piece%'
  ORDER BY lower(trim(name)) = 'piece' DESC LIMIT 1`;

function createOnDevice(): Promise<string> {
  const now = nowIso();
  const unit = { id: newSyncUuid(), ...PIECE, created_at: now, updated_at: now };
  return withDbTransaction(
    async (db) => {
      await insertRow('global_units', unit, db);
      await enqueue(
        { entityType: 'global_units', entityId: unit.id, operation: 'create', payload: { ...unit, is_active: true } },
        db,
      );
      return unit.id;
    },
    { changed: ['global_units'], reason: 'unit-create' },
  );
}

/** The base unit of a product that names none; made when the business has none yet. */
export const resolvePieceUnitId = singleFlight(async (): Promise<string> => {
  const known = await withLocalDb((db) => db.first<{ id: string }>(FIND_PIECE_SQL));
  if (known) return known.id;

  try {
    return (await createGlobalUnit({ ...PIECE, is_active: true })).id;
  } catch (error) {
    console.warn('[default-sell-unit] createGlobalUnit failed, inserting Piece locally', error);
    return createOnDevice();
  }
});
