/*
 * Checks that reading a job back gives the text a person would see, with commands consumed along
 * with their parameters. The first test goes through readJob as plain text, the other two through
 * the pages made for a browser.
 */
import { expect, test } from 'vitest';
import { cashReceipt, DRAWER_KICK } from '#tests/sample-receipts.ts';
import { escposToHtml } from '../html/roll-page.ts';
import { formatReceipt } from '../receipt/formatter.ts';
import { ESCPOS } from './commands.ts';
import { PRINTER_PROFILES } from './profiles.ts';
import { escposToPlainText } from './read.ts';

// The letters around each command show both kinds of error: a parameter left behind as text, or a
// "B" swallowed with it. A spacing of 10 has the same code as a line feed and must not end the
// line.
test.each([
  ['line spacing', ESCPOS.LINE_SPACING(36)],
  ['line spacing whose parameter is a line feed', ESCPOS.LINE_SPACING(10)],
  ['the drawer kick', DRAWER_KICK],
  ['barcode settings', ESCPOS.BARCODE_HEIGHT(80) + ESCPOS.BARCODE_WIDTH(50) + ESCPOS.BARCODE_TEXT_BELOW],
  ['a counted barcode', ESCPOS.BARCODE(ESCPOS.EAN13, '6034000181013')],
  ['a barcode that ends in NUL', '\x1dk\x026034000181013\0'],
  ['a QR code', ESCPOS.QR_CODE('x'.repeat(300))],
  ...Object.entries(PRINTER_PROFILES).map(([id, { commands }]) => {
    // The line feed would rightly add a line, and qrCode is a function, not a string.
    const { lineFeed, qrCode, ...others } = commands;
    return [`the commands of ${id}`, Object.values(others).join('')];
  }),
])('leaves nothing of %s in the text', (_, commands) => {
  expect(escposToPlainText(`A${commands}B`)).toBe('AB');
});

// The paper breaks the long name in two, so the page has to join the pieces again.
test('a shop name that takes two lines on paper is one heading on a page', () => {
  const receipt = { ...cashReceipt(), store: { name: 'Adwoa Konadu and Daughters Provisions and Cold Store Limited' } };
  expect(formatReceipt(receipt).html).toContain(`>${receipt.store.name}</p>`);
});

test('shows a job as a page with its styles and its QR code, and markup as typed', () => {
  const job = `${ESCPOS.INIT}${ESCPOS.ALIGN_CENTER}${ESCPOS.BOLD_ON}<b>M&M</b>\n${ESCPOS.QR_CODE('stamp')}\n`;
  const html = escposToHtml(job + ESCPOS.FEED_LINES(6));
  // The feed of six lines at the end must add no styled paragraph, and the typed tags must come
  // out escaped.
  expect(html.match(/<p .*/g)).toEqual(['<p class="center bold">&lt;b&gt;M&amp;M&lt;/b&gt;</p>']);
  expect(html).toContain('<img alt="QR" width="160" height="160" src="data:image/svg+xml');
});
