import type { LocalDb } from '#db/types.ts';
// The tax to remit for a period, by component. A return counts in the period of its sale.

import { withLocalDb } from '#db/connection.ts';
import { jsonOrEmpty } from '#db/json-sql.ts';
import { rowsKeptHere } from '#db/kept-here.ts';
import { buildCsv, spreadsheetText } from '#lib/csv.ts';
import { allocateCents, wholeCents } from '#lib/money.ts';
import { GHANA_TAXES } from '#lib/trade/money/ghana-taxes.ts';
import { returnedTaxSql } from '#lib/trade/money/refunds.ts';
import { shareTax } from '#lib/trade/money/tax.ts';
import { CALLED_OFF, NEVER_COUNTED } from '#lib/trade/orders/called-off.ts';
import { leftBehindTaxSql } from '#lib/trade/orders/short-supply.ts';
import { asRecord, firstText, sumBy } from '#lib/values.ts';
import { legacyLocalToSales } from '#services/sales/projection/legacy-local-to-sales.ts';
import { inventoryReportPeriod } from '../inventory-analytics.ts';
import { readInParts } from '../read-in-parts.ts';

export interface TaxComponentRow {
  code: string;
  name: string;
  collectedCents: number;
  creditedCents: number;
  netCents: number;
}

export interface TaxWindow {
  from: string;
  to: string;
}

const BUILT_IN = new Map(GHANA_TAXES.map(({ code, name }) => [code, name]));

/** By the device's clock, both ends included. */
export function taxWindowOf(preset: string, now?: Date): TaxWindow {
  const { startDate: from, endDate: to } = inventoryReportPeriod(preset, now);
  return { from, to };
}

/** Some sales carry their breakdown only inside `source`. */
const COMPONENTS = `COALESCE(NULLIF(${jsonOrEmpty('s.tax_breakdown')} -> '$.components', '[]'),
  ${jsonOrEmpty('s.source')} -> '$.tax_breakdown.components') AS components`;

/** For returns too: the tax of a sale that was voided later is not collected, so none of it is given back. */
const SALE_COUNTS = `s.store_id = ? AND s.placed_at >= ? AND s.placed_at < ? AND s.deleted_at IS NULL
  AND s.total_cents >= 0 AND NOT ${NEVER_COUNTED.sql('s.lifecycle_status')}`;

const SALES = `SELECT ${COMPONENTS}, s.tax_cents AS taxCents, ${leftBehindTaxSql('s')} AS missingCents
  FROM sales s WHERE ${SALE_COUNTS}`;

/**
 * A sale's returns together give back the tax of their goods, and all of it all of the tax, in however many returns. Of
 * one whose transaction is not here only the amount is known: 50 refunded of 100 with 15 VAT give back 7.50.
 */
const RETURNS = `SELECT ${COMPONENTS}, s.total_cents AS totalCents,
    sum(iif(t.id IS NULL, 0, ${returnedTaxSql('t')})) AS taxCents,
    sum(iif(t.id IS NULL, abs(r.total_refund_cents), 0)) AS refundCents
  FROM sales s CROSS JOIN sale_returns r ON r.sale_id = s.id LEFT JOIN transactions t ON t.id = r.id
  WHERE ${SALE_COUNTS} AND +r.store_id = s.store_id AND r.deleted_at IS NULL
    AND COALESCE(r.refund_status, r.status, '') <> 'failed'
    AND NOT ${CALLED_OFF.sql('COALESCE(r.refund_status, r.status)')} GROUP BY s.id`;

type Stored = { components: string | null };

function componentsOf({ components }: Stored) {
  const list: unknown = JSON.parse(components ?? 'null');
  return (Array.isArray(list) ? list : []).map(asRecord).map((entry) => {
    const code = firstText(entry.code)
      ?.toUpperCase()
      .replace(/^GET_FUND$/, 'GETFUND');
    return { code: code ?? 'TAX', name: firstText(entry.name, code) ?? 'Tax', cents: wholeCents(entry.cents) };
  });
}

export async function loadTaxReport(
  storeId: string,
  { from, to }: TaxWindow,
  db?: LocalDb,
): Promise<TaxComponentRow[]> {
  // A return made on this device has no `sale_returns` row until then.
  await withLocalDb((db) => legacyLocalToSales(db, storeId, null, { reach: 'sample' }), db);
  const read = <T>(sql: string) =>
    readInParts<Stored & T>(sql, storeId, Date.parse(from), Date.parse(to) + 1, undefined, db);
  const sales = await read<{ taxCents: number; missingCents: number }>(SALES);
  const returns = await rowsKeptHere(() =>
    read<{ totalCents: number; taxCents: number; refundCents: number }>(RETURNS),
  );

  const rows = new Map<string, Omit<TaxComponentRow, 'netCents'>>();
  const rowOf = (code: string, name: string) => {
    const row = rows.get(code) ?? { code, name, collectedCents: 0, creditedCents: 0 };
    rows.set(code, row);
    return row;
  };
  for (const [code, name] of BUILT_IN) rowOf(code, name);
  for (const sale of sales) {
    const components = componentsOf(sale);
    const charged = sumBy(components, ({ cents }) => cents);
    for (const { code, name, cents } of shareTax(components, charged - sale.missingCents))
      rowOf(code, name).collectedCents += cents;
    if (components.length === 0 && sale.taxCents > 0)
      rowOf('TAX', 'Tax').collectedCents += sale.taxCents - sale.missingCents;
  }
  for (const sold of returns) {
    const components = componentsOf(sold);
    const charged = sumBy(components, ({ cents }) => cents);
    const returned = sold.taxCents + allocateCents(charged, sold.refundCents, sold.totalCents);
    for (const { code, name, cents } of shareTax(components, Math.min(charged, returned)))
      rowOf(code, name).creditedCents += cents;
  }
  return [...rows.values()]
    .filter((row) => BUILT_IN.has(row.code) || row.collectedCents !== 0 || row.creditedCents !== 0)
    .map((row) => ({ ...row, netCents: row.collectedCents - row.creditedCents }))
    .sort((a, b) => a.code.localeCompare(b.code));
}

export const buildTaxCsv = (rows: readonly TaxComponentRow[]): string =>
  buildCsv(
    ['tax', 'collected_cents', 'returns_cents', 'net_due_cents'],
    rows.map((row) => [spreadsheetText(row.name), row.collectedCents, row.creditedCents, row.netCents]),
  );
