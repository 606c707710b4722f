// A transaction that writes sales or payments works out how they moved money. This is for what was there before.
import { sharedDb } from './connection.ts';
import { withDbTransaction } from './transaction.ts';

const IS_ANY_LEFT = "SELECT 1 FROM money_to_book WHERE turn = 'later' LIMIT 1";

/**
 * Resolves when all movements of money stand in their table, with the number of steps that took. Each transaction takes a
 * few sales, so that the next customer's gets its turn in between.
 */
export async function bookRemainingMoney(): Promise<number> {
  let steps = 0;
  for (; await sharedDb.first(IS_ANY_LEFT); steps++) await withDbTransaction(async () => {}, { label: 'book money' });
  return steps;
}
