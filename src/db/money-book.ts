// A transaction that writes sales or payments works out how they moved money. This is for what was there before.
import type { Turn } from '#lib/trade/money/money-book.ts';
import { sharedDb } from './connection.ts';
import { withDbTransaction } from './transaction.ts';
import type { LocalDb } from './types.ts';

const IS_ANY_LEFT = 'SELECT 1 FROM money_to_book WHERE turn = ? LIMIT 1';

async function bookAll(turn: Turn, db: LocalDb): Promise<number> {
  let steps = 0;
  for (; await db.first(IS_ANY_LEFT, [turn]); steps++)
    await withDbTransaction(async () => {}, { db, label: 'book money' });
  return steps;
}

/**
 * Call it before you read what Sales Reps have collected, or which sales that has paid. There are few of these, so a phone's
 * first page can wait.
 */
export const bookCollections = async (db = sharedDb): Promise<number> =>
  (await bookAll('soon', db)) + (await bookAll('account', db));

/**
 * Call it before you add up any other movements: it resolves when all stand in their table, with the number of steps that
 * took. Each transaction takes a few sales, so that the next customer's gets its turn in between.
 */
export const bookRemainingMoney = async (db = sharedDb): Promise<number> =>
  (await bookAll('soon', db)) + (await bookAll('later', db));
