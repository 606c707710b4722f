// A void as the till makes it: the sale, its stock, its money and the customer's account in one transaction.
import { withLocalDb } from '#db/connection.ts';
import { getRow } from '#db/rows.ts';
import type { Row } from '#db/schema/index.ts';
import { withDbTransaction } from '#db/transaction.ts';
import type { LocalDb } from '#db/types.ts';
import { nonNegativeCents } from '#lib/money.ts';
import { isBeyondSale, isCausedBy } from '#lib/trade/money/ledger-cause.ts';
import { cancelCreditIdForSale, keptFromVoidIdForSale } from '#lib/trade/money/ledger-ids.ts';
import { isBookingDebit } from '#lib/trade/money/ledger-rows.ts';
import {
  type MoneyBack,
  type MoneyOfSale,
  moneyBack,
  type SaleMoney,
  type VoidOnAccount,
  voidOnAccount,
} from '#lib/trade/money/money-back.ts';
import { PAID_LATER } from '#lib/trade/money/payment-methods.ts';
import { refundsOf } from '#lib/trade/money/refunds.ts';
import { tenderAtTill } from '#lib/trade/money/tender-at-till.ts';
import { CALLED_OFF_MESSAGE, CANCELLED } from '#lib/trade/orders/called-off.ts';
import { UserError } from '#lib/user-error.ts';
import { asRecord, isEqual } from '#lib/values.ts';
import { accountHolderId } from '#services/customers/account-holder.ts';
import { setAllocationsStatusForCreditTransaction } from '#services/customers/ledger/allocation-status.ts';
import { type VoidLedgerReversal, voidCustomerTransaction } from '#services/customers/ledger/purchases.ts';
import { readSaleAccount, type SaleAccount } from '../allocations/linked-ledger.ts';
import { refreshSalePaidStateForAllocations } from '../allocations/paid-state.ts';
import { keepSpentCredit } from '../money-back/keep-spent-credit.ts';
import { OtherMoneyBack } from '../money-back/other-money-back.ts';
import { readSaleMoney } from '../money-back/read-sale-money.ts';
import { standingReturnsOf } from '../money-back/standing-returns.ts';
import { type CashFrom, fromSeller } from '../money-back/words.ts';
import { creditAppliedCentsFromMetadata } from '../part-paid.ts';
import { takeStoreCreditBack } from '../returns/compensate.ts';
import { type RefundTender, refundsBy, resolveRefundTender } from '../returns/refund-tender.ts';
import { loadReturnableSale, quoteBasisOf } from '../returns/returned-so-far.ts';
import { normalizeSaleSnapshot } from '../returns/snapshot.ts';
import { MADE_UP_VERSION, STILL_ARRIVING } from '../transactions/stored-sale.ts';
import { assertNotVoided, voidTransaction } from '../transactions/void-sale.ts';

type Sale = Row<'transactions'>;

export interface VoidMoney extends VoidOnAccount {
  tender: RefundTender;
  /** What earlier returns have paid back already. */
  refundedCents: number;
  otherDebtCents?: number;
  cashFrom?: CashFrom;
}

/** For a sale of another till whose ledger rows have not arrived here yet. */
function debtByTender(sale: Sale): number {
  const { creditCents, moneyCents } = tenderAtTill(sale);
  return sale.total_cents - creditCents - moneyCents;
}

/** What the customer gave above the total, as the sale itself tells. */
function givenBeyond({ metadata }: Sale) {
  const { debtCleared, creditDeposit } = asRecord(metadata);
  return { clearedCents: nonNegativeCents(debtCleared), keptCents: nonNegativeCents(creditDeposit) };
}

/** The void takes it off the account, so it is handed back also where its ledger rows have not arrived here yet. */
function withGivenBeyond(money: MoneyOfSale, sale: Sale, rows: SaleAccount['rows']): MoneyOfSale {
  const { clearedCents, keptCents } = givenBeyond(sale);
  const cleared = rows.some((row) => isCausedBy(row, 'debts_cleared')) ? 0 : clearedCents;
  const kept = rows.some((row) => isCausedBy(row, 'change_kept')) ? 0 : keptCents;
  const { beyondCents, clearedDebtCents = 0, creditedCents = 0, balanceCents, otherDebtCents = 0 } = money;
  return {
    ...money,
    beyondCents: beyondCents + cleared + kept,
    clearedDebtCents: clearedDebtCents + cleared,
    creditedCents: creditedCents + kept,
    balanceCents: balanceCents === undefined ? undefined : balanceCents - cleared - kept,
    otherDebtCents: Math.max(0, otherDebtCents - cleared - kept),
  };
}

/** A return to store credit is taken back with the sale, and a void on any till gives that part back itself. */
async function readVoid(db: LocalDb, sale: Sale, { rows }: SaleAccount) {
  const hasAccount = Boolean(await accountHolderId(sale.customer_id, db));
  const known = await readSaleMoney(sale.id, db, { ignores: 'store_credit' });
  const money = hasAccount ? withGivenBeyond(known, sale, rows) : known;
  const back = moneyBack(money, 'void');
  if (!hasAccount || rows.some(isBookingDebit)) return { money, back, hasAccount };
  // Neither the ledger nor the sale tells yet how much of it went on the account.
  if (sale.version === MADE_UP_VERSION) throw new UserError(STILL_ARRIVING);
  const owed = debtByTender(sale);
  const cash = PAID_LATER.includes(sale.payment_method) ? 0 : back.cash;
  return { money, back: { ...back, owed, cash }, hasAccount };
}

async function tenderOf(db: LocalDb, sale: Sale, money: MoneyOfSale, back: MoneyBack): Promise<RefundTender> {
  const detail = await loadReturnableSale(sale.store_id, sale.id, db);
  if (!detail) throw new UserError('Transaction not found');
  return resolveRefundTender({ sale: normalizeSaleSnapshot(quoteBasisOf(detail, money).sale), back });
}

/** Its debts are asked of the sale, not of the ledger, where those that wait in Review at one till are one debt at others. */
function reversalOf(sale: Sale, money: SaleMoney, back: MoneyBack): VoidLedgerReversal {
  const onAccount = back.owed + back.store_credit;
  const creditApplied = Math.min(creditAppliedCentsFromMetadata(sale.metadata), onAccount);
  return {
    saleId: sale.id,
    newCredit: onAccount - creditApplied,
    // As much as is handed back: the sale may not tell of it yet where its payments have arrived.
    debtCleared: money.beyondCents,
    creditApplied,
  };
}

/** What was given beyond the sale's total paid older orders. It goes back too, so these are owed again. */
async function reopenDebts(db: LocalDb, { id, store_id }: Sale, { rows }: SaleAccount): Promise<void> {
  for (const payment of rows.filter(isBeyondSale)) {
    const saleIds = await setAllocationsStatusForCreditTransaction(payment.id, 'reversed', store_id, db, id);
    await refreshSalePaidStateForAllocations(store_id, saleIds, db);
  }
}

async function planVoid(db: LocalDb, sale: Sale) {
  const account = await readSaleAccount(sale.id, db);
  const { money, back, hasAccount } = await readVoid(db, sale, account);
  const returns = await standingReturnsOf(sale.id, db);
  const tender = await tenderOf(db, sale, money, back);
  return {
    answer: {
      ...voidOnAccount(money, back),
      refundedCents: money.refundedCents,
      otherDebtCents: money.otherDebtCents,
      cashFrom: fromSeller(money),
      tender,
    } satisfies VoidMoney,
    // What is kept of the cash comes back in by a payment.
    refundedBy: refundsBy(tender, back),
    reversal: hasAccount ? reversalOf(sale, money, back) : { saleId: sale.id },
    credited: returns.filter((row) => refundsOf(row).store_credit),
    account,
  };
}

/** What a void would give back, for the question before it. Null for a sale that is not here. */
export const previewVoid = (saleId: string): Promise<VoidMoney | null> =>
  withLocalDb(async (db) => {
    const sale = await getRow('transactions', saleId, db);
    return sale && (await planVoid(db, sale)).answer;
  });

/** Answers how the money goes back. `shown`: what whoever decides has read about it. */
export function voidSaleWithAccount(saleId: string, shown?: VoidMoney): Promise<VoidMoney> {
  const work = async (db: LocalDb) => {
    // The cloud gives back the money and stock of a cancelled order; a void on top would do so again.
    const credit = await getRow('credit_transactions', cancelCreditIdForSale(saleId), db);
    const isCancelled =
      CANCELLED.includes((await getRow('sales', saleId, db))?.lifecycle_status) ||
      // Anybody who knows the sale can use this id for a payment.
      (credit?.type === 'adjustment' && credit.transaction_id === saleId);
    if (isCancelled) throw new UserError(CALLED_OFF_MESSAGE);
    const sale = await getRow('transactions', saleId, db);
    if (!sale) throw new UserError('Transaction not found');
    // Before the sums: what is left to give back is another one by now, and nobody may hand it out.
    assertNotVoided(sale);
    const { answer, refundedBy, reversal, credited, account } = await planVoid(db, sale);
    const { refundedCents, keptCents, spentCents } = answer;
    if (shown && !isEqual(shown, answer)) throw new OtherMoneyBack(answer);
    await voidTransaction(saleId, undefined, db, { refundedCents, refundedBy, keptCents, spentCents });
    if (!sale.customer_id) return answer;
    const why = { cause: 'sale_voided', notes: 'Void: Revert store credit of a return', voidOf: saleId } as const;
    for (const row of credited) await takeStoreCreditBack(db, row, why);
    await voidCustomerTransaction(sale.customer_id, sale.store_id, sale.total_cents, reversal, db);
    await reopenDebts(db, sale, account);
    await keepSpentCredit(db, sale, keptFromVoidIdForSale(saleId), keptCents);
    return answer;
  };
  return withDbTransaction(work, { label: `voidSaleWithAccount:${saleId}` });
}
