/*
 * Holds the layouts of library reports against the answers of a test cloud, then against rows
 * written here. The first test runs over every report that names its columns, so a field that is
 * misspelt or no longer sent shows up by the id of its report. The others check what a phone's row
 * tells and how a report without a layout finds its fields.
 */
import { expect, test } from 'vitest';
import { useTestCloud } from '#tests/cloud.ts';
import { phoneLines } from './library-cells.ts';
import { labelOf, libraryLayout } from './library-layout.ts';
import { aboutReport, CC_ARTIFACT_META } from './library-reports.ts';

const cloud = useTestCloud();

test('every column and figure of a layout is a field that the cloud sends, and a period is offered where it counts', async () => {
  const till = await cloud.signIn('abena');
  const [store] = await cloud.rows('stores', { id: till.storeId });
  // A report without named columns takes its fields from the rows themselves, so there is nothing
  // to hold against them.
  for (const id of Object.keys(CC_ARTIFACT_META).filter((id) => aboutReport(id).columns)) {
    const path = `/merchants/${store!.merchant_id}/reports/${id}/data?from=2020-01-01&to=2099-12-31`;
    const data = await till.succeed('GET', path);
    // The cloud's own wording has to agree with `isOfNow`, which decides whether a period can be
    // chosen.
    expect(data.coverage.label.includes('As of now'), id).toBe(Boolean(aboutReport(id).isOfNow));
    const { fields, figures } = libraryLayout(id, data);
    // `basket` is worked out from two fields and not sent by that name, so it is added by hand.
    // Only the first row is looked at.
    const sent = Object.keys({ basket: 'of two fields', ...data.totals, ...data.rows[0] });
    expect(sent, id).toEqual(expect.arrayContaining([...fields, ...figures]));
  }
});

test('on a phone, goods are told of where they lay and not of the outlet that filed them', () => {
  const store_name = 'Adum';
  const meta = (row: object) => phoneLines({ product: 'Rice', store_name, ...row }).meta;
  expect(meta({ location: 'Depot', adjustment_type: 'Loss' })).toBe('Loss · Depot');
  expect(meta({ source: 'Depot', destination: 'Tafo' })).toBe('Depot → Tafo');
  expect(meta({})).toBe('Adum');
  expect(meta({ customer_name: 'Ama', status: 'In escrow' })).toBe('Rice · In escrow · Adum');
});

test('a report without a layout shows the fields that came, but no ids', () => {
  // `note` is null in both rows and is left out; `table` is in the second row alone and is kept.
  const rows = [
    { sale_id: 's1', at: '2026-03-01T09:00:00Z', cashier_name: 'Ama', tip_cents: 500, note: null },
    { sale_id: 's2', at: '2026-03-01T10:00:00Z', cashier_name: 'Kofi', tip_cents: 250, note: null, table: 4 },
  ];
  const { fields, figures } = libraryLayout('tips', { rows, totals: { tip_cents: 750 } });
  expect(fields.map((field) => labelOf(field, 'tips'))).toEqual(['Cashier', 'Tip', 'Table']);
  expect(figures).toEqual(['tip_cents']);
});
