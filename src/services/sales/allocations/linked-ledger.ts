// All that the customer's account says about one sale: its ledger rows, the shares of payments, and store credit.
import { withLocalDb } from '#db/connection.ts';
import { queryInChunks } from '#db/in-chunks.ts';
import { listOf, SQL_LIST } from '#db/json-sql.ts';
import type { Row } from '#db/schema/index.ts';
import type { LocalDb } from '#db/types.ts';
import { attempt } from '#lib/attempt.ts';
import { wholeCents } from '#lib/money.ts';
import {
  creditRowBalanceAmount,
  type LedgerEntry,
  linkedLedgerBalanceCentsFromRows,
} from '#lib/trade/money/ledger-rows.ts';
import { PAYMENT_ENTRIES } from '#lib/trade/money/payment-methods.ts';
import { centsWithStatus, rowsWithoutShares } from '#lib/trade/orders/open-orders.ts';
import { sumBy } from '#lib/values.ts';

/** A sale at the till waits behind whatever statement is running. */
export const SALES_AT_ONCE = 2000;

export interface SaleLinkedLedger {
  rows: LedgerEntry[];
  /** Money that has reached the sale. A payment that is both linked and allocated counts once. */
  collectedCents: number;
  balanceCents: number;
  /** Store credit, and shares of payments that are not among `rows`. */
  allocatedOutsideLedgerCents: number;
  creditSettledCents: number;
}

export type LinkedLedgers = ReadonlyMap<string, SaleLinkedLedger>;

/** The live rows of one sale, shares of every status. */
export interface SaleAccount {
  rows: Row<'credit_transactions'>[];
  shares: Row<'payment_allocations'>[];
  credits: Row<'use_credit_allocations'>[];
}

export const distinctIds = (ids: Iterable<string | null | undefined>): string[] =>
  [...new Set(ids)].filter((id): id is string => Boolean(id));

export const linkedCollectionCentsFromRows = (rows: readonly LedgerEntry[] = []): number =>
  sumBy(rows, (row) => (PAYMENT_ENTRIES.includes(row.type) ? Math.abs(wholeCents(creditRowBalanceAmount(row))) : 0));

/** Any number of sales in three statements. Returns a lookup that answers for every id. */
export function readSaleAccounts(saleIds: readonly string[], db?: LocalDb): Promise<(saleId: string) => SaleAccount> {
  return withLocalDb(async (db) => {
    const read = async <T>(table: string, column: keyof T & string) => {
      const sql = `SELECT * FROM ${table} WHERE ${column} IN ${SQL_LIST} AND deleted_at IS NULL`;
      return Map.groupBy(await db.all<T>(sql, [listOf(saleIds)]), (row): unknown => row[column]);
    };
    const rows = await read<Row<'credit_transactions'>>('credit_transactions', 'transaction_id');
    const shares = await read<Row<'payment_allocations'>>('payment_allocations', 'sale_id');
    const credits = await read<Row<'use_credit_allocations'>>('use_credit_allocations', 'sale_id');
    return (id: string) => ({ rows: rows.get(id) ?? [], shares: shares.get(id) ?? [], credits: credits.get(id) ?? [] });
  }, db);
}

export const readSaleAccount = async (saleId: string, db?: LocalDb): Promise<SaleAccount> =>
  (await readSaleAccounts([saleId], db))(saleId);

function linkedLedgerOf(account: SaleAccount): SaleLinkedLedger {
  const { rows, shares, credits } = account;
  const creditSettledCents = centsWithStatus(credits, 'applied');
  const outside = shares.filter((share) => !rows.some((row) => row.id === share.credit_transaction_id));
  return {
    rows,
    collectedCents: centsWithStatus(shares, 'applied') + linkedCollectionCentsFromRows(rowsWithoutShares(account)),
    balanceCents: linkedLedgerBalanceCentsFromRows(rows),
    allocatedOutsideLedgerCents: creditSettledCents + centsWithStatus(outside, 'applied'),
    creditSettledCents,
  };
}

/** For lists, so it never fails. A sale that the account knows nothing of is absent. */
export async function loadSaleLinkedLedgerBySale(
  saleIds: Iterable<string | null | undefined>,
  db?: LocalDb,
): Promise<Map<string, SaleLinkedLedger>> {
  const ids = distinctIds(saleIds);
  if (ids.length === 0) return new Map();
  const read = async (part: string[]) => {
    const accountOf = await readSaleAccounts(part, db);
    return part.map((id) => [id, linkedLedgerOf(accountOf(id))] as const);
  };
  const ledgers = await attempt('[delivery-sale] Could not read linked ledger rows', () =>
    queryInChunks(ids, read, SALES_AT_ONCE),
  );
  return new Map(ledgers?.filter(([, of]) => of.rows.length + of.collectedCents + of.creditSettledCents > 0));
}
