/*
 * Shows one store's field work for one business day, as a table or as cards, with chips and
 * search. The route parameters give a starting scope: a day, a kind, a visit or a rep. Rows are
 * loaded from the local database for the whole day and narrowed to that scope afterwards, so only
 * changing the day or store asks the database again. Pressing a row leads on to sales, an order or
 * the customer.
 */
import { useState } from 'react';
import { buildCustomerDetailHref } from '#features/customers/account/detail-href.ts';
import { useLocalQuery } from '#features/shared/use-local-query.ts';
import { useStoreTimezone } from '#features/shared/use-store-timezone.ts';
import { router, useRouteParams, useSafeBackHandler } from '#features/shell/navigation.tsx';
import { useTillCurrency } from '#features/till/use-till-currency.ts';
import { addCalendarDay, businessDateInTimezone } from '#lib/calendar/business-dates.ts';
import { counted } from '#lib/quantity.ts';
import { nowMs, parseTimeMs } from '#lib/time.ts';
import { RETURNS_STAY_IN } from '#lib/trade/field/figure-notes.ts';
import { dotted } from '#lib/values.ts';
import {
  type FieldLedgerDrill,
  fieldLedgerHref,
  matchesFieldLedgerScope,
  parseFieldLedgerDrill,
} from '#services/field/ledger/ledger-drill.ts';
import { FIELD_LEDGER_ROW_KINDS, type FieldLedgerRow, loadFieldLedger } from '#services/field/ledger/ledger-rows.ts';
import {
  Button,
  type Column,
  Icon,
  IconButton,
  ListRow,
  Money,
  moneyFigure,
  Row,
  StatusBadge,
  Text,
} from '#ui/index.ts';
import { useFieldIds } from '../gate/field-actor.ts';
import { FieldListPage } from '../list-page/field-list-page.tsx';
import { ALL, type ListModel } from '../list-page/list-model.ts';
import {
  fieldLedgerAgentName,
  fieldLedgerChange,
  fieldLedgerClockLabel,
  fieldLedgerCustomerName,
  fieldLedgerDateHeading,
  fieldLedgerLineSummary,
  fieldLedgerScopeCopy,
  fieldLedgerStatusLabel,
  fieldLedgerTrailingTone,
  FIELD_LEDGER_KINDS as KINDS,
} from './ledger-texts.ts';

/**
 * Chips use the row kinds as their ids, which is what lets chipOf match a row to its chip and a
 * kind from the route preselect one.
 */
const MODEL: ListModel<FieldLedgerRow> = {
  chips: [{ id: ALL, label: 'All' }, ...FIELD_LEDGER_ROW_KINDS.map((id) => ({ id, label: KINDS[id].label }))],
  chipOf: (row) => row.kind,
  // Includes the labels as shown on screen, so a search finds a row by its kind or status as well
  // as by its names.
  searchTexts: (row) => [
    fieldLedgerCustomerName(row),
    fieldLedgerAgentName(row),
    KINDS[row.kind].label,
    fieldLedgerStatusLabel(row),
    fieldLedgerLineSummary(row),
  ],
};

const EMPTY = {
  icon: 'map-outline',
  title: 'No field rows this day',
  hint: 'Only visit-stamped work appears here. Till walk-ins stay on Sales and Orders.',
} as const;

/**
 * The order decides: a van sale opens the sales of its day even if it has a sale id, other rows
 * prefer their order, and the customer is the last choice. A row with none of these does nothing
 * when pressed.
 */
function openRow({ kind, saleId, soldAt, customerId }: FieldLedgerRow, timezone: string | undefined): void {
  // The day is taken in the store's timezone, as a sale near midnight could otherwise open under
  // the wrong date. An unreadable or missing time falls back to today.
  const day = businessDateInTimezone(parseTimeMs(soldAt) ?? nowMs(), timezone);
  if (kind === 'van_sale') router.push({ pathname: '/(tabs)/sales', params: { period: day, openedAt: nowMs() } });
  else if (saleId) router.push({ pathname: '/(tabs)/orders', params: { openOrderId: saleId, openedAt: nowMs() } });
  else if (customerId) router.push(buildCustomerDetailHref(customerId));
}

/**
 * Gives a falsy value for a row without lines, which both callers use to fall back to the status.
 */
const detailOf = (row: FieldLedgerRow) => row.lines && dotted(fieldLedgerChange(row), fieldLedgerLineSummary(row));

/**
 * A function because the amount column needs the currency; the other columns do not depend on it.
 */
const columnsIn = (currency: string): Column<FieldLedgerRow>[] => [
  { key: 'time', label: 'Time', width: 104, render: (row) => fieldLedgerClockLabel(row.occurredAt) },
  { key: 'kind', label: 'Kind', width: 170, render: (row) => <StatusBadge {...KINDS[row.kind]} /> },
  { key: 'customer', label: 'Customer', flex: 1.4, namesRow: true, render: fieldLedgerCustomerName },
  { key: 'rep', label: 'Sales Rep', flex: 1, render: fieldLedgerAgentName },
  {
    key: 'detail',
    label: 'Detail',
    flex: 1.8,
    hideBelow: 860,
    // Takes the tone of the row in either case, whether the text is the line detail or the status.
    render: (row) => <Text tone={fieldLedgerTrailingTone(row)}>{detailOf(row) || fieldLedgerStatusLabel(row)}</Text>,
  },
  {
    key: 'amount',
    label: 'Amount',
    width: 130,
    align: 'right',
    // Zero leaves the cell empty, since false renders nothing; a negative amount is still shown.
    render: (row) => row.amountCents !== 0 && <Money cents={row.amountCents} currency={currency} />,
  },
];

/**
 * The card form of the columns above. A status that merely repeats the kind's label is dropped,
 * because that label already stands in the note.
 */
function LedgerCard({ row, currency, onPress }: { row: FieldLedgerRow; currency: string; onPress(): void }) {
  const { label, tone, icon } = KINDS[row.kind];
  const customer = fieldLedgerCustomerName(row);
  return (
    <ListRow
      accessibilityLabel={`${label} ${customer}`}
      leading={<Icon name={icon} />}
      title={customer}
      subtitle={dotted(fieldLedgerClockLabel(row.occurredAt), row.agentName)}
      detail={detailOf(row) || (fieldLedgerStatusLabel(row) !== label && fieldLedgerStatusLabel(row))}
      {...(row.amountCents !== 0 && moneyFigure(row.amountCents, currency))}
      note={label}
      noteTone={tone}
      onPress={onPress}
    />
  );
}

function StoreFieldLedgerPanel({ drill }: { drill: FieldLedgerDrill }) {
  const { storeId } = useFieldIds();
  const currency = useTillCurrency();
  const timezone = useStoreTimezone(storeId);
  const today = businessDateInTimezone(nowMs(), timezone);
  // Stays unset until a day is chosen by route or arrow, so the panel follows today, even past
  // midnight once it renders again. The initial value is read only at mount.
  const [chosenDay, setDay] = useState(drill.dateYmd);
  const day = chosenDay ?? today;
  // The day is returned together with its rows so that the next line can tell which day the result
  // belongs to.
  const ledger = useLocalQuery(async (db) => ({ day, rows: await loadFieldLedger(storeId, day, db) }), [storeId, day]);
  // While a new day loads, the rows of the previous one may still be held; they are dropped here
  // so that they never appear under the new date.
  const rows = ledger.data?.day === day ? ledger.data.rows : undefined;
  // Keeps the day but drops the visit, rep and kind. Replacing the route means that going back
  // does not return to the narrowed view.
  const seeAll = () => router.replace(fieldLedgerHref({ dateYmd: day }));

  // The query's data is overridden after the spread with the day-checked, scoped rows, while its
  // other fields pass through. The next-day arrow stops at today by comparing day strings, which
  // needs a form that sorts in date order. The returns note depends on the day's rows before
  // narrowing, so it can stand above an empty scope.
  return (
    <FieldListPage
      {...fieldLedgerScopeCopy(drill)}
      onBack={useSafeBackHandler('/store/field-plan')}
      rows={{ ...ledger, data: rows?.filter((row) => matchesFieldLedgerScope(row, drill)) }}
      model={MODEL}
      initialChip={drill.kind}
      searchPlaceholder="Search customer or Sales Rep…"
      metaTitle={(count) => counted(count, 'field row').toUpperCase()}
      columns={columnsIn(currency)}
      renderCard={(row) => <LedgerCard row={row} currency={currency} onPress={() => openRow(row, timezone)} />}
      onRowPress={(row) => openRow(row, timezone)}
      empty={EMPTY}
      phoneHint="Tap a row for Sales, Orders, or customer"
      lead={
        <>
          <Row gap="sm" wrap>
            <Row gap="sm">
              <IconButton icon="chevron-back" label="Previous day" onPress={() => setDay(addCalendarDay(day, -1))} />
              <Text as="h2" variant="md" weight="bold" numeric>
                {fieldLedgerDateHeading(day, today)}
              </Text>
              <IconButton
                icon="chevron-forward"
                label="Next day"
                disabled={day >= today}
                onPress={() => setDay(addCalendarDay(day, 1))}
              />
            </Row>
            {(drill.visitId || drill.agentUserId) && (
              <Button size="sm" variant="secondary" title="See all field rows" onPress={seeAll} />
            )}
          </Row>
          {Boolean(rows?.length) && (
            <Text as="p" variant="sm" tone="muted">
              {RETURNS_STAY_IN}
            </Text>
          )}
        </>
      }
    />
  );
}

export function FieldLedgerScreen() {
  const drill = parseFieldLedgerDrill(useRouteParams());
  // The key is the address of the scope, so a new scope mounts a fresh panel. Without it, the
  // chosen day would survive from the previous scope, since state ignores a changed initial value.
  return <StoreFieldLedgerPanel key={fieldLedgerHref(drill)} drill={drill} />;
}
