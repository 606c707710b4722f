/*
 * Turns a sample receipt into a PDF and follows its cross-reference table back to the objects.
 */
import { expect, test } from 'vitest';
import { cashReceipt } from '#tests/sample-receipts.ts';
import { formatReceipt } from './receipt/formatter.ts';
import { slipToPdf } from './slip-pdf.ts';

test('a slip becomes a PDF whose table leads to each of its objects', async () => {
  const { escpos } = formatReceipt(cashReceipt(), '80mm', { evatEnabled: true, fiscalMode: 'simulator' });
  const bytes = slipToPdf(escpos);
  // Latin-1 gives one character per byte, so the table's byte offsets work as string indexes.
  const file = Buffer.from(bytes).toString('latin1');
  const table = file.slice(Number(/startxref\n(\d+)/.exec(file)?.[1]));
  const objects = [...table.matchAll(/(\d{10}) 00000 n/g)].map(
    ([, offset]) => file.slice(Number(offset)).split('\n')[0],
  );
  // Each offset must land exactly on its object's header.
  expect(objects).toEqual([1, 2, 3, 4, 5, 6].map((id) => `${id} 0 obj`));
  expect(file).toMatch(/\(Change: +GHS30\.00\) Tj/);
});
