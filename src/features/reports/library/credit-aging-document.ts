/*
 * Builds the credit aging report as one HTML string, with a heading, the coverage label and a
 * table with a line for each row.
 */
import { html, htmlDocument } from '#lib/html.ts';
import type { ReportData } from '#services/reports/library/api.ts';
import { cellText } from './library-cells.ts';

/**
 * Field and heading, in column order; `cellText` formats by field name, so a renamed key changes
 * the cell too.
 */
const COLUMNS = Object.entries({
  customer_name: 'Customer',
  store_name: 'Outlet',
  outstanding_cents: 'Outstanding',
  bucket: 'Bucket',
  unaged: 'Unaged',
  aging_method: 'Method',
});

const STYLES = `body { margin: 24px; font-family: sans-serif } h1 { font-size: 20px }
  table { width: 100%; border-collapse: collapse }
  th, td { padding: 8px; border: 1px solid #ddd; font-size: 12px; text-align: left }`;

/**
 * Without data it still gives a whole document, with headings over an empty table.
 */
export const creditAgingDocument = (
  data: Pick<ReportData, 'rows' | 'coverage'> | undefined,
  money: (cents: number) => string,
): string =>
  htmlDocument(
    'Credit aging',
    STYLES,
    html`<h1>Credit aging</h1><p>${data?.coverage?.label ?? ''}</p>
      <table><thead><tr>${COLUMNS.map(([, label]) => html`<th>${label}</th>`)}</tr></thead>
      <tbody>${(data?.rows ?? []).map((row) => html`<tr>${COLUMNS.map(([key]) => html`<td>${cellText(key, row, money)}</td>`)}</tr>`)}</tbody></table>`,
  );
