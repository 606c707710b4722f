// The day close on paper: a page, and a slip for the receipt printer.
import { html, htmlDocument } from '#lib/html.ts';
import { dayLines, type SumLine, sumText } from '../sum-lines.ts';
import { CASH_EXPECTED_NOTE, cashSalesLines, DRAWER_NOTE, drawerLines } from './cash-drawer.ts';
import { type DayClose, formatTenderMethod, sumsOfClose } from './day-close.ts';
import { DAYS_BEFORE_NOTE, DAYS_BEFORE_TITLE, daysBeforeLines, handInLines } from './hand-in.ts';
import { type DayMoney, fromNetToCash, netToCashNote } from './received.ts';

/** In the words of a shop, what reports call credit extended. */
export const SOLD_ON_ACCOUNT = 'Sold on account';

type FormatMoney = (cents: number) => string;

/**
 * Feeds both the cards of the page and the first block of the slip, in this order. `slipLabel`
 * replaces the label on the slip only, and `plainly` shows on the page only. Discounts and returns
 * are held as positive amounts, so they are negated here; `0 - x` keeps a zero from turning into
 * -0, which some number formats print with a minus.
 */
const figuresOf = (close: DayClose, money: FormatMoney) => [
  { label: 'Gross', value: money(close.grossCents) },
  { label: 'Discounts', value: money(0 - close.discountCents) },
  { label: 'Tax charged', value: money(close.taxChargedCents) },
  { label: 'Returns', value: money(0 - close.returnCents) },
  { label: 'Net', value: money(close.netCents) },
  { label: 'Tax after returns', slipLabel: 'Tax after ret.', value: money(close.taxCents) },
  { label: 'Tickets', value: String(close.txCount) },
  { label: 'Basket', value: money(close.basketCents) },
  {
    label: 'Credit extended',
    slipLabel: 'Credit ext.',
    value: money(close.creditExtendedCents),
    plainly: SOLD_ON_ACCOUNT,
  },
  { label: 'Cash expected', value: money(close.cashExpectedCents) },
];

/** A month's every date would fill the slip. */
const datesOf = ({ businessDates }: DayClose): string =>
  [...new Set([businessDates.at(0), businessDates.at(-1)])].join(' – ');

/**
 * Digits of equal width keep the amounts lined up, and `break-inside` keeps a card from being
 * split between two printed pages. The `total` class is the one that `sumTable` sets.
 */
const STYLES = `body { font: 13px/1.45 system-ui, sans-serif; margin: 24px; font-variant-numeric: tabular-nums }
  h1 { font-size: 20px; margin: 0 } h2 { font-size: 15px; margin: 24px 0 4px } p { margin: 4px 0 }
  dl { display: flex; flex-wrap: wrap; gap: 8px; margin: 16px 0 }
  dl div { min-width: 130px; padding: 8px 12px; border: 1px solid #bbb; border-radius: 6px; break-inside: avoid }
  dt { font-size: 10px; letter-spacing: 0.05em; text-transform: uppercase }
  dd { margin: 0; font-size: 18px; font-weight: 600 }
  table { width: 100%; border-collapse: collapse }
  th, td { padding: 6px 8px; border-bottom: 1px solid #bbb; text-align: right }
  .total { font-weight: 700 }
  th:first-child, td:first-child { text-align: left }`;

/**
 * Rows keep the order of the lines they are given. Only a line with `isTotal` is set in bold, so a
 * table may hold a total in the middle, as the drawer does when hand-in lines follow its "Cash to
 * count".
 */
const sumTable = (title: string, lines: readonly SumLine[], money: FormatMoney) => html`<h2>${title}</h2>
  <table><tbody>
    ${lines.map(({ label, cents, isTotal }) => html`<tr class="${isTotal ? 'total' : ''}"><td>${label}</td><td>${money(cents)}</td></tr>`)}
  </tbody></table>`;

/** Leads to the figures of the other pages. */
const dayText = (close: DayClose, money: FormatMoney): string => sumText(dayLines(sumsOfClose(close)), money);

/**
 * What can be told only with the movements of money at hand. The close alone leads to the figures
 * of other pages and to the expected cash; the drawer and the received money lead on from net to
 * cash. The table of earlier days and its note appear together or not at all.
 */
const moneyTables = (close: DayClose, moved: DayMoney, money: FormatMoney) => {
  const { drawer, handIn, received } = moved;
  return html`
  <p>${dayText(close, money)}</p>
  ${sumTable('Cash drawer', [...drawerLines(drawer), ...handInLines(handIn)], money)}
  <p>${DRAWER_NOTE}</p>
  <p>${sumText(cashSalesLines(close, drawer), money)}</p><p>${CASH_EXPECTED_NOTE}</p>
  ${sumTable('From net to cash', fromNetToCash(received, drawer), money)}
  <p>${netToCashNote(moved)}</p>
  ${handIn.daysBefore.length > 0 && [sumTable(DAYS_BEFORE_TITLE, daysBeforeLines(handIn), money), html`<p>${DAYS_BEFORE_NOTE}</p>`]}`;
};

/**
 * Without `moved` the page ends at the tender table. Title and store name are typed text and must
 * go through `html` like the rest, so that markup in them is shown and not run.
 */
export function buildDayCloseHtml(
  title: string,
  storeName: string,
  close: DayClose,
  money: FormatMoney,
  moved?: DayMoney,
): string {
  const cards = figuresOf(close, money).map(
    ({ label, value, plainly }) => html`<div><dt>${label}</dt><dd>${value}</dd>${plainly}</div>`,
  );
  // A day without tickets leaves only the table head, where the slip prints "none".
  const rows = close.tender.map(
    ({ method, cents, count }) =>
      html`<tr><td>${formatTenderMethod(method)}</td><td>${money(cents)}</td><td>${count}</td></tr>`,
  );
  const body = html`<h1>${title}</h1>
    <p>${storeName} · ${datesOf(close)} · ${close.timezone}</p>
    <dl>${cards}</dl>
    <table>
      <thead><tr><th>Tender</th><th>Amount</th><th>Tickets</th></tr></thead>
      <tbody>${rows}</tbody>
    </table>
    ${moved && moneyTables(close, moved, money)}`;
  return htmlDocument(title, STYLES, body);
}

/**
 * As wide as the 17 columns of a label, a space and an amount of six characters. A longer amount
 * runs past it.
 */
const RULE = '-'.repeat(24);

/**
 * Labels are padded but not cut. "Gross" is followed by 13 spaces, while "Voids of earlier sales",
 * with 22 characters, pushes its amount to the right after a single space.
 */
const slipLine = (label: string, value: string): string => `${label.padEnd(17)} ${value}`;

/**
 * Follows the page but leaves out its explaining notes, the ticket counts per tender and the mark
 * of a total. Without `moved` it goes from the tenders straight to the closing line. A sentence
 * that comes out empty is dropped together with its rule, so two rules do not follow each other.
 */
export function buildDayCloseReceiptText(
  storeName: string,
  close: DayClose,
  money: FormatMoney,
  moved?: DayMoney,
): string {
  const tenders = close.tender.map(({ method, cents }) => slipLine(formatTenderMethod(method), money(cents)));
  // The order here is the printed order, and each block brings the rule that closes it. A new
  // block needs its own, inside the same condition, or it would run into the next one.
  const lines = [
    storeName,
    'DAY CLOSE',
    datesOf(close),
    close.timezone,
    RULE,
    ...figuresOf(close, money).map(({ label, slipLabel = label, value }) => slipLine(slipLabel, value)),
    RULE,
    'TENDER',
    ...(tenders.length > 0 ? tenders : ['none']),
    RULE,
    ...(moved
      ? [
          'CASH DRAWER',
          ...[...drawerLines(moved.drawer), ...handInLines(moved.handIn)].map(({ label, cents }) =>
            slipLine(label, money(cents)),
          ),
          RULE,
          ...(moved.handIn.daysBefore.length > 0
            ? [
                'EARLIER DAYS BY NOW',
                ...daysBeforeLines(moved.handIn).map(({ label, cents }) => slipLine(label, money(cents))),
                RULE,
              ]
            : []),
          'FROM NET TO CASH',
          ...fromNetToCash(moved.received, moved.drawer).map(({ label, cents }) => slipLine(label, money(cents))),
          RULE,
          ...[dayText(close, money), sumText(cashSalesLines(close, moved.drawer), money)].flatMap((text) =>
            text ? [text, RULE] : [],
          ),
        ]
      : []),
    'Powered by Tavo POS',
  ];
  return `${lines.join('\n')}\n`;
}
