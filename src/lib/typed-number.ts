// What number somebody typed: the one answer for every quantity and every amount of money.
import { dollarsToCents, getCurrencySymbol, SUPPORTED_CURRENCIES } from './money.ts';
import { counted } from './quantity.ts';

export interface TypedNumber {
  /** Null where nothing is typed, and where the text is refused. */
  value: number | null;
  /** Why the text is no such number. */
  refusal?: string;
}

/** Stands for a refused text where a form keeps its numbers as texts. No reader takes it for a number. */
export const UNREADABLE = '?';

interface Accepts {
  /** How many may follow the point; none by default. */
  decimals?: number;
  /** Takes a minus or a plus in front. */
  signed?: boolean;
  /** What is counted comes whole, so that 1,500 is fifteen hundred also where decimals may follow. */
  whole?: boolean;
}

/** What goods that are sold in parts are measured to. */
export const QUANTITY_DECIMALS = 4;

/** How quantities of a unit are typed. Decimals are read of whole ones too: half a carton may be 12 tins. */
export const typingOf = (isSoldInParts: boolean) => ({ decimals: QUANTITY_DECIMALS, whole: !isSoldInParts });

/** More digits than this are a barcode that landed in the wrong field, and an amount that the cloud refuses. */
const MOST_DIGITS = 11;

// In each, what stands before the decimals, and the decimals.
const SHAPES = [
  // 1,500 or 1,234,567.5
  /^([1-9]\d{0,2}(?:,\d{3})+)(?:\.(\d*))?$/,
  // 1 500 or 1 234 567,5
  /^([1-9]\d{0,2}(?: \d{3})+)(?:[.,](\d*))?$/,
  // 1500, 1.5 or .5
  /^(\d*)(?:\.(\d*))?$/,
  // 2,5 or 0,500: many keyboards have no point. 1500,500 could be either, and is refused.
  /^(0?),(\d*)$/,
  /^(\d*),(?!\d{3}$)(\d*)$/,
];

/** A scale shows three decimals, and some keyboards have only the comma: these are either 1.125 or 1125. */
export const readsTwoWays = (typed: string): boolean => /^[1-9]\d{0,2},\d{3}$/.test(typed);

function partsOf(text: string): [whole: string, decimals: string] | null {
  for (const shape of SHAPES) {
    const found = shape.exec(text);
    if (found) return [found[1]?.replace(/\D/g, '') ?? '', found[2] ?? ''];
  }
  return null;
}

export function readNumber(text: string, { decimals = 0, signed = false, whole: isWhole }: Accepts = {}): TypedNumber {
  const refuse = (refusal: string): TypedNumber => ({ value: null, refusal });
  const [, sign = '', typed = ''] = /^([+−-]?)\s*(.*)$/.exec(text.replace(/\s/g, ' ').trim()) ?? [];
  // A lone sign or point has its digits to come.
  if (!/[^.,]/.test(typed)) return { value: null };
  const parts = sign && !signed ? null : partsOf(typed);
  if (!parts) return refuse(signed ? 'Enter a number' : 'Enter a number of 0 or more');
  if (decimals > 2 && !isWhole && readsTwoWays(typed))
    return refuse(`Write ${typed.replace(',', '.')} or ${typed.replace(',', '')}`);
  const [whole, fraction] = parts;
  if (whole.length > MOST_DIGITS) return refuse('This number is too large');
  if (/[1-9]/.test(fraction.slice(decimals)))
    return refuse(decimals > 0 ? `Enter at most ${counted(decimals, 'decimal')}` : 'Enter a whole number');
  const size = Number(`${whole || 0}.${fraction || 0}`);
  return { value: sign && sign !== '+' ? -size + 0 : size };
}

const CURRENCY = new RegExp(
  `^(GH₵|${SUPPORTED_CURRENCIES.flatMap((code) => [code, getCurrencySymbol(code)])
    .join('|')
    .replaceAll('$', '\\$')})`,
  'i',
);

/** In cents. A currency in front, as in a pasted amount, is no fault. */
export function readMoney(text: string): TypedNumber {
  const major = readNumber(text.trim().replace(CURRENCY, ''), { decimals: 2 });
  return major.value === null ? major : { value: dollarsToCents(major.value) };
}
