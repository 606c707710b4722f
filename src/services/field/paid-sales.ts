import type { LocalDb } from '#db/types.ts';
import type { Asked } from '#lib/trade/field/dated-money-sql.ts';
import { type AccountRow, paidBy } from '#lib/trade/field/paid-by.ts';
import { accountsSql, busyAccountsSql } from '#lib/trade/field/takings-sql.ts';
import { chunk } from '#lib/values.ts';

/** A sale waits no longer than it takes to read these. */
const ACCOUNTS_AT_ONCE = 25;

/** What `takingsSql` binds: which money on accounts has paid which van sale, from `start` on. `params` are those of `asked`. */
export async function readPaidSales(
  db: LocalDb,
  asked: Asked,
  params: (string | null)[],
  start: string,
  end?: string,
): Promise<string> {
  const paid: ReturnType<typeof paidBy> = [];
  for (const some of chunk(await db.all(busyAccountsSql(asked), params), ACCOUNTS_AT_ONCE))
    paid.push(...paidBy(await db.all<AccountRow>(accountsSql('?1'), [JSON.stringify(some)]), start, end));
  return JSON.stringify(paid);
}
