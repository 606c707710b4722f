import { withLocalDb } from '#db/connection.ts';
import { isTransactionHandle } from '#db/transaction.ts';
import type { LocalDb } from '#db/types.ts';
import { singleFlight } from '#lib/async.ts';
import { createGlobalUnit, createUnitOnDevice } from './global-units.ts';

const PIECE = { name: 'Piece', abbreviation: 'pcs', type: 'count', conversion_factor: 1 };

const FIND_PIECE_SQL = `
  SELECT id FROM global_units WHERE COALESCE(is_active, 1) = 1 AND lower(name) LIKE '%piece%'
  ORDER BY lower(trim(name)) = 'piece' DESC LIMIT 1`;

const findPiece = (db?: LocalDb): Promise<{ id: string } | null> =>
  withLocalDb((db) => db.first<{ id: string }>(FIND_PIECE_SQL), db);

const findOrMakePiece = singleFlight(async (): Promise<string> => {
  const known = await findPiece();
  if (known) return known.id;

  try {
    return (await createGlobalUnit({ ...PIECE, is_active: true })).id;
  } catch (error) {
    console.warn('[default-sell-unit] createGlobalUnit failed, inserting Piece locally', error);
    return createUnitOnDevice(PIECE);
  }
});

/**
 * The base unit of a product that names none; made when the business has none yet. A transaction doesn't wait for the
 * cloud to make it.
 */
export const resolvePieceUnitId = async (db?: LocalDb): Promise<string> =>
  isTransactionHandle(db) ? ((await findPiece(db))?.id ?? createUnitOnDevice(PIECE, db)) : findOrMakePiece();
