// What a spreadsheet writes into a cell, and what the person meant.
import { SUPPORTED_CURRENCIES } from '#lib/money.ts';
import { readsTwoWays } from '#lib/typed-number.ts';
import { isMeasure } from '../units/unit-catalog.ts';

/** As people name their money, in headings and beside amounts. */
export const MONEY_WORDS = `${SUPPORTED_CURRENCIES.join('|')}|GHC?|cedis?|naira|CFA|[KTU]Sh|FRw`;
/** "N1,500" is written for naira, and "R20" for rand. */
const MONEY_MARKS = new RegExp(`${MONEY_WORDS}|\\b[NR](?=\\s*\\d)|\\p{Sc}|\\s`, 'giu');

/** On one line: what broke it was the width of a column. */
export function cleanCell(cell: string | undefined): string {
  return (cell ?? '')
    .replaceAll('\u00A0', ' ')
    .replace(/\s*\n\s*/g, ' ')
    .trim()
    .replace(/^=\s*"([^"]*)"$/, '$1')
    .replace(/^=\s*['"]?([\w.\- ]+)['"]?$/, '$1')
    .replace(/^'/, '')
    .replace(/^"(.*)"$/, '$1')
    .trim();
}

function withDecimalPoint(text: string): string {
  const [comma, point] = [text.lastIndexOf(','), text.lastIndexOf('.')];
  if (comma < 0) return text;
  if (point >= 0) return comma > point ? text.replaceAll('.', '').replace(',', '.') : text.replaceAll(',', '');
  const isThousands = (text.length - comma === 4 && !/^-?0,/.test(text)) || text.indexOf(',') !== comma;
  return isThousands ? text.replaceAll(',', '') : text.replace(',', '.');
}

export function amountInCell(cell: string | undefined): number | null {
  const bare = cleanCell(cell).replace(MONEY_MARKS, '');
  const isNegative = /^\(.*\)$/.test(bare);
  const digits = (isNegative ? bare.slice(1, -1) : bare).replaceAll("'", '');
  if (!/^[\d,.eE+-]+$/.test(digits)) return null;
  const amount = Number(withDecimalPoint(digits));
  if (!Number.isFinite(amount)) return null;
  return isNegative ? -Math.abs(amount) : amount;
}

/** "24 pcs" is 24. What is no quantity, or could be either of two, stays as typed, for the person to see. */
export function quantityInCell(cell: string | undefined, uom = ''): string {
  const text = cleanCell(cell);
  const [bare = '', unit = ''] = text.split(/(?<=\d)\s*([a-z]+)\.?$/i);
  if (readsTwoWays(bare) && [uom, unit].some(isMeasure)) return bare;
  const quantity = amountInCell(bare);
  return quantity !== null && quantity >= 0 ? String(quantity) : text;
}

/** A spreadsheet that took a code for a number adds ".0". */
export const cleanCode = (cell: string | undefined): string => cleanCell(cell).replace(/^(\d+)\.0+$/, '$1');

const LONGEST_BARCODE = 14;

/** Typed in groups, or shown with thousands separators. Two codes in one cell stay as they are. */
export function cleanBarcode(cell: string | undefined): string {
  const code = cleanCode(cell);
  const digits = code.replace(/[\s,]|\.0+$/g, '');
  const isOne = /^\d+(\s+\d+)*$|^\d{1,3}(,\d{3})+(\.0+)?$/.test(code) && digits.length <= LONGEST_BARCODE;
  return isOne ? digits : code;
}
