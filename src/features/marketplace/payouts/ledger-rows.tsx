/*
 * Renders one payout ledger row in three forms: table columns, a compact card and the details
 * shown while the row is open. The columns and the card share the tone table and the store share
 * text, so both present a row in the same terms. The place supplies formatting and currency, and
 * the one action here hands the row's id to the orders screen.
 */
import { openInOrders } from '#features/reports/orders/use-ticket-actions.tsx';
import { countText } from '#lib/trade/goods/unit-counts.ts';
import { soldUnit } from '#lib/trade/goods/unit-name.ts';
import type { PayoutLedgerRow } from '#services/marketplace/payouts/ledger.ts';
import { Button, type Column, DATE_TIME_PX, ListRow, Money, Stack, Text } from '#ui/index.ts';
import type { EscrowPlace } from './use-escrow-place.ts';

interface RowProps {
  row: PayoutLedgerRow;
  place: EscrowPlace;
}

const TONES = { review: 'danger', paid: 'neutral', held: 'warning', in_progress: 'warning' } as const;

/**
 * Gives false when net and gross are equal, and React draws nothing for that. With 10000 gross and
 * 9500 net the text shows the formatted 9500; with 10000 in both it is left out.
 */
const shareOf = ({ row, place }: RowProps) =>
  row.netCents !== row.grossCents && `Store share ${place.money(row.netCents)}`;

export const ledgerColumns = (place: EscrowPlace): Column<PayoutLedgerRow>[] => [
  { key: 'reference', label: 'Order or reference', width: 200, render: (row) => row.reference },
  { key: 'customer', label: 'Customer', flex: 2.2, render: (row) => row.customerName },
  {
    key: 'amount',
    label: 'Amount',
    width: 180,
    align: 'right',
    render: (row) => (
      <>
        <Money cents={row.grossCents} currency={place.currency} weight="bold" />
        <Text as="div" variant="sm" tone="muted">
          {shareOf({ row, place })}
        </Text>
      </>
    ),
  },
  {
    key: 'state',
    label: 'Status',
    width: 160,
    render: (row) => (
      <Text weight="semiBold" tone={row.state === 'paid' ? 'muted' : TONES[row.state]}>
        {row.stateLabel}
      </Text>
    ),
  },
  { key: 'date', label: 'Date', width: DATE_TIME_PX, render: (row) => place.when(row.dateIso) },
];

/**
 * The selected flag and the press handler are gathered in press and passed on whole; the flag also
 * picks the spoken hint.
 */
export function LedgerCard({ row, place, ...press }: RowProps & { selected: boolean; onPress(): void }) {
  const [amount, when] = [place.money(row.grossCents), place.when(row.dateIso)];
  return (
    <ListRow
      {...press}
      title={row.customerName}
      subtitle={`${row.reference} · ${when}`}
      detail={shareOf({ row, place })}
      value={amount}
      note={row.stateLabel}
      noteTone={row.state === 'paid' ? undefined : TONES[row.state]}
      accessibilityLabel={[row.customerName, amount, row.stateLabel, when].join(', ')}
      accessibilityHint={press.selected ? 'Collapses the details' : 'Shows the details'}
    />
  );
}

export function LedgerDetails({ row, place }: RowProps) {
  // A dispute reason comes before a hold reason. It is shown only for rows in review, even if a
  // row in another state carries one.
  const reason = row.record.escrowDisputeReason ?? row.record.escrowHoldReason;
  return (
    <Stack gap="xs" padding="md" align="start">
      {row.items.map((item) => {
        // A selected quantity of 0 falls through to the base quantity because of the || operator:
        // 0 selected and 3 base counts 3.
        const quantity = countText({
          quantity: item.selectedQuantity || item.baseQuantity,
          unit: soldUnit(item) ?? '',
        });
        return (
          <Text key={item.id} as="p">
            {[item.productName, quantity, place.money(item.subtotalCents)].join(' · ')}
          </Text>
        );
      })}
      {row.items.length === 0 && (
        <Text as="p" tone="muted">
          {row.kind === 'collect' ? 'Collect payment, no line items.' : 'No line items on this hold.'}
        </Text>
      )}
      {row.state === 'review' && reason && (
        <Text as="p" tone="danger">
          {reason}
        </Text>
      )}
      {row.kind === 'goods' && (
        <Button
          size="sm"
          variant="secondary"
          title="Open in Orders"
          aria-label={`Open order ${row.reference} in Orders`}
          onPress={() => openInOrders(row.id)}
        />
      )}
    </Stack>
  );
}
