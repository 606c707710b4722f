import { counted } from '#lib/quantity.ts';

/** More digits than this are a barcode that landed in the wrong field, and no longer count exactly. */
const MOST_DIGITS = 12;

/** Keeps digits and one point, with at most `decimals` after it. Commas are thousands and go. */
export function cleanTypedNumber(typed: string, decimals: number): string {
  const [whole = '', ...rest] = typed.replace(/[^\d.]/g, '').split('.');
  const digits = whole.slice(0, MOST_DIGITS);
  return rest.length > 0 && decimals > 0 ? `${digits}.${rest.join('').slice(0, decimals)}` : digits;
}

/** Why the text is no such number. Dropping the odd key instead would make 15 of "1,5" and 3 of "-3". */
export function typedNumberRefusal(typed: string, decimals: number): string | null {
  const [isNumber, whole = '', fraction = ''] = /^(\d+(?:,\d{3})*)?(?:\.(\d*))?$/.exec(typed.trim()) ?? [];
  if (isNumber === undefined) return 'Enter a number of 0 or more';
  if (whole.replaceAll(',', '').length > MOST_DIGITS) return 'This number is too large';
  if (!/[1-9]/.test(fraction.slice(decimals))) return null;
  return decimals > 0 ? `Enter at most ${counted(decimals, 'decimal')}` : 'Enter a whole number';
}

export const typedNumberValue = (text: string): number | null => (/\d/.test(text) ? Number(text) : null);

export const roundTo = (value: number, decimals: number): number => Number(value.toFixed(decimals));

/** What a number reads after one key of a keypad: a digit, `.` or `backspace`. */
export function applyKeypadKey(text: string, key: string, decimals = 2): string {
  if (key === 'backspace') return text.slice(0, -1);
  return cleanTypedNumber(text + key, decimals)
    .replace(/^0+(?=\d)/, '')
    .replace(/^\./, '0.');
}

/** Where the caret belongs in `formatted`, so that it stays behind the same digit when commas come and go. */
export function caretAfterGrouping(typed: string, caret: number, formatted: string): number {
  let before = typed.slice(0, caret).replace(/[^\d.]/g, '').length;
  let position = 0;
  for (; before > 0 && position < formatted.length; position++) if (formatted[position] !== ',') before--;
  return position;
}
