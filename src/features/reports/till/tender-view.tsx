/*
 * Builds the chart and table props that present a day close by means of payment. Both functions
 * only reshape the close they are given and hold no state, so the caller supplies the money
 * formatter and the display mode.
 */
import { counted } from '#lib/quantity.ts';
import { type DayClose, formatTenderMethod, type TenderTotal } from '#services/reports/till/day-close.ts';
import { buildPieCells } from '#ui/charts/index.ts';
import { ListRow } from '#ui/index.ts';
import { countColumn, moneyColumn } from './report-parts.tsx';

/**
 * The mode's type is read off the third parameter of buildPieCells, so it follows that signature
 * by itself.
 */
type Look = { money(cents: number): string; mode: Parameters<typeof buildPieCells>[2] };

/**
 * The centre shows net while the slices are tender before returns, so they need not add up to it:
 * slices of 30000 and 20000 cents with 5000 returned surround a net of 45000.
 */
export const tenderChart = ({ tender, netCents }: DayClose, { money, mode }: Look) => ({
  kind: 'pie' as const,
  cells: buildPieCells(
    tender.map(({ method, cents }) => ({ id: method, label: formatTenderMethod(method), value: cents })),
    money,
    mode,
  ),
  centerTitle: 'Net',
  centerValue: money(netCents),
  emptyLabel: 'No tender for this period',
});

export const tenderTable = (close: DayClose, { money }: Look) => ({
  tableTitle: 'Tender',
  columns: [
    { key: 'method', label: 'Tender', width: 180, render: (row: TenderTotal) => formatTenderMethod(row.method) },
    moneyColumn('cents', 'Merchandise', 140, (row) => row.cents, close.tender),
    countColumn('count', 'Tickets', 100, (row) => row.count, close.tender),
  ],
  rows: close.tender,
  // The method serves as the key, so each method may occur only once in the tender list.
  keyExtractor: (row: TenderTotal) => row.method,
  renderMobileRow: (row: TenderTotal) => (
    <ListRow title={formatTenderMethod(row.method)} subtitle={counted(row.count, 'ticket')} value={money(row.cents)} />
  ),
  footerText:
    close.tender.length > 0
      ? `${close.returnCents > 0 ? `Net is this less ${money(close.returnCents)} of returns. ` : ''}Each sale counts in full, also what of it is owed or store credit has paid.`
      : undefined,
});
