import { getRow } from '#db/rows.ts';
import type { LocalDb } from '#db/types.ts';
import { isWalkInCustomer } from '#lib/trade/people/walk-in.ts';

/**
 * Whose account a recorded sale moves. Null for nobody and for the walk-in customer. Someone unknown here has one too:
 * they were added at another till, and may wait there in Review.
 */
export async function accountHolderId(customerId: string | null, db: LocalDb): Promise<string | null> {
  return customerId && !isWalkInCustomer(await getRow('customers', customerId, db)) ? customerId : null;
}
