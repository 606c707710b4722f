/*
 * Reports the sale lines of one outlet that went below the public price, for a preset or a custom
 * range of dates. The picked outlet gives the time zone, the zone and the preset give the dates,
 * and outlet and dates together make the query. Its rows feed the tiles, the table, the phone rows
 * and the CSV file. The small helpers at the top hold the tests and texts for a line, so that a
 * count in a tile and the mark on a row follow the same rule.
 */
import { useState } from 'react';
import { useSeesCost } from '#features/auth/use-permission.ts';
import { MerchantOutletPickerChips } from '#features/merchant/kit/pieces.tsx';
import { useMerchantOutletPicker } from '#features/merchant/use-outlet-picker.ts';
import { useCloudQuery } from '#features/shared/use-cloud-query.ts';
import { useStoreTimezone } from '#features/shared/use-store-timezone.ts';
import { useSafeBackHandler } from '#features/shell/navigation.tsx';
import { formatBusinessDates, formatStoreDateTime } from '#lib/calendar/index.ts';
import { buildCsv, spreadsheetText } from '#lib/csv.ts';
import { countText } from '#lib/trade/goods/unit-counts.ts';
import { errorMessage } from '#lib/values.ts';
import type { AgreedLine } from '#services/reports/library/outlet-reports.ts';
import { agreedPricesQuery } from '#services/reports/library/queries.ts';
import { reportExportService } from '#services/reports/report-export.ts';
import { isBelowCost } from '#services/till/price-arithmetic.ts';
import { ListRow, moneyFigure, showWarningToast, Text } from '#ui/index.ts';
import type { QuickDateId } from '../frame/date-presets.ts';
import { ReportFrame } from '../frame/report-frame.tsx';
import { formatCount, kpi, moneyColumn } from '../till/report-parts.tsx';
import { useTillDatePreset, useTillReportGate } from '../use-till-report-gate.ts';
import { CustomDates } from './library-filters.tsx';

const amountOf = ({ quantity, unit }: AgreedLine) => countText({ quantity, unit: unit ?? '' });

/**
 * Both figures are for one unit and in cents, so the quantity sold plays no part.
 */
const losesMoney = (line: AgreedLine) => isBelowCost(line.unit_price_cents, line.unit_cost_cents);

/** Sold below what the outlet charged, and nobody who may agree to that did. */
const isUnapproved = (line: AgreedLine) => !line.approver_name && !line.is_old_price;

/**
 * An approver's name comes first, even on an old-price line. Without one, the old-price flag
 * decides between the other two texts.
 */
const approvalOf = (line: AgreedLine) => line.approver_name ?? (line.is_old_price ? 'Old price' : 'No approver');

/**
 * Tooltip for every line flagged as old price, including one that also has an approver.
 */
const OLD_PRICE_HINT =
  'From a till without a network or an order that was raised at the price of its day, at a price that was taken back within a day, or sold for less than half of today’s price';

/**
 * Headers and values are paired by position only, so a new column must go into both lists at the
 * same place. Text goes through `spreadsheetText`, while figures are passed as they are. Amounts
 * stay in cents: 12.50 is written as 1250.
 */
const csvOf = (rows: readonly AgreedLine[]) =>
  buildCsv(
    [
      'sale_id',
      'sold_at',
      'product',
      'approved_by',
      'cashier',
      'quantity',
      'public_cents',
      'agreed_cents',
      'given_away_cents',
      'unit',
    ],
    rows.map((line) => [
      ...[line.sale_id, line.sold_at, line.product_name, line.approver_name, line.cashier_name].map(spreadsheetText),
      line.quantity,
      line.public_unit_price_cents,
      line.unit_price_cents,
      line.given_away_cents,
      spreadsheetText(line.unit),
    ]),
  );

export function AgreedPricesReportScreen() {
  const { outlets, storeId, setManagedStoreId, empty } = useMerchantOutletPicker();
  const { currency, money, canExport } = useTillReportGate('reports:view_financial');
  const seesCost = useSeesCost();
  const timezone = useStoreTimezone(storeId);
  // `from` and `to` are set only by a custom range, which leaves the preset beneath it in place.
  // Choosing a preset replaces the whole object and so drops the custom dates; merging it in
  // instead would let them go on overriding the new preset.
  const [period, setPeriod] = useState<{ preset: QuickDateId; from?: string; to?: string }>({ preset: 'thisMonth' });
  const { start, end } = useTillDatePreset(timezone, period.preset);
  // Each end falls back on its own to that of the preset, so a range with only `from` set still
  // has an end.
  const { from = start, to = end } = period;
  // Null while no outlet is picked, as there is nothing to ask for yet.
  const read = useCloudQuery(agreedPricesQuery, storeId ? { storeId, from, to } : null);
  const rows = read.data?.rows ?? [];
  // A failed export ends in a warning toast here, as the menu item does not wait for the promise.
  // The file name carries only the first day of the range.
  const download = () =>
    reportExportService
      .exportCsv(`agreed_prices_${from}`, csvOf(rows))
      .catch((cause) => showWarningToast(errorMessage(cause)));

  // With `empty` set, the frame is told that it has data and is not loading, so it does not wait
  // for a read that will not start. "Given away" is the total that came with the data, while the
  // other tiles are counted from the rows. One sale can have several lines, so the key adds the
  // row's place: two lines of sale `s1` in front become `s1:0` and `s1:1`.
  return (
    <ReportFrame<AgreedLine>
      subtitle={formatBusinessDates(from, to)}
      onBack={useSafeBackHandler('/merchant/reports')}
      loading={read.loading && !empty}
      hasData={read.data !== undefined || empty}
      error={read.error}
      needsNetwork={read.needsNetwork}
      onRetry={read.reload}
      dateRangeId={period.from ? 'custom' : period.preset}
      defaultDateRangeId="thisMonth"
      onDateRangeSelect={(preset) => setPeriod({ preset })}
      filtersSlot={
        <CustomDates {...period} onCustomRange={(first, last) => setPeriod({ ...period, from: first, to: last })} />
      }
      lead={<MerchantOutletPickerChips scrolls outlets={outlets} selectedId={storeId} onSelect={setManagedStoreId} />}
      exportMenu={
        canExport
          ? { items: [{ key: 'csv', label: 'Download CSV', disabled: !read.data, onPress: download }] }
          : undefined
      }
      kpis={[
        kpi('Given away', money(read.data?.totals.given_away_cents ?? 0)),
        kpi('Lines', formatCount(rows.length)),
        kpi('Not approved', formatCount(rows.filter(isUnapproved).length)),
        ...(seesCost ? [kpi('Below cost', formatCount(rows.filter(losesMoney).length))] : []),
      ]}
      columnPrefsId="cc-agreed_prices"
      tableTitle="Lines below the public price"
      rows={rows}
      keyExtractor={(line) => `${line.sale_id}:${rows.indexOf(line)}`}
      columns={[
        { key: 'product_name', label: 'Product', width: 180 },
        { key: 'sold_at', label: 'Sold', width: 160, render: (line) => formatStoreDateTime(line.sold_at, timezone) },
        {
          key: 'approver_name',
          label: 'Approved by',
          width: 130,
          // Red and tooltip never meet on one line: the old-price flag that brings the tooltip
          // also keeps the line from counting as unapproved.
          render: (line) => (
            <Text
              tone={isUnapproved(line) ? 'danger' : undefined}
              title={line.is_old_price ? OLD_PRICE_HINT : undefined}
            >
              {approvalOf(line)}
            </Text>
          ),
        },
        { key: 'cashier_name', label: 'Cashier', width: 130 },
        { key: 'quantity', label: 'Qty', width: 100, align: 'right', render: amountOf },
        moneyColumn('public', 'Public', 100, (line) => line.public_unit_price_cents ?? 0),
        {
          key: 'agreed',
          label: 'Sold at',
          width: 100,
          align: 'right',
          render: (line) => (
            <Text
              numeric
              tone={losesMoney(line) ? 'danger' : undefined}
              title={losesMoney(line) ? 'Below cost' : undefined}
            >
              {money(line.unit_price_cents)}
            </Text>
          ),
        },
        moneyColumn('given', 'Given away', 110, (line) => line.given_away_cents, rows),
      ]}
      renderMobileRow={(line) => (
        <ListRow
          title={line.product_name}
          subtitle={`${amountOf(line)} × ${money(line.unit_price_cents)} · ${approvalOf(line)}`}
          {...moneyFigure(line.given_away_cents, currency)}
          note={losesMoney(line) && 'Below cost'}
          noteTone="danger"
        />
      )}
      emptyTitle="No agreed prices in this range"
    />
  );
}
