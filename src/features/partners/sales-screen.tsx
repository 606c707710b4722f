/*
 * Reports what an outlet sold to partners over a range of days, as totals, a table by partner and
 * single sale lines. The screen holds the range and the chosen partner, and both feed one sales
 * query, so changing either changes the figures, table and lines together. The partner list is a
 * separate read that only fills the select field. Amounts are kept in cents and formatted with the
 * outlet's currency at the point of display.
 */
import { useState } from 'react';
import { useCloudQuery } from '#features/shared/use-cloud-query.ts';
import { router } from '#features/shell/navigation.tsx';
import { addCalendarDay, calendarYmd, formatStoreDateTime } from '#lib/calendar/index.ts';
import { counted } from '#lib/quantity.ts';
import { nowMs } from '#lib/time.ts';
import { countText } from '#lib/trade/goods/unit-counts.ts';
import { dotted } from '#lib/values.ts';
import { formatPartnerMoney, partnerSaleHistoryHref } from '#services/partners/partner-text.ts';
import type { PartnerSaleLine, PartnerSalesRow } from '#services/partners/partners-api.ts';
import { partnerSalesQuery, partnersQuery } from '#services/partners/queries.ts';
import {
  type Column,
  DataTable,
  DateRangeField,
  Grid,
  ListRow,
  LoadState,
  PageStats,
  Section,
  VirtualList,
} from '#ui/index.ts';
import { PartnerSelect } from './partner-select.tsx';
import { PartnersPage, useGatedScope } from './partners-frame.tsx';

/**
 * Stands for no partner filter. Its id marks the choice inside the select field and is swapped out
 * before the query is made.
 */
const ALL = { id: 'all', label: 'All partners' };

/**
 * The key names both the column and the row field that render reads, so only the two listed cents
 * fields are accepted.
 */
const money = (key: 'discount_cents' | 'total_cents', label: string, currency: string): Column<PartnerSalesRow> => ({
  key,
  label,
  width: 132,
  align: 'right',
  render: (row) => formatPartnerMoney(row[key], currency),
});

/**
 * The coupons column takes the shared money column and adds hideBelow, so it can give way on a
 * narrow table while the total stays.
 */
const columnsIn = (currency: string): Column<PartnerSalesRow>[] => [
  { key: 'partner_name', label: 'Partner', flex: 2 },
  { key: 'sale_count', label: 'Sales', width: 72, align: 'right' },
  { ...money('discount_cents', 'Coupons', currency), hideBelow: 560 },
  money('total_cents', 'Total', currency),
];

/**
 * Takes the currency first and returns the row renderer, since the list passes only the line. The
 * subtotal is the main value and the note shows how it is made up, such as a quantity times the
 * unit price. A line without a product name is titled "Product".
 */
const renderLineIn = (currency: string) => (line: PartnerSaleLine) => (
  <ListRow
    showChevron
    title={line.product_name ?? 'Product'}
    subtitle={dotted(formatStoreDateTime(line.sold_at), line.customer_name, line.partner_name)}
    value={formatPartnerMoney(line.subtotal_cents, currency)}
    note={`${countText({ quantity: line.quantity, unit: line.unit ?? '' })} × ${formatPartnerMoney(line.unit_price_cents, currency)}`}
    onPress={() => router.push(partnerSaleHistoryHref(line.sale_id))}
  />
);

function lastThirtyDays() {
  const to = calendarYmd(new Date(nowMs()));
  // Both ends count, so 29 days back gives 30 days: a range ending on 30 March starts on 1 March.
  return { from: addCalendarDay(to, -29), to };
}

export function PartnerSalesScreen() {
  const { storeId, currency } = useGatedScope();
  // The function itself is passed, so React works out the default range on the first render only
  // and later renders keep the user's choice.
  const [range, setRange] = useState(lastThirtyDays);
  const [chosen, setChosen] = useState(ALL.id);
  const partners = useCloudQuery(partnersQuery, { storeId });
  // The range is spread into from and to. The id 'all' belongs to the select field alone and must
  // not reach the query as if it were a partner's id.
  const sales = useCloudQuery(partnerSalesQuery, { storeId, ...range, partnerId: chosen === ALL.id ? '' : chosen });
  return (
    <PartnersPage keepSubtitle subtitle="Sold here on partner terms, before returns." onRefresh={sales.reload}>
      <Grid min={300}>
        <DateRangeField value={range} onChange={setRange} />
        <PartnerSelect first={ALL} partners={partners.data ?? []} value={chosen} onChange={setChosen} />
      </Grid>
      <LoadState
        shape="figures table"
        of={sales}
        isEmpty={({ rows }) => rows.length === 0}
        empty="No partner sales in this period."
      >
        {({ rows, totals, lines }) => (
          <>
            <PageStats
              items={[
                { label: 'Sold', value: formatPartnerMoney(totals.total_cents, currency) },
                { label: 'Sales', value: String(totals.sale_count) },
                { label: 'Coupons', value: formatPartnerMoney(totals.discount_cents, currency) },
              ]}
            />
            <DataTable
              label="Sales by partner"
              variant="list"
              columns={columnsIn(currency)}
              rows={rows}
              keyExtractor={(row) => row.partner_id}
              renderCard={(row) => (
                <ListRow
                  title={row.partner_name}
                  subtitle={counted(row.sale_count, 'sale')}
                  value={formatPartnerMoney(row.total_cents, currency)}
                />
              )}
            />
            <Section title="Sale lines" hint="Before coupons. Open a line to see its sale.">
              <VirtualList
                surface
                label="Sale lines"
                rows={lines.map((line, at) => ({ ...line, id: `${line.sale_id}:${at}` }))}
                renderRow={renderLineIn(currency)}
              />
            </Section>
          </>
        )}
      </LoadState>
    </PartnersPage>
  );
}
