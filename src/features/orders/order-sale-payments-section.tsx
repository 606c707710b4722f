/*
 * Shows the payments tied to one sale, read from two trails: shares allocated to the order, and
 * older ledger payments linked to the sale. `loadPayments` fetches both together, and the section
 * draws them through the same `Payment` row, shares first. Legacy rows can carry a note from
 * `noteOf`, which depends on how much the order records as paid. With no rows from either trail,
 * the section draws nothing.
 */
import type { LocalDb } from '#db/types.ts';
import { useLocalQuery } from '#features/shared/use-local-query.ts';
import { attempt } from '#lib/attempt.ts';
import { formatStoreDateTime } from '#lib/calendar/index.ts';
import { formatCurrency } from '#lib/money.ts';
import { parseTimeMs } from '#lib/time.ts';
import { CLEARS_LATER } from '#lib/trade/money/payment-methods.ts';
import { dotted, sumBy } from '#lib/values.ts';
import {
  getCreditTypeLabel,
  LEGACY_PAYMENT_ORDER_TRACKING_LABEL,
  showLegacyPaymentTrackingLabel,
} from '#services/customers/account/ledger-view.ts';
import {
  type LegacySalePayment,
  listLegacySaleLinkedLedgerPayments,
  listSalePaymentApplications,
  type SalePayment,
} from '#services/sales/allocations/trail.ts';
import { MetaTitle, Row, Spinner, Stack, StatusBadge, Text } from '#ui/index.ts';

/** As when it was taken at one till while another cancelled the order. */
const NOT_USED_LABEL = 'Not used for this order. It stays on the customer’s account.';

/**
 * Each trail is read in its own `attempt` and a missing result becomes an empty list, so that
 * trouble with one trail does not hide the other.
 */
async function loadPayments(saleId: string, db?: LocalDb) {
  const [shares, legacy] = await Promise.all([
    attempt('[OrderSalePaymentsSection] allocation trail failed', () => listSalePaymentApplications(saleId, db)),
    attempt('[OrderSalePaymentsSection] legacy payment trail failed', () =>
      listLegacySaleLinkedLedgerPayments(saleId, db),
    ),
  ]);
  // Shares in a status other than applied or pending are dropped here, so they neither appear as
  // rows nor make the section visible.
  return {
    shares: (shares ?? []).filter(({ status }) => ['applied', 'pending'].includes(status)),
    legacy: legacy ?? [],
  };
}

function paymentTime(text: string): string {
  const at = parseTimeMs(text);
  // A text that cannot be parsed is shown as it stands, cut to 16 characters, which in an ISO text
  // reaches as far as the minutes.
  return at === null ? text.slice(0, 16) : formatStoreDateTime(at);
}

/**
 * The order of the checks matters: a payment that clears later gets no note even when nothing is
 * recorded as paid.
 */
function noteOf(payment: LegacySalePayment, paidCents: number): string | undefined {
  const { paymentType, requestKey, paymentCreatedAt: createdAt } = payment;
  // What was taken with the sale to clear later names it by itself.
  if (CLEARS_LATER.includes(paymentType)) return undefined;
  // With nothing recorded as paid on the order, a legacy payment cannot have counted towards it.
  if (paidCents === 0) return NOT_USED_LABEL;
  return showLegacyPaymentTrackingLabel({ paymentType, requestKey, createdAt, hasAllocationRows: false })
    ? LEGACY_PAYMENT_ORDER_TRACKING_LABEL
    : undefined;
}

/**
 * Of the values of `kind`, only 'pending' changes the row, by adding a badge; 'applied' and
 * 'legacy' look alike.
 */
function Payment(props: { payment: SalePayment; currency: string; kind: string; note?: string }) {
  const { payment, currency, kind, note } = props;
  return (
    <Row>
      <Stack gap={0} grow>
        <Text weight="semiBold" numeric>
          {formatCurrency(payment.amountCents, currency)}
        </Text>
        <Text variant="sm" tone="muted">
          {paymentTime(payment.paymentCreatedAt)} · {getCreditTypeLabel(payment.paymentType)}
        </Text>
        {note && (
          <Text variant="sm" tone="muted">
            <i>{note}</i>
          </Text>
        )}
        <Text variant="sm" tone="muted" lines={1}>
          {dotted(`Payment ${payment.creditTransactionId.slice(0, 8)}`, payment.recordedByLabel)}
        </Text>
      </Stack>
      {kind === 'pending' && <StatusBadge label="Pending" tone="warning" />}
    </Row>
  );
}

export function OrderSalePaymentsSection(props: { saleId: string; currencyCode: string; paidCents: number }) {
  const { saleId, currencyCode: currency, paidCents } = props;
  const { data, loading } = useLocalQuery((db) => loadPayments(saleId, db), [saleId]);
  if (loading) return <Spinner />;
  // This also covers a read that ended without data, so `data` is present from here on.
  if (!data || data.shares.length + data.legacy.length === 0) return null;
  // In cents, and without pending shares or legacy payments: applied shares of 3000 and 2000
  // beside a pending 500 give 5000. That is why the recorded paid amount is printed next to it and
  // can differ.
  const applied = sumBy(data.shares, (share) => (share.status === 'applied' ? share.amountCents : 0));
  return (
    <Stack gap="sm" style={{ paddingBlock: 'var(--space-md)' }}>
      <MetaTitle as="h3">Payments on this order</MetaTitle>
      {data.shares.map((share) => (
        <Payment key={share.allocationId} payment={share} currency={currency} kind={share.status} />
      ))}
      {data.legacy.map((payment) => (
        <Payment
          key={payment.creditTransactionId}
          payment={payment}
          currency={currency}
          kind="legacy"
          note={noteOf(payment, paidCents)}
        />
      ))}
      {data.shares.length > 0 && (
        <Text variant="sm" numeric>
          Applied to this order {formatCurrency(applied, currency)}
          {paidCents > 0 && ` · Recorded paid ${formatCurrency(paidCents, currency)}`}
        </Text>
      )}
    </Stack>
  );
}
