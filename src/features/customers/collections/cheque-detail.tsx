import { usePermission } from '#features/auth/use-permission.ts';
import { formatStoreDateTime } from '#lib/calendar/index.ts';
import { formatCurrency } from '#lib/money.ts';
import { dotted, errorMessage, firstText } from '#lib/values.ts';
import { router } from '#platform/navigation.ts';
import { showErrorToast, showSuccessToast } from '#platform/toast.ts';
import { type ChequeBank, chequeBankName } from '#services/customers/cheques/banks.ts';
import { type NextChequeStatus, TO_GIVE_BACK } from '#services/customers/cheques/details.ts';
import {
  type ChequeRow,
  chequeDueDate,
  chequeListStatusLabel,
  formatChequeActionLabel,
  nextChequeActions,
} from '#services/customers/cheques/queue.ts';
import { canConfirmCheque, canMarkChequeDeposited } from '#services/customers/collecting/collect-rules.ts';
import { customerService } from '#services/customers/customer-service.ts';
import { useAuthStore } from '#stores/auth-store.ts';
import { Banner, Button, Card, confirm, LinkButton, Money, Row, Section, Stack, Text, useAction } from '#ui/index.ts';
import { chequeQueueStatusTone, formatChequeQueueDate } from './cheque-format.ts';
import styles from './collections.module.css';

function actingUser() {
  const { user } = useAuthStore.getState();
  const name = user?.first_name && `${user.first_name} ${user.last_name ?? ''}`;
  return { userId: user?.id, displayName: firstText(name, user?.username) };
}

interface ChequeDetailProps {
  cheque: ChequeRow;
  banks: readonly ChequeBank[];
  currencyCode: string;
}

function ChequeActions({ cheque, currencyCode }: ChequeDetailProps) {
  const { can, role } = usePermission();
  const actions = nextChequeActions(
    cheque.status,
    canMarkChequeDeposited(can('payments', 'process')),
    canConfirmCheque(role),
  );
  const { run, busy } = useAction(async (next: NextChequeStatus) => {
    const label = formatChequeActionLabel(next);
    // "Mark cleared" appears under the finger that pressed "Mark deposited", and neither end can be undone.
    const question = `${formatCurrency(cheque.amountCents, currencyCode)} from ${cheque.customerName}. This cannot be undone.`;
    if (next !== 'deposited' && !(await confirm(`${label}?`, question, { confirmText: label }))) return;
    try {
      await customerService.updateChequeStatus(cheque.id, next, actingUser());
      showSuccessToast(label.replace('Mark ', 'Cheque '));
    } catch (error) {
      showErrorToast(errorMessage(error, 'Could not update cheque'));
    }
  });
  return actions.map((next) => (
    <Button
      key={next}
      fullWidth
      title={formatChequeActionLabel(next)}
      variant={next === 'bounced' ? 'secondary' : 'primary'}
      loading={busy}
      onPress={() => run(next)}
    />
  ));
}

export function ChequeDetail(props: ChequeDetailProps) {
  const { cheque, banks, currencyCode } = props;
  const { chequeDetails: details, transactionId: saleId } = cheque;
  const due = formatChequeQueueDate(chequeDueDate(details));
  const history = Array.isArray(details?.status_history) ? details.status_history : [];
  const facts = [
    ['Bank:', chequeBankName(banks, details?.bank_code)],
    ['Cheque no.:', firstText(details?.cheque_number)],
    ['Cheque date:', formatChequeQueueDate(details?.cheque_date)],
    ['Received by:', cheque.recordedByName],
    ...(cheque.visitId ? [['Field visit:', 'yes']] : []),
  ];
  return (
    <Stack gap="lg" className={styles.detail}>
      <Stack gap="xs">
        <Text as="h2" weight="bold">
          {cheque.customerName}
        </Text>
        <Money cents={cheque.amountCents} currency={currencyCode} lead exact />
        <Text as="p" tone="muted">
          <Text weight="semiBold" tone={chequeQueueStatusTone(cheque.status)}>
            {chequeListStatusLabel(cheque.status)}
          </Text>
          {due && ` · Due ${due}`}
        </Text>
      </Stack>
      <Card>
        <Stack gap="sm">
          {facts.map(([label, value]) => (
            <p key={label} className={styles.fact}>
              <Text tone="muted">{label}</Text> <Text weight="medium">{value ?? '—'}</Text>
            </p>
          ))}
          {details?.photo_url && <img className={styles.photo} src={details.photo_url} alt="The cheque" />}
          <Row gap="lg">
            {saleId && (
              <LinkButton onPress={() => router.push({ pathname: '/(tabs)/order-history-report', params: { saleId } })}>
                View linked sale
              </LinkButton>
            )}
            <LinkButton onPress={() => router.push({ pathname: '/customer/[id]', params: { id: cheque.customerId } })}>
              Open customer
            </LinkButton>
          </Row>
        </Stack>
      </Card>
      <Stack gap="sm">
        {cheque.status === TO_GIVE_BACK && (
          <Banner tone="warning">The sale of this cheque was called off. Give the cheque back to the customer.</Banner>
        )}
        <ChequeActions key={cheque.id} {...props} />
      </Stack>
      <Section title="Status history">
        <Stack gap="xs">
          {history.length === 0 && <Text tone="muted">Received when recorded.</Text>}
          {history.map(({ status, at, by_name }) => (
            <Text as="p" key={`${status}:${at}`} variant="sm">
              {dotted(chequeListStatusLabel(status), formatStoreDateTime(at), by_name)}
            </Text>
          ))}
        </Stack>
      </Section>
    </Stack>
  );
}
