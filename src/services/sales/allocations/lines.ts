// How one payment is split over what a customer owes. These rules store nothing.
import { dollarsToCents, nonNegativeCents, plainAmount, wholeCents } from '#lib/money.ts';
import { firstNumber, firstText, sumBy } from '#lib/values.ts';
import { EARLIER_BALANCE_LINE_ID } from '#services/outbox/placeholder-ids.ts';

export { EARLIER_BALANCE_LINE_ID };

export interface AllocationLine {
  saleId: string;
  amountCents: number;
}

export interface UnpaidOrder {
  saleId: string;
  remainingCents: number;
}

/**
 * A sale that is missing here counts as not ticked, just like one held as false.
 */
type Selection = Record<string, boolean>;

export const isEarlierBalanceLineId = (id: string | null | undefined): boolean =>
  firstText(id) === EARLIER_BALANCE_LINE_ID;

/** Trimmed and rounded, without the lines that name no sale or pay nothing. */
export const payingLines = (lines: readonly AllocationLine[] = []): AllocationLine[] =>
  lines
    .map((line) => ({ saleId: firstText(line.saleId) ?? '', amountCents: wholeCents(line.amountCents) }))
    .filter((line) => line.saleId && line.amountCents > 0);

/**
 * Adds the lines as they stand after rounding, whereas sumLines puts each amount through
 * nonNegativeCents first.
 */
export const sumAllocationLineCents = (lines: readonly AllocationLine[]): number =>
  sumBy(lines, (line) => wholeCents(line.amountCents));

export const sumLines = (lines: readonly AllocationLine[]): number =>
  sumBy(lines, (line) => nonNegativeCents(line.amountCents));

export const totalUnpaidOrderRemainingCents = (orders: readonly UnpaidOrder[]): number =>
  sumBy(orders, (order) => nonNegativeCents(order.remainingCents));

/** Hands out `cents` bit by bit: each call gets what it asks for, or what is left. */
function purse(cents: number): (wanted: number) => number {
  // Every call of the returned function draws on this one balance, so the order of the calls
  // decides who is paid. A purse of 50 that is asked for 30, 30 and 10 gives 30, 20 and 0.
  let left = nonNegativeCents(cents);
  return (wanted) => {
    // A negative wish counts as zero. Otherwise it would raise what is left and hand later callers
    // money that the payment does not hold.
    const given = Math.min(left, nonNegativeCents(wanted));
    left -= given;
    return given;
  };
}

/** `orders` come oldest first. Money that is left after the last gets no line. */
export function buildOldestFirstAllocationLines(
  orders: readonly UnpaidOrder[],
  paymentCents: number,
  options: { prioritizeSaleId?: string | null } = {},
): AllocationLine[] {
  const firstId = firstText(options.prioritizeSaleId);
  const first = orders.find((order) => order.saleId === firstId);
  // The prioritized sale moves to the front and the others keep their order. An id that is not
  // among the orders changes nothing. Of 50, with 40 owed on A, 30 on the newer B and B
  // prioritized: 30 go to B and 20 to A.
  const queue = first ? [first, ...orders.filter((order) => order.saleId !== firstId)] : orders;
  const take = purse(paymentCents);
  // The map must run in queue order, because each take lowers what the next order can get. Orders
  // that the money did not reach come out at zero and are dropped by payingLines.
  return payingLines(queue.map(({ saleId, remainingCents }) => ({ saleId, amountCents: take(remainingCents) })));
}

/** What the payer has not chosen an order for pays the oldest. Of 50, with 20 on a newer order: 30 on the oldest. */
export function withRestOnOldest(
  chosen: readonly AllocationLine[],
  orders: readonly UnpaidOrder[],
  paymentCents: number,
): AllocationLine[] {
  // Holds one amount per sale, so `chosen` should name each sale once.
  const chosenFor = new Map(chosen.map((line) => [line.saleId, line.amountCents]));
  // What was chosen for an order no longer counts as open, so the rest cannot fill the same cents
  // twice. If more was chosen than is owed, the figure goes negative and the order takes nothing
  // further.
  const unpaid = orders.map(({ saleId, remainingCents }) => ({
    saleId,
    remainingCents: remainingCents - (chosenFor.get(saleId) ?? 0),
  }));
  // When the chosen lines already use up the payment or exceed it, the purse starts at zero and
  // there is no rest to place.
  const rest = buildOldestFirstAllocationLines(unpaid, paymentCents - sumLines(chosen));
  const restFor = new Map(rest.map((line) => [line.saleId, line.amountCents]));
  // The rest may land on an order that was also chosen. It is added to that line, because
  // validateAllocationLines refuses a sale that appears twice. With 20 chosen on the oldest order,
  // which owes 60, and a payment of 50, that one line becomes 50.
  return [
    ...chosen.map((line) => ({ ...line, amountCents: line.amountCents + (restFor.get(line.saleId) ?? 0) })),
    ...rest.filter((line) => !chosenFor.has(line.saleId)),
  ];
}

/** Store credit pays each line first, money the rest. */
export function splitCreditAndMoneyLines(input: {
  useCredit: boolean;
  creditBudgetCents: number;
  moneyCents: number;
  lines: readonly AllocationLine[];
}): { creditLines: AllocationLine[]; moneyLines: AllocationLine[] } {
  // Two purses run side by side over the same lines. With credit of 30, money of 50 and lines of
  // 20 and 40, the first line takes 20 credit, the second 10 credit and 30 money, and 20 of the
  // money ends up in no line.
  const takeCredit = purse(input.useCredit ? input.creditBudgetCents : 0);
  const takeMoney = purse(input.moneyCents);
  const shares = payingLines(input.lines).map(({ saleId, amountCents }) => {
    const credit = takeCredit(amountCents);
    return { saleId, credit, money: takeMoney(amountCents - credit) };
  });
  // A line that credit covers in full has a money share of zero, so it appears among the credit
  // lines alone.
  return {
    creditLines: payingLines(shares.map(({ saleId, credit }) => ({ saleId, amountCents: credit }))),
    moneyLines: payingLines(shares.map(({ saleId, money }) => ({ saleId, amountCents: money }))),
  };
}

export function validateAllocationLines(input: {
  paymentCents: number;
  lines: readonly AllocationLine[];
  remainingBySaleId: ReadonlyMap<string, number>;
}): { ok: true } | { ok: false; message: string } {
  const payment = wholeCents(input.paymentCents);
  if (payment <= 0) return { ok: false, message: 'Enter a valid payment amount' };
  // Lines that pay nothing are gone before the checks, so an empty second line for a sale does not
  // count as a duplicate.
  const lines = payingLines(input.lines);
  const seen = new Set<string>();
  for (const { saleId, amountCents } of lines) {
    if (seen.has(saleId)) return { ok: false, message: 'Each line can only appear once' };
    seen.add(saleId);
    if (amountCents > wholeCents(input.remainingBySaleId.get(saleId))) {
      return { ok: false, message: 'An amount exceeds that line’s remaining balance' };
    }
  }
  // Only too much is refused. Lines of 60 against a payment of 100 pass, and the other 40 stay
  // unallocated.
  return sumLines(lines) > payment
    ? { ok: false, message: 'Allocated total exceeds the payment amount' }
    : { ok: true };
}

/** The lines as the picker holds them: ticks, and amounts as they are typed. */
export function allocationStateFromLines(lines: readonly AllocationLine[]) {
  const paying = payingLines(lines);
  return {
    selected: Object.fromEntries(paying.map(({ saleId }) => [saleId, true])) as Selection,
    amounts: Object.fromEntries(paying.map(({ saleId, amountCents }) => [saleId, plainAmount(amountCents)])),
  };
}

/**
 * Strips all but digits and points before reading the number, so "1,200.50" is read as 1200.50.
 * Text without a digit counts as zero.
 */
const typedCents = (text = ''): number => dollarsToCents(firstNumber(text.replace(/[^\d.]/g, '')) ?? 0);

/**
 * The way back from allocationStateFromLines. The lines follow the order of `orders`, and a ticked
 * sale that is not among them yields no line. An amount typed for an order that is not ticked
 * counts as zero and drops out.
 */
export const linesFromAllocationState = (
  orders: readonly { saleId: string }[],
  selected: Selection,
  amounts: Record<string, string>,
): AllocationLine[] =>
  payingLines(
    orders.map(({ saleId }) => ({ saleId, amountCents: selected[saleId] ? typedCents(amounts[saleId]) : 0 })),
  );

/**
 * A payment of zero is never exhausted, so orders can be ticked before an amount has been entered.
 */
export const isAllocationPaymentExhausted = (paymentCents: number, allocatedCents: number): boolean =>
  wholeCents(paymentCents) > 0 && wholeCents(allocatedCents) >= wholeCents(paymentCents);

/**
 * A ticked order can be unticked even when the payment is used up; otherwise there would be no way
 * to move the money to another order.
 */
export const canToggleAllocationOrder = (line: {
  isSelected: boolean;
  paymentCents: number;
  allocatedCents: number;
}): boolean => line.isSelected || !isAllocationPaymentExhausted(line.paymentCents, line.allocatedCents);

/**
 * Returns a new object for a change and the same `selected` when the tick is refused. With 5000 of
 * 5000 allocated, a further order stays unticked, while one that is ticked can still be cleared.
 */
export function applyAllocationToggle(
  selected: Selection,
  saleId: string,
  paymentCents: number,
  allocatedCents: number,
): Selection {
  const isSelected = selected[saleId] === true;
  const allowed = canToggleAllocationOrder({ isSelected, paymentCents, allocatedCents });
  return allowed ? { ...selected, [saleId]: !isSelected } : selected;
}
