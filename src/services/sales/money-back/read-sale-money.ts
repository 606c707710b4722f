// What a sale has brought and not given back, from the rows that this device has.
import { withLocalDb } from '#db/connection.ts';
import { listOf, SQL_LIST } from '#db/json-sql.ts';
import { getRow } from '#db/rows.ts';
import type { Row } from '#db/schema/index.ts';
import type { LocalDb } from '#db/types.ts';
import { readBalance } from '#lib/trade/money/account-balance.ts';
import { type MoneyOfSale, moneyOfSale } from '#lib/trade/money/money-back.ts';
import { moneySoFar } from '#lib/trade/money/money-so-far.ts';
import { PAID_LATER } from '#lib/trade/money/payment-methods.ts';
import { clearedDebtCents } from '#lib/trade/money/refunds.ts';
import { mayOweRest } from '#lib/trade/money/tender-at-till.ts';
import { NOTHING_SHORT } from '#lib/trade/orders/short-supply.ts';
import { personName } from '#lib/trade/people/person-name.ts';
import { isWalkInCustomer } from '#lib/trade/people/walk-in.ts';
import { UserError } from '#lib/user-error.ts';
import { sumBy } from '#lib/values.ts';
import { readSaleAccount } from '../allocations/linked-ledger.ts';
import { readOpenOrder } from '../allocations/open-orders.ts';
import { projectSale } from '../projection/projected-sale.ts';
import { standingReturnsOf } from './standing-returns.ts';

/** A marketplace order may have no transaction, and an old sale no row of its own. */
async function readSale(saleId: string, db: LocalDb) {
  const [sale, transaction] = [await getRow('sales', saleId, db), await getRow('transactions', saleId, db)];
  // The sale's own row wins where it exists. If it has no transaction, `rungUp` is built from it,
  // with `buyer_payment_status` standing in as `payment_status` and null for `outcome` and
  // `metadata`, so that the code below finds the same fields either way.
  if (sale)
    return {
      sale,
      rungUp: transaction ?? { ...sale, payment_status: sale.buyer_payment_status, outcome: null, metadata: null },
    };
  if (!transaction) throw new UserError('Sale not found');
  // `projectSale` is spread last, so whatever it sets replaces the defaults of `NOTHING_SHORT`.
  return { sale: { ...NOTHING_SHORT, ...projectSale(transaction, undefined, '') }, rungUp: transaction };
}

async function readTakenBy(
  { visit_id, cashier_id }: Pick<Row<'transactions'>, 'visit_id' | 'cashier_id'>,
  db: LocalDb,
) {
  // Undefined means that no visit was involved; `fromDrawer` and `fromSeller` rely on that to
  // leave the source of the cash unsaid.
  if (!visit_id) return undefined;
  const visit = await getRow('agent_visits', visit_id, db);
  // The visit's agent comes before the cashier, and a fixed name covers a user who can't be found.
  // A sale of a visit must not return undefined here, or it would pass for one rung up in the
  // shop.
  return personName(await getRow('users', visit?.agent_user_id ?? cashier_id ?? '', db)) ?? 'the Sales Rep';
}

/** `ignores`: refunds that are taken back together with the sale. */
export function readSaleMoney(
  saleId: string,
  db?: LocalDb,
  { ignores }: { ignores?: string } = {},
): Promise<MoneyOfSale> {
  return withLocalDb(async (db) => {
    const { sale, rungUp } = await readSale(saleId, db);
    const returns = await standingReturnsOf(saleId, db);
    const account = { ...(await readSaleAccount(saleId, db)), clearedCents: sumBy(returns, clearedDebtCents) };
    const payments = await db.all<Row<'credit_transactions'>>(
      `SELECT * FROM credit_transactions WHERE id IN ${SQL_LIST}`,
      [listOf(account.shares.map((share) => share.credit_transaction_id))],
    );
    const { refunds, ...soFar } = moneySoFar({ sale: rungUp, returns, entries: account.rows });
    // Setting the ignored way to 0 makes the sale's money come out as if those refunds had not
    // been made.
    const money = moneyOfSale({
      ...soFar,
      sale,
      account,
      payments,
      order: await readOpenOrder(saleId, db),
      refunds: refunds.map((refund) => (ignores ? { ...refund, [ignores]: 0 } : refund)),
    });
    const customer = sale.customer_id ? await getRow('customers', sale.customer_id, db) : null;
    const hasAccount = customer !== null && !isWalkInCustomer(customer);
    const { dueCents } = readBalance(customer?.credit_balance_cents, hasAccount);
    // The rest of a part payment is there, though its row may still be on its way.
    const isBooked = hasAccount && mayOweRest(rungUp) && !PAID_LATER.includes(rungUp.payment_method);
    // Adds up what was set to 0 above, so that it can be counted as credited. Two refunds with 300
    // and 200 under `ignores` give 500.
    const undoneCents = ignores ? sumBy(refunds, (refund) => refund[ignores] ?? 0) : 0;
    // The debt of this sale is taken out of the balance only where `money` itself has it on
    // account, not where merely `isBooked` says so. With 900 due and 400 owed for this sale, 500
    // is other debt; without an account entry for it, all 900 is.
    return {
      ...money,
      isOnAccount: money.isOnAccount || isBooked,
      creditedCents: (money.creditedCents ?? 0) + undoneCents,
      balanceCents: hasAccount ? customer.credit_balance_cents : undefined,
      otherDebtCents: Math.max(0, dueCents - (money.isOnAccount ? money.owedCents : 0)),
      takenBy: await readTakenBy(rungUp, db),
    };
  }, db);
}
