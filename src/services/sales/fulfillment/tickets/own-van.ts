// A Sales Rep may bring what they have booked out of their own van.
import type { LocalDb } from '#db/types.ts';
import {
  getLocalAgentBagLocation,
  lacksForOrder,
  listLocalBagStockByLocationId,
} from '../../../inventory/van-stock.ts';
import type { FulfilmentTicket } from './types.ts';

/** Null for whoever has none. What colleagues have booked leaves it only on a visit. */
export async function readOwnVan(
  { storeId, cashierId, lines }: FulfilmentTicket,
  userId: string | null,
  db: LocalDb,
): Promise<{ id: string; name: string; holdsAll: boolean } | null> {
  const van = await getLocalAgentBagLocation(storeId, userId, db);
  if (!van) return null;
  const stock = await listLocalBagStockByLocationId(storeId, van.id, db);
  const holdsAll = cashierId === userId && lacksForOrder(stock, lines).length === 0;
  return { id: van.id, name: van.name ?? 'My van', holdsAll };
}
