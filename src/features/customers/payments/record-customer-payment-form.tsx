/*
 * Takes one payment on a customer's account in two steps: a sheet for the amount and tender, then
 * a screen that spreads it over open orders. Saving the sheet only fills `pending`, which hides
 * the sheet and mounts the pick screen; going back clears it, and confirming there calls `record`.
 * `describe` and `record` both divide the chosen lines through `split`, so the sentence and the
 * settlement follow one division. A MoMo payment goes from the sheet straight to `onRecorded`,
 * past the settlement.
 */
import { useEffect, useState } from 'react';
import { flushSync } from 'react-dom';
import type { LocalDb } from '#db/types.ts';
import { useLocalQuery } from '#features/shared/use-local-query.ts';
import { newSyncUuid } from '#lib/ids.ts';
import { formatCurrency } from '#lib/money.ts';
import { readBalance } from '#lib/trade/money/account-balance.ts';
import { CLEARS_LATER } from '#lib/trade/money/payment-methods.ts';
import { errorMessage, firstText } from '#lib/values.ts';
import { showErrorToast } from '#platform/toast.ts';
import { visitOfMoney } from '#services/customers/active-visit.ts';
import {
  buildCollectWrite,
  type CollectType,
  type CollectWrite,
  collectFormSnapshot,
  previewBalanceAfterPayment,
} from '#services/customers/collecting/collect-rules.ts';
import { creditStartsOn, recordPaymentConfirmSentence } from '#services/customers/collecting/payment-rules.ts';
import { getCustomerById } from '#services/customers/customer-list.ts';
import type { CreditTransaction } from '#services/customers/types.ts';
import { openDrawerForCash } from '#services/printing/triggers.ts';
import { recordCustomerSettlement } from '#services/sales/allocations/customer-payments.ts';
import { listCustomerDebtLines } from '#services/sales/allocations/debt-lines.ts';
import {
  type AllocationLine,
  isEarlierBalanceLineId,
  splitCreditAndMoneyLines,
  sumLines,
  totalUnpaidOrderRemainingCents,
} from '#services/sales/allocations/lines.ts';
import { methodLabel } from '#services/sales/payments/policy/methods.ts';
import { resolveStoreLedgerEnabled } from '#services/sales/payments/policy/policy.ts';
import { isFieldWorkspace } from '#state/workspace-mode-store.ts';
import { Switch } from '#ui/index.ts';
import { PaymentAllocationPickScreen } from './allocation-pick-screen.tsx';
import { CollectSheet } from './collect-sheet.tsx';
import { OffVisitNote } from './off-visit-note.tsx';
import { useAccountAsTold } from './use-account-as-told.ts';

export interface RecordedPayment {
  type: CollectType;
  amountCents: number;
  print: boolean;
  /** Null when only store credit was used, and after a MoMo charge, whose row comes from the cloud. */
  creditTx: CreditTransaction | null;
}

interface RecordCustomerPaymentFormProps {
  customerId: string;
  storeId: string;
  currencyCode: string;
  customerName?: string | null;
  countryCode?: string | null;
  preferredTender?: 'cheque';
  recordedBy?: string | null;
  visitId?: string | null;
  /** Paid before the oldest, and what the form opens with. */
  firstSaleId?: string;
  onRecorded(payment: RecordedPayment): void;
  onCancel(): void;
}

interface Pending {
  amountCents: number;
  write: CollectWrite;
  print: boolean;
}

/**
 * Reads what the sheet opens with. The four reads do not depend on each other and run together,
 * and one that fails makes the whole load fail. A customer who is not found counts as a balance of
 * 0.
 */
async function loadAccount(props: RecordCustomerPaymentFormProps, db?: LocalDb) {
  const { storeId, customerId, firstSaleId, visitId } = props;
  const [customer, methods, debt, openVisitId] = await Promise.all([
    getCustomerById(customerId, db),
    resolveStoreLedgerEnabled(storeId, db),
    listCustomerDebtLines(storeId, customerId, { includeCoveredForCredit: true }, db),
    visitId ?? visitOfMoney(props, db),
  ]);
  // The first order's amount is looked for among the pickable lines only; when it is not there,
  // `firstSaleCents` is undefined and the sheet gets no opening amount. The off-visit note needs a
  // field workspace and a visit that is exactly null.
  return {
    ...collectFormSnapshot(customer),
    phone: customer?.phone,
    balanceCents: customer?.credit_balance_cents ?? 0,
    openDebtCents: totalUnpaidOrderRemainingCents(debt.pickable),
    firstSaleCents: debt.pickable.find(({ saleId }) => saleId === firstSaleId)?.remainingCents,
    methods,
    isOffVisit: isFieldWorkspace() && openVisitId === null,
  };
}

/** One payment on a customer's account, as a sheet. It is open while it is mounted. */
export const RecordCustomerPaymentForm = (props: RecordCustomerPaymentFormProps) => (
  <OpenForm key={props.customerId} {...props} />
);

function OpenForm(props: RecordCustomerPaymentFormProps) {
  const { customerId, storeId, currencyCode, recordedBy, visitId, firstSaleId, onRecorded } = props;
  // Made once per mount and sent with each attempt, so a retry after a failure carries the same
  // key as the attempt before it. The `key` on `OpenForm` gives another customer a new one.
  const [idempotencyKey] = useState(newSyncUuid);
  // Undefined until the switch is touched. Until then `creditStartsOn` decides; afterwards a false
  // here holds as firmly as a true.
  const [creditChoice, setCreditChoice] = useState<boolean>();
  const [pending, setPending] = useState<Pending | null>(null);
  // A second attempt to save must split the payment as the first did.
  const [isTried, setTried] = useState(false);
  const {
    data: account,
    loading,
    error,
  } = useLocalQuery((db) => loadAccount(props, db), [storeId, customerId], { once: isTried });
  const isAsTold = useAccountAsTold(customerId, currencyCode);
  useEffect(() => {
    if (error) showErrorToast(errorMessage(error, 'Customer account is unavailable.'));
  }, [error]);

  const { balanceCents = 0, openDebtCents = 0, dueCents = 0, methods = [] } = account ?? {};
  const customerName = firstText(props.customerName, account?.customerName) ?? 'Customer';
  const creditCents = readBalance(balanceCents).storeCreditCents;
  // Credit can pay no more than the open orders: with 5000 of credit and 3000 open on orders the
  // budget is 3000. With no open orders it is 0, which turns credit off whatever was chosen.
  const creditBudgetCents = Math.min(creditCents, openDebtCents);
  const useCredit = creditBudgetCents > 0 && (creditChoice ?? creditStartsOn({ balanceCents, openDebtCents }));

  const split = ({ amountCents }: Pending, lines: AllocationLine[]) =>
    splitCreditAndMoneyLines({ useCredit, creditBudgetCents, moneyCents: amountCents, lines });

  function describe(payment: Pending, lines: AllocationLine[], inFull: boolean): string {
    const { amountCents, write } = payment;
    const { creditLines, moneyLines } = split(payment, lines);
    const moneyMovesBalance = !CLEARS_LATER.includes(write.type);
    // Orders are called paid in full only if no money for them waits to clear: with a type from
    // `CLEARS_LATER`, a single money line makes this false, while credit lines alone leave it
    // true.
    const paysInFull = inFull && (moneyMovesBalance || moneyLines.length === 0);
    // An earlier-balance line adds to the credit used but is not counted as a sale: two orders and
    // such a line give a count of 2.
    const credit = {
      creditCents: sumLines(creditLines),
      salesCount: lines.filter(({ saleId }) => !isEarlierBalanceLineId(saleId)).length,
    };
    const money = {
      moneyCents: amountCents,
      balanceAfterCents: previewBalanceAfterPayment({ ...write, amountCents, currentBalanceCents: balanceCents }),
      tenderLabel: moneyMovesBalance ? 'cash' : methodLabel(write.type).toLowerCase(),
      moneyMovesBalance,
    };
    const say = (part: typeof credit & typeof money) =>
      recordPaymentConfirmSentence({ customerName, currencyCode, paysInFull, ...part });
    // Money that pays none of these orders is a deposit beside them.
    const isDepositBeside = creditLines.length > 0 && moneyLines.length === 0 && amountCents > 0;
    if (!isDepositBeside) return say({ ...money, ...credit });
    // Told as two payments. If credit lines cover 3000 and 2000 of money has no line, the first
    // sentence speaks of 3000 in credit, no money and an unchanged balance, and the second of 2000
    // in money with no credit and no sales.
    const settled = say({ ...money, ...credit, moneyCents: 0, balanceAfterCents: balanceCents });
    return `${settled} ${say({ ...money, creditCents: 0, salesCount: 0 })}`;
  }

  async function record(payment: Pending, lines: AllocationLine[]): Promise<void> {
    // Only the first attempt asks about a changed account. Answering no ends here with nothing
    // recorded and `isTried` still false, so a later confirm asks again.
    if (!isTried && !(await isAsTold(customerName))) return;
    // Committed before the settlement starts, so that the account query is already set to `once`
    // by then. An ordinary state update could be rendered later than that.
    flushSync(() => setTried(true));
    const { amountCents, write, print } = payment;
    const { creditLines, moneyLines } = split(payment, lines);
    const { moneyTx } = await recordCustomerSettlement({
      idempotencyKey,
      customerId,
      storeId,
      recordedBy,
      visitId,
      creditLines,
      userNotes: write.notes,
      money: { amountCents, type: write.type, chequeDetails: write.chequeDetails, lines: moneyLines },
    });
    // A credit-only save carries 0, so the amount is checked along with the type. The drawer is
    // not waited for, and `onRecorded` runs without its result.
    if (write.type === 'payment' && amountCents > 0) void openDrawerForCash();
    onRecorded({ type: write.type, amountCents, print, creditTx: moneyTx });
  }

  // It opens with what that order costs.
  if (firstSaleId && !account && !error) return null;
  return (
    <>
      <CollectSheet
        visible={!pending}
        payer={{ storeId, customerId, visitId, customerPhone: account?.phone }}
        customerName={customerName}
        currencyCode={currencyCode}
        countryCode={props.countryCode}
        balance={{
          label: creditCents > 0 ? 'Store credit' : 'Owes',
          cents: account && Math.abs(balanceCents),
          hint:
            dueCents > 0 || !account
              ? 'Anything above that stays as store credit.'
              : creditCents > 0
                ? 'The shop owes them this. More money is added to it.'
                : 'They owe nothing. Money is kept as store credit.',
        }}
        dueCents={dueCents}
        accountDueCents={dueCents}
        initialAmountCents={account?.firstSaleCents}
        initialTender={props.preferredTender}
        methods={methods}
        allowsNoAmount={useCredit}
        loading={loading || !account}
        canPrint
        isFirstStep
        momoWarning="Use the MoMo prompt below. Do not record Hubtel as cash on the ledger."
        onSave={(input, print) => {
          // The sheet may save with no amount while credit is in use. Such an input is built as
          // cash, so that a cheque tender left selected has no say in a payment without money.
          const write = buildCollectWrite(input.amountCents > 0 ? input : { ...input, tender: 'cash' });
          setPending({ amountCents: input.amountCents, write, print });
        }}
        onMomoPaid={(amountCents) => onRecorded({ type: 'mobile_money', amountCents, print: false, creditTx: null })}
        onClose={props.onCancel}
      >
        {account?.isOffVisit && <OffVisitNote customerId={customerId} onLeave={props.onCancel} />}
        {creditBudgetCents > 0 && (
          <Switch
            label="Use store credit"
            hint={`Marks up to ${formatCurrency(creditBudgetCents, currencyCode)} of open orders as paid. No money changes hands.`}
            checked={useCredit}
            onChange={setCreditChoice}
          />
        )}
      </CollectSheet>
      {pending && (
        <PaymentAllocationPickScreen
          storeId={storeId}
          customerId={customerId}
          currencyCode={currencyCode}
          paymentCents={pending.amountCents}
          creditBudgetCents={useCredit ? creditBudgetCents : 0}
          clearsLater={!useCredit && CLEARS_LATER.includes(pending.write.type)}
          firstSaleId={firstSaleId}
          describe={(lines, inFull) => describe(pending, lines, inFull)}
          onConfirm={(lines) => record(pending, lines)}
          onBack={() => setPending(null)}
        />
      )}
    </>
  );
}
