/*
 * Draws one debt of a customer as a card, either with a tick box and an amount field or, for a
 * debt that waits on a cheque, dimmed and without controls. The cards keep no state: ticks,
 * amounts and locks come in as props, and changes go back through the callbacks. Both kinds take
 * their heading from one helper, so a debt is named alike on each.
 */
import { formatStoreDate } from '#lib/calendar/index.ts';
import { formatCurrency } from '#lib/money.ts';
import { parseTimeMs } from '#lib/time.ts';
import { formatMajorFromCents } from '#services/customers/collecting/collect-rules.ts';
import {
  AWAITING_CHEQUE_LINE_LABEL,
  type DebtLine,
  EARLIER_BALANCE_LINE_LABEL,
} from '#services/sales/allocations/debt-lines.ts';
import { isEarlierBalanceLineId } from '#services/sales/allocations/lines.ts';
import { Checkbox, cx, MoneyField, moneyAsText, Row, Text } from '#ui/index.ts';
import { saleReference } from '../account/allocation-lines.tsx';
import styles from './payments.module.css';

/**
 * A time that doesn't parse shows its first ten characters as they stand, or a dash when there are
 * none.
 */
export function localDay(time: string | null | undefined): string {
  const ms = parseTimeMs(time);
  if (ms === null) return time?.slice(0, 10) || '—';
  return formatStoreDate(ms);
}

/**
 * An earlier balance has a fixed label in place of a sale reference. Its date is added only when
 * there is one, which keeps the dash of `localDay` out of the heading.
 */
function titleOf({ saleId, orderNumber, createdAt }: DebtLine): string {
  if (!isEarlierBalanceLineId(saleId)) return `${saleReference(saleId, orderNumber)} · ${localDay(createdAt)}`;
  return createdAt ? `${EARLIER_BALANCE_LINE_LABEL} · ${localDay(createdAt)}` : EARLIER_BALANCE_LINE_LABEL;
}

interface CardProps {
  line: DebtLine;
  currencyCode: string;
}

interface AllocationCardProps extends CardProps {
  isSelected: boolean;
  isLocked: boolean;
  /**
   * The text in the field, kept apart from `payingCents` because what is typed need not be a
   * readable number.
   */
  amount: string;
  payingCents: number;
  /** Nothing of it is paid before the money has cleared. */
  clearsLater: boolean;
  onToggle(): void;
  onAmount(text: string): void;
}

export function AllocationCard(props: AllocationCardProps) {
  const { line, currencyCode, isSelected, isLocked, payingCents } = props;
  const money = (cents: number) => formatCurrency(cents, currencyCode);
  const isPromised = props.clearsLater && payingCents > 0;
  // With 5000 remaining and 2000 being paid, cash leaves 3000. Money that clears later leaves the
  // whole 5000, and the card adds that this holds until it clears.
  const left = line.remainingCents - (isPromised ? 0 : payingCents);
  // An empty breakdown joins to an empty string, so it falls through to the line about earlier
  // payments just as a missing one does.
  const note =
    line.breakdown?.map(({ label, cents }) => `${label} ${money(cents)}`).join(' · ') ||
    (line.coveredCents > 0 && 'Part covered by earlier payments');
  return (
    <div className={cx(styles.card, isSelected && styles.ticked, isLocked && styles.dimmed)}>
      <Checkbox label={titleOf(line)} hint={note} checked={isSelected} disabled={isLocked} onChange={props.onToggle} />
      <Row wrap justify="space-between">
        <Text numeric variant="sm" weight="semiBold" tone={payingCents > 0 ? 'strong' : 'muted'}>
          {payingCents > 0 ? `Paying ${money(payingCents)}` : 'Not applied'}
        </Text>
        <Text numeric variant="sm" weight="semiBold" tone={left > 0 ? 'warning' : 'success'}>
          {left > 0 ? `Owes ${money(left)}${isPromised ? ' until it clears' : ''}` : 'Paid'}
        </Text>
      </Row>
      {isSelected && (
        <MoneyField
          label={`Amount for ${titleOf(line)}`}
          labelAt="hidden"
          align="start"
          currency={currencyCode}
          placeholder={`Up to ${formatMajorFromCents(line.remainingCents)}`}
          {...moneyAsText(props.amount, props.onAmount)}
        />
      )}
      {isLocked && (
        <Text variant="sm" tone="muted">
          <i>Payment fully applied</i>
        </Text>
      )}
    </div>
  );
}

/**
 * Takes no callbacks: a waiting debt can be seen here but not ticked or given an amount.
 */
export const WaitingCard = ({ line, currencyCode }: CardProps) => (
  <div className={cx(styles.card, styles.dimmed, styles.waiting)}>
    <Text weight="semiBold">{titleOf(line)}</Text>
    <Row wrap justify="space-between">
      <Text variant="sm">{AWAITING_CHEQUE_LINE_LABEL}</Text>
      <Text numeric variant="sm">
        {formatCurrency(line.remainingCents, currencyCode)}
      </Text>
    </Row>
  </div>
);
