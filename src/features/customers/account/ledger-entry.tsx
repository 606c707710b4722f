// The pieces of one row of the account, for the table and for the phone's list alike.
import { usePermission } from '#features/auth/use-permission.ts';
import { formatCurrency } from '#lib/money.ts';
import { chequeStatus } from '#lib/trade/ledger-rows.ts';
import { dotted, errorMessage, firstText } from '#lib/values.ts';
import {
  accountHistoryFieldMark,
  formatCreditNotes,
  getCreditTypeLabel,
  isTrackedCollectCreditType,
  ledgerAmountTone,
  resolveCreditOrderId,
} from '#services/customers/account/ledger-view.ts';
import { type NextChequeStatus, parseChequeDetails } from '#services/customers/cheques/details.ts';
import { nextChequeActions } from '#services/customers/cheques/queue.ts';
import { updateChequeStatus } from '#services/customers/cheques/status.ts';
import { canConfirmCheque, canMarkChequeDeposited } from '#services/customers/collecting/collect-rules.ts';
import type { CreditTransaction, Customer } from '#services/customers/types.ts';
import { useAuthStore } from '#stores/auth-store.ts';
import { Button, confirm, StatusBadge, showErrorToast, showSuccessToast, Text, useAction } from '#ui/index.ts';
import { formatChequeQueueDate } from '../collections/cheque-format.ts';
import styles from './account.module.css';
import { printAccountReceipt, viewOrder } from './account-paper.ts';
import { CreditTransactionAllocationLines } from './allocation-lines.tsx';

interface EntryProps {
  row: CreditTransaction;
  currencyCode: string;
}

const CHEQUE_STEPS = {
  deposited: { title: 'Deposited', label: 'Mark cheque deposited', done: 'Cheque marked deposited' },
  cleared: { title: 'Clear', label: 'Clear cheque', done: 'Cheque cleared' },
  bounced: { title: 'Bounce', label: 'Bounce cheque', done: 'Cheque bounced' },
};

const chequeOf = (row: CreditTransaction) => (row.type === 'cheque' ? parseChequeDetails(row.cheque_details) : null);

export function EntryWords({ row, currencyCode, day }: EntryProps & { day?: string }) {
  const cheque = chequeOf(row);
  const dated = formatChequeQueueDate(cheque?.cheque_date);
  const paper = cheque?.cheque_number && `No. ${cheque.cheque_number}${dated ? `, dated ${dated}` : ''}`;
  const about = dotted(day, paper, formatCreditNotes(row.notes, resolveCreditOrderId(row)));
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
          notes={row.notes}
          createdAt={row.created_at}
          chequeStatus={chequeStatus(cheque)}
          isForOneSale={Boolean(row.transaction_id)}
          onViewOrder={viewOrder}
        />
      )}
    </div>
  );
}

const AMOUNTS = {
  increase: { tone: 'strong', sign: 1, spoken: 'Adds to due ' },
  decrease: { tone: 'success', sign: -1, spoken: 'Reduces due ' },
  neutral: { tone: 'muted', sign: 1, spoken: '' },
} as const;

export function EntryAmount({ row, currencyCode }: EntryProps) {
  const { tone, sign, spoken } = AMOUNTS[ledgerAmountTone(row)];
  const cents = Math.abs(row.amount_cents);
  return (
    <Text numeric weight="semiBold" tone={tone} role="img" aria-label={spoken + formatCurrency(cents, currencyCode)}>
      {formatCurrency(sign * cents, currencyCode)}
    </Text>
  );
}

function actingUser() {
  const { user } = useAuthStore.getState();
  const name = [user?.first_name, user?.last_name].join(' ');
  return { userId: user?.id, displayName: firstText(name, user?.username, user?.phone) };
}

interface ActionsProps extends EntryProps {
  row: CreditTransaction & { balanceAfterCents: number };
  customer: Customer;
  onChanged(): void;
}

function ChequeButtons({ row, currencyCode, customer, onChanged }: ActionsProps) {
  const { can, role } = usePermission();
  const steps = nextChequeActions(
    chequeStatus(chequeOf(row)),
    canMarkChequeDeposited(can('payments', 'process')),
    canConfirmCheque(role),
  );
  const { run, busy } = useAction(async (next: NextChequeStatus) => {
    const { label, done } = CHEQUE_STEPS[next];
    const question = `${formatCurrency(Math.abs(row.amount_cents), currencyCode)} from ${customer.name}. This cannot be undone.`;
    const options = { confirmText: label, destructive: next === 'bounced' };
    // "Clear" appears under the finger that pressed "Deposited".
    if (next !== 'deposited' && !(await confirm(`${label}?`, question, options))) return;
    try {
      await updateChequeStatus(row.id, next, actingUser());
      showSuccessToast(done);
      onChanged();
    } catch (error) {
      showErrorToast(errorMessage(error, 'Could not update cheque'));
    }
  });
  return steps.map((next) => (
    <Button
      key={next}
      size="sm"
      variant={next === 'bounced' ? 'ghost' : 'secondary'}
      title={busy && next !== 'bounced' ? 'Updating…' : CHEQUE_STEPS[next].title}
      aria-label={CHEQUE_STEPS[next].label}
      disabled={busy}
      onPress={() => run(next)}
    />
  ));
}

export function EntryActions(props: ActionsProps) {
  const { row, customer } = props;
  const orderId = resolveCreditOrderId(row);
  const print = useAction(() => printAccountReceipt(customer, row, row.balanceAfterCents));
  const ghost = { size: 'sm', variant: 'ghost', className: styles.ghost } as const;
  return (
    <div className={styles.buttons}>
      {orderId && (
        <Button {...ghost} title="View order" aria-label="View linked order" onPress={() => viewOrder(orderId)} />
      )}
      {(row.type === 'payment' || chequeStatus(chequeOf(row)) === 'cleared') && (
        <Button {...ghost} title="Print" aria-label="Print receipt" loading={print.busy} onPress={print.run} />
      )}
      {row.type === 'cheque' && <ChequeButtons {...props} />}
    </div>
  );
}
