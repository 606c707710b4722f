// The pieces of one row of the account, for the table and for the phone's list alike.
import { formatCurrency } from '#lib/money.ts';
import { chequeStatus, clearingOf, hasComeIn } from '#lib/trade/money/ledger-rows.ts';
import { dotted } from '#lib/values.ts';
import {
  accountHistoryFieldMark,
  entryDetails,
  getCreditTypeLabel,
  isTrackedCollectCreditType,
  ledgerAmountTone,
  resolveCreditOrderId,
} from '#services/customers/account/ledger-view.ts';
import { parseChequeDetails } from '#services/customers/cheques/details.ts';
import type { CreditTransaction, Customer } from '#services/customers/types.ts';
import { methodLabel } from '#services/sales/payments/policy/methods.ts';
import { Button, StatusBadge, Text, useAction } from '#ui/index.ts';
import { formatChequeQueueDate } from '../collections/cheque-format.ts';
import { useChequeSteps } from '../collections/use-cheque-steps.ts';
import styles from './account.module.css';
import { printAccountReceipt, viewOrder } from './account-paper.ts';
import { CreditTransactionAllocationLines } from './allocation-lines.tsx';

interface EntryProps {
  row: CreditTransaction;
  currencyCode: string;
}

/**
 * Builds the wording for each clearing step from the payment method's label. A label of "Cheque"
 * gives "Mark cheque deposited" for the button and "Cheque marked deposited" once done. The keys
 * are the step names that ClearingButtons looks up.
 */
function clearingSteps(type: string) {
  const name = methodLabel(type);
  const what = name.toLowerCase();
  return {
    deposited: { title: 'Deposited', label: `Mark ${what} deposited`, done: `${name} marked deposited` },
    cleared: { title: 'Clear', label: `Clear ${what}`, done: `${name} cleared` },
    bounced: { title: 'Bounce', label: `Bounce ${what}`, done: `${name} bounced` },
  };
}

/**
 * Describes an entry: its type, an optional field mark, a line of particulars and, for tracked
 * collections, how the money was allocated. day is passed only where the date has no column of its
 * own.
 */
export function EntryWords({ row, currencyCode, day }: EntryProps & { day?: string }) {
  const cheque = parseChequeDetails(row.cheque_details);
  const dated = formatChequeQueueDate(cheque?.cheque_date);
  // Number 123 with a readable date gives "No. 123, dated …", and without one just "No. 123". A
  // cheque without a number yields no text here, so its date is left out too.
  const paper = cheque?.cheque_number && `No. ${cheque.cheque_number}${dated ? `, dated ${dated}` : ''}`;
  const about = dotted(day, paper, entryDetails(row));
  const mark = accountHistoryFieldMark(row);
  return (
    <div className={styles.words}>
      <Text as="p" weight="semiBold">
        {getCreditTypeLabel(row.type, cheque)}{' '}
        {mark && (
          <span role="img" aria-label="Field visit collection">
            <StatusBadge label={mark} />
          </span>
        )}
      </Text>
      {about && <p className={styles.aside}>{about}</p>}
      {isTrackedCollectCreditType(row.type) && (
        <CreditTransactionAllocationLines
          creditTransactionId={row.id}
          currencyCode={currencyCode}
          paymentType={row.type}
          cause={row.cause}
          requestKey={row.request_key}
          createdAt={row.created_at}
          chequeStatus={chequeStatus(cheque)}
          isForOneSale={Boolean(row.transaction_id)}
          onViewOrder={viewOrder}
        />
      )}
    </div>
  );
}

/**
 * Ties each ledger tone to a colour, a display sign and spoken words. Colour and sign alone would
 * not reach someone using a screen reader.
 */
const AMOUNTS = {
  increase: { tone: 'strong', sign: 1, spoken: 'Adds to due ' },
  decrease: { tone: 'success', sign: -1, spoken: 'Reduces due ' },
  neutral: { tone: 'muted', sign: 1, spoken: '' },
} as const;

export function EntryAmount({ row, currencyCode }: EntryProps) {
  const { tone, sign, spoken } = AMOUNTS[ledgerAmountTone(row)];
  // The stored sign is discarded and the tone decides instead: a decrease of 2500 cents shows as
  // -2500 whether it was stored as 2500 or -2500. The spoken label keeps the positive amount,
  // since "Reduces due" already tells the direction.
  const cents = Math.abs(row.amount_cents);
  return (
    <Text numeric weight="semiBold" tone={tone} role="img" aria-label={spoken + formatCurrency(cents, currencyCode)}>
      {formatCurrency(sign * cents, currencyCode)}
    </Text>
  );
}

/**
 * Narrows row to one that carries its running balance, because the printed receipt needs it.
 */
interface ActionsProps extends EntryProps {
  row: CreditTransaction & { balanceAfterCents: number };
  customer: Customer;
  onChanged(): void;
}

/**
 * Offers the clearing steps that useChequeSteps returns for this payment. It is rendered only when
 * clearingOf gives a status, so payment.status is not null here.
 */
function ClearingButtons({ row, currencyCode, customer, onChanged }: ActionsProps) {
  const words = clearingSteps(row.type);
  const payment = {
    id: row.id,
    status: clearingOf(row),
    cents: Math.abs(row.amount_cents),
    customerName: customer.name,
    currencyCode,
  };
  // The hook gets the wording as a lookup by step, and onChanged so that the host can hear of a
  // completed step.
  const { steps, take, busy } = useChequeSteps(payment, (step) => words[step], onChanged);
  // While a step is running all the buttons are disabled, which stops a second step from starting.
  // The bounce button keeps its title, so "Updating…" does not appear on it.
  return steps.map((next) => (
    <Button
      key={next}
      size="sm"
      variant={next === 'bounced' ? 'ghost' : 'secondary'}
      title={busy && next !== 'bounced' ? 'Updating…' : words[next].title}
      aria-label={words[next].label}
      disabled={busy}
      onPress={() => take(next)}
    />
  ));
}

/**
 * Shows the buttons that fit the entry: the order link needs a resolved order id, printing needs a
 * tracked collection whose money has come in, and clearing needs a clearing status. An entry may
 * have none of them.
 */
export function EntryActions(props: ActionsProps) {
  const { row, customer } = props;
  const orderId = resolveCreditOrderId(row);
  // The receipt gets the balance as it stood after this entry, not today's, so printing an old
  // payment again gives the figure of that time.
  const print = useAction(() => printAccountReceipt(customer, row, row.balanceAfterCents));
  const ghost = { size: 'sm', variant: 'ghost', className: styles.ghost } as const;
  return (
    <div className={styles.buttons}>
      {orderId && (
        <Button {...ghost} title="View order" aria-label="View linked order" onPress={() => viewOrder(orderId)} />
      )}
      {isTrackedCollectCreditType(row.type) && hasComeIn(row) && (
        <Button {...ghost} title="Print" aria-label="Print receipt" loading={print.busy} onPress={print.run} />
      )}
      {clearingOf(row) !== null && <ClearingButtons {...props} />}
    </div>
  );
}
