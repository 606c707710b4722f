/*
 * Shows where one payment on an account went: a line for each share, with the amount, its status
 * and, for a sale, a link if the caller handles it. The shares and the check for allocation rows
 * are read together for the transaction id. A payment without lines gets a short remark in their
 * place, or nothing at all.
 */
import { useLocalQuery } from '#features/shared/use-local-query.ts';
import { formatCurrency } from '#lib/money.ts';
import { orderNumber } from '#lib/trade/orders/order-reference.ts';
import {
  allocationLineStatusSuffix,
  LEGACY_PAYMENT_ORDER_TRACKING_LABEL,
  showLegacyPaymentTrackingLabel,
} from '#services/customers/account/ledger-view.ts';
import { recordPaymentHistoryLabel } from '#services/customers/ledger/use-credit-history.ts';
import { EARLIER_BALANCE_LINE_LABEL } from '#services/sales/allocations/debt-lines.ts';
import { isEarlierBalanceLineId } from '#services/sales/allocations/lines.ts';
import {
  creditTransactionHasAllocationRows,
  listCreditTransactionAllocations,
} from '#services/sales/allocations/trail.ts';
import { cx, LinkButton, Spinner, Text } from '#ui/index.ts';
import styles from './account.module.css';

interface AllocationLinesProps {
  creditTransactionId: string;
  currencyCode: string;
  paymentType: string;
  cause?: string | null;
  requestKey?: string | null;
  createdAt?: string;
  chequeStatus?: string | null;
  /** Taken with one sale, so it has no shares and lacks none. */
  isForOneSale?: boolean;
  onViewOrder?(saleId: string): void;
}

/**
 * The hash marks a stored order reference. Without one, orderNumber has only the sale id to go by,
 * and its result stands bare.
 */
export const saleReference = (saleId: string, orderRef: string | null): string =>
  (orderRef ? '#' : '') + orderNumber(saleId, orderRef);

/** Where one payment went. */
export function CreditTransactionAllocationLines(props: AllocationLinesProps) {
  const {
    creditTransactionId: id,
    currencyCode,
    paymentType,
    requestKey,
    createdAt,
    chequeStatus,
    onViewOrder,
  } = props;
  // Both answers arrive as one result, so the remark for a payment without lines is not chosen on
  // half of them.
  const { data, loading } = useLocalQuery(
    (db) => Promise.all([listCreditTransactionAllocations(id, db), creditTransactionHasAllocationRows(id, db)]),
    [id],
  );
  if (loading) return <Spinner size={14} />;
  if (!data) return null;
  const [lines, hasAllocationRows] = data;
  // Only a payment with a request key gets a heading of its own, made from its cause and the
  // number of lines. Otherwise null lets the fallbacks below apply.
  const heading = requestKey ? recordPaymentHistoryLabel({ cause: props.cause, saleCount: lines.length }) : null;

  if (lines.length === 0) {
    const isLegacy =
      !props.isForOneSale && showLegacyPaymentTrackingLabel({ paymentType, hasAllocationRows, requestKey, createdAt });
    // A heading wins over the remark for older payments. If neither applies this is false, which
    // React draws as nothing.
    const words = heading ?? (isLegacy && LEGACY_PAYMENT_ORDER_TRACKING_LABEL);
    return words && <i className={styles.aside}>{words}</i>;
  }
  return (
    <div className={styles.aside}>
      <Text variant="sm" weight="semiBold">
        {heading ?? 'Applied to debt'}
      </Text>
      {lines.map(({ saleId, orderRef, amountCents, status }) => {
        // An earlier balance is not a sale: its id opens no order, so it gets a fixed label and no
        // link.
        const isSale = !isEarlierBalanceLineId(saleId);
        const reference = isSale ? saleReference(saleId, orderRef) : EARLIER_BALANCE_LINE_LABEL;
        // The status is part of the key because one sale may have several lines, such as a share
        // that stands and one that was reversed; the sale id alone would then clash.
        return (
          <p key={`${saleId}:${status}`} className={cx(status === 'reversed' && styles.reversed)}>
            {isSale && onViewOrder ? (
              <LinkButton aria-label={`View order ${reference}`} onPress={() => onViewOrder(saleId)}>
                {reference}
              </LinkButton>
            ) : (
              reference
            )}
            {` · ${formatCurrency(amountCents, currencyCode)}${allocationLineStatusSuffix(status, chequeStatus)}`}
          </p>
        );
      })}
    </div>
  );
}
