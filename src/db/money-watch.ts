import { MONEY_TRIGGERS_SQL, watchMoneySql } from '#lib/trade/money/money-book.ts';
import type { LocalDb } from './types.ts';

/** Whatever moves money is noticed from now on. Call it when the file is opened, and when a table took another's place. */
export async function watchMoney(db: LocalDb): Promise<void> {
  const found = await db.all<{ name: string }>(MONEY_TRIGGERS_SQL);
  const sql = watchMoneySql(found.map(({ name }) => name));
  if (sql) await db.exec(sql);
}
