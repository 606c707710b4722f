// The arithmetic of the cash step. All amounts are cents.
import { formatCurrency, getCurrencySymbol } from '#lib/money.ts';
import { dotted } from '#lib/values.ts';

interface CashSale {
  chargeCents: number;
  creditApplied: number;
  /** What the customer owed before this sale. */
  owedCents: number;
  /** Of that, what a cheque is to pay once it clears. */
  awaitingCents?: number;
}

export interface CashEntry {
  amountReceived: number;
  /** What is left over pays earlier debt. */
  clearDebt: boolean;
  /** What is left after that stays on the account. */
  changeToCredit: boolean;
  balanceByCheque: boolean;
}

export interface CashResult extends Omit<CashEntry, 'clearDebt'> {
  change: number;
  creditApplied: number;
  /** Of a part payment the debt that remains, else the change that stays on the account. */
  newCredit: number;
  debtCleared: number;
}

export function settleCash({ chargeCents, creditApplied, owedCents }: CashSale, entry: CashEntry): CashResult {
  const { amountReceived } = entry;
  const over = amountReceived + creditApplied - chargeCents;
  const debtCleared = entry.clearDebt ? Math.min(Math.max(0, over), owedCents) : 0;
  const left = Math.max(0, over - debtCleared);
  const changeToCredit = entry.changeToCredit && left > 0;
  return {
    amountReceived,
    creditApplied,
    debtCleared,
    changeToCredit,
    change: changeToCredit ? 0 : left,
    newCredit: changeToCredit ? left : Math.max(0, -over),
    balanceByCheque: entry.balanceByCheque && over < 0,
  };
}

/** Whoever takes that money in cash takes it twice, once the cheque clears. */
export const waitsOnCheque = ({ owedCents, awaitingCents = 0 }: CashSale, currency: string): string | null =>
  awaitingCents > 0 ? `${formatCurrency(Math.min(awaitingCents, owedCents), currency)} of it waits on a cheque` : null;

const MOST_CHANGE = 100_000_00;

/** Catches a barcode from a scanner too slow to be detected by its speed, such as a wireless one at long range. */
export const looksLikeBarcode = (sale: CashSale, amountReceived: number): boolean =>
  amountReceived - sale.chargeCents - sale.owedCents > MOST_CHANGE;

export interface QuickAmount {
  kind: 'exact' | 'notes' | 'use_credit' | 'clear_debt';
  amount: number;
  label: string;
  description?: string;
}

export const quickAmountKey = ({ kind, amount }: QuickAmount): string => `${kind}:${amount}`;

const NOTES = [10, 20, 50, 100, 200];
const ROUNDED_AMOUNTS = 3;

/** What the sum comes to in notes of one size: the nearest few, each named by the largest note that makes it. */
function inNotes(due: number, currency: string): QuickAmount[] {
  const largestNote = new Map(NOTES.map((note) => [Math.ceil(due / (note * 100)) * note * 100, note]));
  return [...largestNote]
    .filter(([amount]) => amount > due)
    .toSorted(([a], [b]) => a - b)
    .slice(0, ROUNDED_AMOUNTS)
    .map(([amount, note]) => ({
      kind: 'notes',
      amount,
      label: `${getCurrencySymbol(currency)}${note} ${amount === note * 100 ? 'note' : 'notes'}`,
    }));
}

/** The first is always what is due. `usableCredit` is the most store credit that this sale can take. */
export function quickAmounts(sale: CashSale, usableCredit: number, currency: string): QuickAmount[] {
  const due = sale.chargeCents - sale.creditApplied;
  const withCredit: QuickAmount = {
    kind: 'use_credit',
    amount: sale.chargeCents - usableCredit,
    label: 'After store credit',
    description: `${formatCurrency(usableCredit, currency)} from the account`,
  };
  const withDebt: QuickAmount = {
    kind: 'clear_debt',
    amount: due + sale.owedCents,
    label: 'Clear debt too',
    description: dotted(`Owes ${formatCurrency(sale.owedCents, currency)}`, waitsOnCheque(sale, currency)),
  };
  return [
    usableCredit > 0 && sale.creditApplied === usableCredit
      ? withCredit
      : { kind: 'exact', amount: due, label: 'Exact' },
    ...inNotes(due, currency),
    ...(sale.creditApplied < usableCredit ? [withCredit] : []),
    ...(sale.owedCents > 0 ? [withDebt] : []),
  ];
}
