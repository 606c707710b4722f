// Cash that left the drawer twice, or that a customer paid twice, because two tills had not heard of each other. Each case
// stays open, on every device, until somebody says that the money came back or writes it off.
import { withLocalDb } from '#db/connection.ts';
import { getRow, updateRow } from '#db/rows.ts';
import type { Row } from '#db/schema/index.ts';
import { PAID_BACK_TWICE } from '#db/schema/index-conditions.ts';
import { withDbTransaction } from '#db/transaction.ts';
import type { LocalDb } from '#db/types.ts';
import { nowIso } from '#lib/time.ts';
import { type PaidTwice, type PaidTwiceEnd, paidTwiceOf, withPaidTwiceClosed } from '#lib/trade/money/paid-twice.ts';
import { personNameSql } from '#lib/trade/people/person-name.ts';
import { UserError } from '#lib/user-error.ts';
import { asRecord, sumBy } from '#lib/values.ts';
import { assertCanMutateOffline } from '#services/auth/session/offline-read-only.ts';
import { queueTransactionChange } from '../transactions/upload.ts';

export interface PaidTwiceCase extends PaidTwice {
  /** Of the return, or of the sale that was voided or of which nothing was found. */
  transactionId: string;
  saleId: string;
  customerName: string | null;
  /** Who handed the cash out, or took it. Earlier cases of a sale tell only of its seller, who may have been somebody else. */
  paidBy: string | null;
}

const WITH_CASES = `SELECT *, (SELECT name FROM customers WHERE id = customer_id) AS customerName,
  (SELECT ${personNameSql('u')} FROM users u WHERE u.id = cashier_id) AS cashierName
  FROM transactions WHERE store_id = ? AND deleted_at IS NULL AND ${PAID_BACK_TWICE}`;

const NAMES = `SELECT id, ${personNameSql('u')} AS name FROM users u WHERE id IN (SELECT value FROM json_each(?))`;

/** The newest first, open and closed. */
export const listPaidTwice = (storeId: string, db?: LocalDb): Promise<PaidTwiceCase[]> =>
  withLocalDb(async (db) => {
    const rows = await db.all<Row<'transactions'> & { customerName: string | null; cashierName: string | null }>(
      WITH_CASES,
      [storeId],
    );
    const people = await db.all<{ id: string; name: string }>(NAMES, [
      JSON.stringify(rows.flatMap(paidTwiceOf).flatMap(({ by, packedBy }) => [by, packedBy])),
    ]);
    const names = new Map(people.map(({ id, name }) => [id, name]));
    const cases = rows.flatMap((row) =>
      paidTwiceOf(row).map((paid) => ({
        ...paid,
        transactionId: row.id,
        saleId: row.total_cents < 0 ? (row.payment_ref ?? '') : row.id,
        customerName: row.customerName,
        packedBy: names.get(paid.packedBy ?? '') ?? null,
        paidBy: names.get(paid.by ?? '') ?? (row.total_cents < 0 ? row.cashierName : null),
      })),
    );
    return cases.sort((a, b) => b.at.localeCompare(a.at));
  }, db);

async function readCases(transactionId: string, byCustomer: boolean): Promise<PaidTwice[]> {
  const row = await getRow('transactions', transactionId);
  return paidTwiceOf(row ?? {}).filter((paid) => paid.byCustomer === byCustomer);
}

const openCents = (cases: readonly PaidTwice[]): number => sumBy(cases, ({ cents, closed }) => (closed ? 0 : cents));

export const openPaidTwiceCents = async (transactionId: string): Promise<number> =>
  openCents(await readCases(transactionId, false));

/** Taken for a sale without being due, and not given back yet. Null where nothing was. */
export async function openNotDueCents(saleId: string): Promise<number | null> {
  const cases = await readCases(saleId, true);
  return cases.length > 0 ? openCents(cases) : null;
}

/** The first to say so decides, on every till. */
export function endPaidTwice({ transactionId, at }: PaidTwiceCase, end: PaidTwiceEnd): Promise<void> {
  const close = async (db: Parameters<typeof queueTransactionChange>[0]) => {
    await assertCanMutateOffline(db);
    const row = await getRow('transactions', transactionId, db);
    const isOpen = row && paidTwiceOf(row).some((paid) => paid.at === at && !paid.closed);
    if (!isOpen) throw new UserError('Somebody has closed this case already.');
    const updated_at = nowIso();
    const closing = { [at]: { closedAt: updated_at, end } };
    const metadata = asRecord(row.metadata);
    const paidTwice = withPaidTwiceClosed(metadata.paidTwice, closing);
    await updateRow('transactions', row.id, { metadata: JSON.stringify({ ...metadata, paidTwice }), updated_at }, db);
    await queueTransactionChange(db, { ...row, updated_at }, { metadata: JSON.stringify({ paidTwice: closing }) });
  };
  return withDbTransaction(close, { label: `endPaidTwice:${transactionId}` });
}
