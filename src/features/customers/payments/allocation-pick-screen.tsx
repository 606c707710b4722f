/*
 * Splits a payment, with any store credit beside it, over a customer's unpaid orders and hands the
 * resulting lines to the host. Until the first edit the ticks and amounts are worked out from the
 * orders on each render; after it the edited state replaces them. The lines, the total, the locks
 * and the host's description all derive from that one state. Confirming checks the lines, holds
 * the list of orders still, and then waits for the host to save.
 */
import { useState } from 'react';
import { flushSync } from 'react-dom';
import { useLocalQuery } from '#features/shared/use-local-query.ts';
import { formatCurrency } from '#lib/money.ts';
import { UNREADABLE } from '#lib/typed-number.ts';
import { errorMessage } from '#lib/values.ts';
import { showErrorToast, showWarningToast } from '#platform/toast.ts';
import { listUnpaidCustomerOrders } from '#services/sales/allocations/debt-lines.ts';
import {
  type AllocationLine,
  allocationStateFromLines,
  applyAllocationToggle,
  buildOldestFirstAllocationLines,
  canToggleAllocationOrder,
  linesFromAllocationState,
  sumAllocationLineCents,
  validateAllocationLines,
} from '#services/sales/allocations/lines.ts';
import { Banner, Button, LoadState, Sheet, Stack, useAction } from '#ui/index.ts';
import { AllocationCard, WaitingCard } from './allocation-cards.tsx';

interface PickScreenProps {
  storeId: string;
  customerId: string;
  currencyCode: string;
  paymentCents: number;
  /** The money counts only once it has, as that of a cheque. */
  clearsLater: boolean;
  /** Store credit that pays beside the money. */
  creditBudgetCents?: number;
  /** Ticked before the oldest: the order that the payment was started from. */
  firstSaleId?: string;
  /** What recording these lines would do, in a sentence. `inFull` when nothing stays owed on their orders. */
  describe(lines: AllocationLine[], inFull: boolean): string;
  /** The step is busy until this settles, and shows what it throws. */
  onConfirm(lines: AllocationLine[]): unknown;
  onBack(): void;
}

/** Which orders a payment pays. It opens with the oldest ticked. */
export function PaymentAllocationPickScreen(props: PickScreenProps) {
  const { storeId, customerId, currencyCode, paymentCents, creditBudgetCents = 0 } = props;
  const includeCoveredForCredit = creditBudgetCents > 0;
  // A second attempt to save must find the orders as the first did.
  const [isTried, setTried] = useState(false);
  const debt = useLocalQuery(
    (db) => listUnpaidCustomerOrders(storeId, customerId, { includeWaiting: true, includeCoveredForCredit }, db),
    [storeId, customerId, includeCoveredForCredit],
    { once: isTried },
  );
  // Waiting debts are read so that they can be shown, but they are left out here and so take no
  // part in the split or the totals.
  const orders = debt.data?.filter((line) => line.pickable) ?? [];
  const available = paymentCents + creditBudgetCents;
  const [edited, setEdited] = useState<ReturnType<typeof allocationStateFromLines>>();
  const isFirst = ({ saleId }: { saleId: string }) => saleId === props.firstSaleId;
  // The order the payment was started from is served first, and the others get what remains. If it
  // takes 4000 of 10000, the rest share 6000. Without a match for `firstSaleId` this list is empty
  // and the whole sum goes to the rest.
  const first = buildOldestFirstAllocationLines(orders.filter(isFirst), available);
  const rest = buildOldestFirstAllocationLines(
    orders.filter((order) => !isFirst(order)),
    available - sumAllocationLineCents(first),
  );
  // One edit ends the automatic split for as long as the screen is mounted: orders that are read
  // later no longer change the ticks.
  const { selected, amounts } = edited ?? allocationStateFromLines([...first, ...rest]);
  const lines = linesFromAllocationState(orders, selected, amounts);
  const allocatedCents = sumAllocationLineCents(lines);
  const remainingBySaleId = new Map(orders.map((order) => [order.saleId, order.remainingCents]));
  // `every` holds for an empty list, so `describe` can be called with no lines and `inFull` true.
  const inFull = lines.every(({ saleId, amountCents }) => amountCents === remainingBySaleId.get(saleId));
  // With store credit alone no card is locked.
  const lockAtCents = paymentCents > 0 ? available : 0;

  function toggle(order: (typeof orders)[number]) {
    // The offer comes out of what is still free before this toggle. With 10000 available and 7000
    // allocated, an order that owes 5000 is offered from the remaining 3000. It replaces any
    // amount typed for that order earlier, and is left empty when there is nothing to offer.
    const offer = allocationStateFromLines(buildOldestFirstAllocationLines([order], available - allocatedCents));
    setEdited({
      selected: applyAllocationToggle(selected, order.saleId, lockAtCents, allocatedCents),
      amounts: { ...amounts, [order.saleId]: offer.amounts[order.saleId] ?? '' },
    });
  }

  const confirm = useAction(async () => {
    // Only ticked orders are looked at, so an unreadable amount left on an unticked one doesn't
    // stop the payment.
    if (orders.some(({ saleId }) => selected[saleId] && amounts[saleId] === UNREADABLE))
      return showWarningToast('Enter how much each order is paid.');
    // The limit is the money and the store credit together, not `paymentCents` alone.
    const check = validateAllocationLines({ paymentCents: available, lines, remainingBySaleId });
    if (!check.ok) return showWarningToast(check.message);
    // Rendered at once, before `onConfirm` starts to write. A batched update could come too late,
    // and the orders could be read again in the middle of the save.
    flushSync(() => setTried(true));
    try {
      await props.onConfirm(lines);
      // Reached only when the save went through. After a failure the flag stays set and the orders
      // stay as they were, so that a retry works from the same list; after a success they are
      // released and read afresh.
      setTried(false);
      debt.reload();
    } catch (error) {
      showErrorToast(errorMessage(error, 'Payment could not be saved. Try again.'));
    }
  });

  const money = (cents: number) => formatCurrency(cents, currencyCode);
  return (
    <Sheet
      visible
      title="What does this pay?"
      subtitle={`${money(allocatedCents)} of ${money(available)} used`}
      width={480}
      busy={confirm.busy}
      onClose={props.onBack}
      onSubmit={() => debt.data && confirm.run()}
      footer={
        <>
          <Button title="Back" variant="secondary" disabled={confirm.busy} onPress={props.onBack} />
          <Button title="Record payment" type="submit" disabled={!debt.data} loading={confirm.busy} />
        </>
      }
    >
      {debt.data && <Banner>{props.describe(lines, inFull)}</Banner>}
      <LoadState of={debt} empty="No unpaid orders. The payment goes on the account.">
        {(all) => (
          <Stack gap="sm">
            {all.map((line) => {
              if (!line.pickable) return <WaitingCard key={line.lineKey} line={line} currencyCode={currencyCode} />;
              const isSelected = selected[line.saleId] === true;
              return (
                <AllocationCard
                  key={line.lineKey}
                  line={line}
                  currencyCode={currencyCode}
                  isSelected={isSelected}
                  isLocked={!canToggleAllocationOrder({ isSelected, paymentCents: lockAtCents, allocatedCents })}
                  amount={amounts[line.saleId] ?? ''}
                  payingCents={lines.find(({ saleId }) => saleId === line.saleId)?.amountCents ?? 0}
                  clearsLater={props.clearsLater}
                  onToggle={() => toggle(line)}
                  onAmount={(text) => setEdited({ selected, amounts: { ...amounts, [line.saleId]: text } })}
                />
              );
            })}
          </Stack>
        )}
      </LoadState>
    </Sheet>
  );
}
