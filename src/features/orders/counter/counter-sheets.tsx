/*
 * Holds the sheets that open over a counter ticket: one to choose how the customer pays, one to
 * pick something other than the next step, and one to tick the lines that are short. None of them
 * saves anything; each hands the choice to its parent through a callback, and the parent closes
 * the sheet. They share the same base props, which go straight on to `Sheet`.
 */
import { useState } from 'react';
import { formatCurrency } from '#lib/money.ts';
import { countText } from '#lib/trade/goods/unit-counts.ts';
import { toggled } from '#lib/values.ts';
import {
  type CounterTender,
  type CounterTicket,
  TENDER_LABELS,
} from '#services/sales/fulfillment/counter/counter-ticket.ts';
import { Button, Card, Checkbox, Grid, Icon, type IconName, ListRow, Sheet, Stack, Text } from '#ui/index.ts';

interface CounterSheetProps {
  visible: boolean;
  /**
   * With null the sheets draw nothing at all, even when `visible` is true.
   */
  ticket: CounterTicket | null;
  onClose(): void;
}

/**
 * The tiles appear in this order.
 */
const TENDER_TILES: [CounterTender, IconName][] = [
  ['cash', 'cash-outline'],
  ['momo', 'phone-portrait-outline'],
  ['card', 'card-outline'],
  ['account', 'person-outline'],
];

/**
 * The heading asks for `ticket.totalCents`, so a caller that wants another sum, such as what is
 * still owed, must pass a ticket with that figure in its place.
 */
export function TenderSheet({
  ticket,
  currency,
  onTender,
  ...sheet
}: CounterSheetProps & { currency: string; onTender(tender: CounterTender): void }) {
  if (!ticket) return null;
  return (
    <Sheet
      {...sheet}
      title={`Take ${formatCurrency(ticket.totalCents, currency)}`}
      subtitle={`${ticket.customerName} · how is the customer paying?`}
    >
      <Stack gap="md">
        <Grid min={150} gap="sm">
          {TENDER_TILES.map(([id, icon]) => (
            <Card key={id} accessibilityLabel={`Take payment by ${TENDER_LABELS[id]}`} onPress={() => onTender(id)}>
              <Stack gap="sm" align="center">
                <Icon name={icon} size={28} color="var(--primary-ink)" />
                <Text weight="semiBold">{TENDER_LABELS[id]}</Text>
              </Stack>
            </Card>
          ))}
        </Grid>
        <Text as="p" variant="sm" tone="muted">
          Cash, mobile money, and card settle the sale to Paid out. On account leaves it Unpaid and adds the amount to
          the customer's Due.
        </Text>
      </Stack>
    </Sheet>
  );
}

/**
 * `Id` is generic so that `onPick` gets back the caller's own set of ids and not just any string.
 */
export interface CounterException<Id extends string> {
  id: Id;
  label: string;
  detail: string;
  icon: IconName;
  /**
   * Only colours the row as dangerous; no confirmation is asked here.
   */
  destructive?: boolean;
}

export function MoreSheet<Id extends string>({
  ticket,
  exceptions,
  onPick,
  ...sheet
}: CounterSheetProps & { exceptions: readonly CounterException<Id>[]; onPick(id: Id): void }) {
  if (!ticket) return null;
  return (
    <Sheet {...sheet} flush title="Something else" subtitle={`${ticket.customerName} · ${ticket.number}`}>
      {exceptions.map(({ id, label, detail, icon, destructive }) => (
        <ListRow
          key={id}
          leading={<Icon name={icon} size={24} color={destructive ? 'var(--danger-ink)' : undefined} />}
          title={<Text tone={destructive ? 'danger' : undefined}>{label}</Text>}
          subtitle={detail}
          onPress={() => onPick(id)}
        />
      ))}
    </Sheet>
  );
}

export function ShortItemsSheet({
  ticket,
  currency,
  onConfirm,
  ...sheet
}: CounterSheetProps & { currency: string; onConfirm(lineIds: string[]): void }) {
  // Starts from the lines already marked short, and is read only on mount. Ticks therefore outlast
  // hiding the sheet, and later changes to the ticket don't alter them. It stands above the null
  // check because hooks must run on every render.
  const [shortIds, setShortIds] = useState(() => ticket?.items.filter(({ short }) => short).map(({ id }) => id) ?? []);
  if (!ticket) return null;
  // Save is open with nothing ticked too, and then hands over an empty list.
  const footer = (
    <Stack gap="sm" grow>
      <Text variant="sm" tone="muted" align="center">
        {shortIds.length > 0 ? `${shortIds.length} line(s) short` : 'Nothing short — all lines available'}
      </Text>
      <Button title="Save" aria-label="Save short lines" fullWidth onPress={() => onConfirm(shortIds)} />
    </Stack>
  );
  // Quantities may be fractions, so each line's price is rounded to whole cents: 2.5 at 333 cents
  // is 832.5, shown as 833.
  return (
    <Sheet {...sheet} title="What is short?" subtitle="Tap the lines you cannot supply today" footer={footer}>
      <Stack gap="sm">
        {ticket.items.map(({ id, name, qty, uom, unitPriceCents }) => (
          <Checkbox
            key={id}
            aria-label={`${name} short`}
            label={name}
            hint={`${countText({ quantity: qty, unit: uom })} · ${formatCurrency(Math.round(qty * unitPriceCents), currency)}`}
            checked={shortIds.includes(id)}
            onChange={() => setShortIds(toggled(shortIds, id))}
          />
        ))}
      </Stack>
    </Sheet>
  );
}
