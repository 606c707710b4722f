/*
 * Shows one row of the cheque queue: its amount and status, its facts, the steps that can be taken
 * next and its status history. The row is only read here; the buttons come from useChequeSteps,
 * which receives the row's status and amount and carries out the chosen step. A row can be of a
 * type other than 'cheque', so the facts and the wording depend on the type.
 */
import { formatStoreDateTime } from '#lib/calendar/index.ts';
import { dotted, firstText } from '#lib/values.ts';
import { router } from '#platform/navigation.ts';
import { type ChequeBank, chequeBankName } from '#services/customers/cheques/banks.ts';
import { TO_GIVE_BACK } from '#services/customers/cheques/details.ts';
import {
  type ChequeRow,
  chequeDueDate,
  chequeListStatusLabel,
  formatChequeActionLabel,
} from '#services/customers/cheques/queue.ts';
import { methodLabel } from '#services/sales/payments/policy/methods.ts';
import { Banner, Button, Card, LinkButton, Money, Row, Section, Stack, Text } from '#ui/index.ts';
import { chequeQueueStatusTone, formatChequeQueueDate } from './cheque-format.ts';
import styles from './collections.module.css';
import { useChequeSteps } from './use-cheque-steps.ts';

/**
 * Takes the type first, so that the hook receives a function of the step alone. For `done`, the
 * method's label replaces the first 'Mark': 'Mark cleared' with the label 'Cheque' gives 'Cheque
 * cleared'. A label without 'Mark' stays as it is.
 */
const wordsOf = (type: string) => (step: string) => {
  const label = formatChequeActionLabel(step);
  return { label, done: label.replace('Mark', methodLabel(type)) };
};

interface ChequeDetailProps {
  cheque: ChequeRow;
  banks: readonly ChequeBank[];
  currencyCode: string;
}

/**
 * The parent keys this component by cheque id, so choosing another cheque mounts it anew and no
 * state of the hook carries over from the previous one.
 */
function ChequeActions({ cheque, currencyCode }: ChequeDetailProps) {
  const { id, type, status, amountCents: cents, customerName } = cheque;
  // There is one busy flag for all the steps, so every button shows as loading while one step
  // runs.
  const { steps, take, busy } = useChequeSteps({ id, status, cents, customerName, currencyCode }, wordsOf(type));
  return steps.map((next) => (
    <Button
      key={next}
      fullWidth
      title={formatChequeActionLabel(next)}
      variant={next === 'bounced' ? 'secondary' : 'primary'}
      loading={busy}
      onPress={() => take(next)}
    />
  ));
}

export function ChequeDetail(props: ChequeDetailProps) {
  const { cheque, banks, currencyCode } = props;
  const { chequeDetails: details, transactionId: saleId } = cheque;
  // Null when there is no due date, which leaves the 'Due' part out of the status line.
  const due = formatChequeQueueDate(chequeDueDate(details));
  // The details may be missing, or hold something other than a list here. An empty list then leads
  // to the 'Received when recorded.' line, where calling map on another value would throw.
  const history = Array.isArray(details?.status_history) ? details.status_history : [];
  // Pairs of label and value, drawn by one loop. The label is also the React key, so no two facts
  // may share one. A null or undefined value is shown as a dash. Types other than 'cheque' get the
  // payment method in place of bank, number and date.
  const facts = [
    ...(cheque.type === 'cheque'
      ? [
          ['Bank:', chequeBankName(banks, details?.bank_code)],
          ['Cheque no.:', firstText(details?.cheque_number)],
          ['Cheque date:', formatChequeQueueDate(details?.cheque_date)],
        ]
      : [['Paid by:', methodLabel(cheque.type)]]),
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
          <Banner tone="warning">
            The sale of this cheque was called off or returned. Give the cheque back to the customer.
          </Banner>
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
