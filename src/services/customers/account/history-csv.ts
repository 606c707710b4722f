// A customer's whole account as a spreadsheet, oldest first.
import { csvCell, withByteOrderMark } from '#lib/csv.ts';
import { plainAmount, wholeCents } from '#lib/money.ts';
import { parseTimeMs, toIso } from '#lib/time.ts';
import { creditRowBalanceAmount } from '#lib/trade/money/ledger-rows.ts';
import { orderNumber } from '#lib/trade/orders/order-reference.ts';
import { firstText } from '#lib/values.ts';
import { parseChequeDetails } from '../cheques/details.ts';
import { salesCountLabel } from '../collecting/payment-rules.ts';
import type { UseCreditHistoryGroup } from '../ledger/use-credit-history.ts';
import type { CreditTransaction } from '../types.ts';
import { accountHistoryFieldMark, entryDetails, getCreditTypeLabel, resolveCreditOrderId } from './ledger-view.ts';

/**
 * The first eight characters without hyphens: `7c02e4a1-1557-...` gives `7C02E4A1`. It is a short
 * label for people, so two ids could share one.
 */
export const formatCustomerDirectoryId = (id: string): string => id.replaceAll('-', '').slice(0, 8).toUpperCase();

export const USED_CREDIT_LABEL = 'Used store credit';

export const usedCreditNote = (saleCount: number): string =>
  `Paid ${salesCountLabel(saleCount)}. Store credit. Not money in.`;

export function creditHistoryDownloadFileName(customerName: string, customerId: string): string {
  // NFKD splits "é" into "e" and a combining accent, which the first `replace` removes; without it
  // the letter would turn into a hyphen. A name with no Latin letters or digits ends up empty, and
  // its hyphen is then left out too.
  const name = customerName
    .normalize('NFKD')
    .replace(/[\u0300-\u036f]/g, '')
    .toLowerCase()
    .replace(/[^a-z0-9]+/g, '-')
    .replace(/^-|-$/g, '')
    .slice(0, 40);
  return `credit-history-${name && `${name}-`}${formatCustomerDirectoryId(customerId)}.csv`;
}

const major = (cents: number): string => plainAmount(wholeCents(cents));

/**
 * Gives the eight cells that follow the date. Their order must match the heading line in
 * `buildCustomerCreditHistoryCsv` and the used-credit rows there, so a new column goes into all
 * three. Amount is without sign, while the effect on the debt keeps its own: a payment of 12.50
 * has the effect -12.50.
 */
function ledgerCells(row: CreditTransaction, numberOf: (saleId: string) => string) {
  const [orderId, cheque] = [resolveCreditOrderId(row), parseChequeDetails(row.cheque_details)];
  return [
    getCreditTypeLabel(row.type, cheque),
    major(Math.abs(row.amount_cents)),
    major(creditRowBalanceAmount(row)),
    entryDetails(row),
    orderId && numberOf(orderId),
    accountHistoryFieldMark(row),
    firstText(cheque?.cheque_number),
    cheque?.status,
  ];
}

export function buildCustomerCreditHistoryCsv(account: {
  customerName: string;
  customerId: string;
  creditBalanceCents: number;
  transactions: readonly CreditTransaction[];
  useCreditGroups: readonly UseCreditHistoryGroup[];
  numberOf?: (saleId: string) => string;
}): string {
  // Without `numberOf` the order number is derived from the sale's id alone.
  const numberOf = account.numberOf ?? ((saleId: string) => orderNumber(saleId, null));
  const records = [
    // They come newest first: a sale stands before the cheque that it was paid with.
    ...account.transactions.toReversed().map((row) => ({ at: row.created_at, cells: ledgerCells(row, numberOf) })),
    ...account.useCreditGroups.map(({ createdAt, amountCents, saleCount }) => ({
      at: createdAt,
      cells: [USED_CREDIT_LABEL, major(Math.abs(amountCents)), '0.00', usedCreditNote(saleCount), '', '', '', ''],
    })),
  ]
    .map(({ at, cells }) => {
      // Times are brought to one ISO form because the sort compares them as text. One that cannot
      // be parsed is kept as it stands. Rows of equal time keep their places, so the reversal
      // above still decides between them.
      const ms = parseTimeMs(at);
      return { date: ms === null ? at : toIso(ms), cells };
    })
    .sort((a, b) => a.date.localeCompare(b.date));
  // One signed balance fills two lines, and at most one is above zero: -1234 gives Due 0.00 and
  // Store credit 12.34.
  const lines = [
    `Customer,${csvCell(account.customerName)}`,
    `Customer ID,${formatCustomerDirectoryId(account.customerId)}`,
    `Due,${major(Math.max(0, account.creditBalanceCents))}`,
    `Store credit,${major(Math.max(0, -account.creditBalanceCents))}`,
    '',
    'Date,Type,Amount,Effect on due,Notes,Order ID,Field,Cheque number,Cheque status',
    ...records.map(({ date, cells }) => [date, ...cells].map(csvCell).join(',')),
  ];
  return withByteOrderMark(`${lines.join('\n')}\n`);
}
