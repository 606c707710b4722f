// A phone number as it comes out of a spreadsheet.
import { findCountryByDialCode, normalizePhoneDigits } from '#lib/dial-codes.ts';

const PROBLEMS = {
  placeholder: 'looks like a placeholder',
  too_short: 'is too short',
  too_long: 'is too long',
  truncated: 'was cut off by Excel (format the column as Text)',
  not_a_number: 'is not a phone number',
  no_country_code: 'has no country code (add + and the country code)',
};

type PhoneProblem = keyof typeof PROBLEMS;

/**
 * No field is set for an empty cell; otherwise exactly one is, the number or the reason it was
 * refused.
 */
interface ImportPhone {
  e164?: string;
  problem?: PhoneProblem;
}

const GHANA = '233';

export const describePhoneProblem = (problem: PhoneProblem, raw: string): string =>
  `Phone "${raw}" ${PROBLEMS[problem]} — left empty.`;

/** An African country code and a whole number: a spreadsheet takes the plus away. */
const isInternational = (digits: string): boolean =>
  /^2\d{10,12}$/.test(digits) && findCountryByDialCode(`+${digits}`) !== undefined;

/**
 * Takes digits that begin with the country code, without the plus. For Ghana the code and one zero
 * after it come off and nine digits must remain: 2330244812717 gives 244812717, then
 * +233244812717. Other numbers keep their code and may have 8 to 15 digits in all.
 */
function judge(full: string): ImportPhone {
  const isGhana = full.startsWith(GHANA);
  const digits = isGhana ? full.slice(GHANA.length).replace(/^0/, '') : full;
  if (digits.length < (isGhana ? 9 : 8)) return { problem: 'too_short' };
  if (digits.length > (isGhana ? 9 : 15)) return { problem: 'too_long' };
  // Six closing zeros, or one digit repeated through the last nine, mark a made-up number such as
  // 233244000000.
  if (/0{6}$|^(\d)\1+$/.test(digits.slice(-9))) return { problem: 'placeholder' };
  return { e164: `+${isGhana ? GHANA : ''}${digits}` };
}

export function normalizeImportPhone(raw: string | undefined, countryCode?: string): ImportPhone {
  let text = raw?.trim() ?? '';
  if (!text) return {};
  const scientific = /^(\d)(?:[.,](\d+))?e\+?(\d+)$/i.exec(text.replace(/\s/g, ''));
  if (scientific) {
    const [, first, rest = '', exponent] = scientific;
    // A whole number has as many decimals as its exponent says. 2.33244812717e+11 has eleven and
    // can be rebuilt; 2.33245e+11 has five, so the other digits are lost.
    if (rest.length !== Number(exponent)) return { problem: 'truncated' };
    text = first + rest;
  }

  const digits = normalizePhoneDigits(text);
  // Letters beside the number are put up with as long as seven digits or more are left.
  if (!digits || (/[^\d\s()+\-./]/.test(text) && digits.length < 7)) return { problem: 'not_a_number' };
  if (/^0+$/.test(digits)) return { problem: 'placeholder' };
  if (text.startsWith('+') || digits.startsWith('00')) return judge(digits.replace(/^00/, ''));

  // Tried before the country of the row, so that a number already carrying its own code does not
  // get a second one.
  if (isInternational(digits)) return judge(digits);

  const country = normalizePhoneDigits(countryCode).replace(/^0+/, '');
  if (country && country !== GHANA) {
    return judge(digits.startsWith(country) ? digits : country + digits.replace(/^0+/, ''));
  }
  // Nine digits that happen to begin with 233 are a local number without its zero, so they fall
  // through and get the code in front.
  if (digits.startsWith(GHANA) && digits.length > 9) return judge(digits);
  if (digits.startsWith('0')) return judge(GHANA + digits.slice(1));
  if (digits.length < 9) return { problem: 'too_short' };
  // A country still set here can only be Ghana. Ten digits are then judged, and refused as too
  // long, instead of being blamed on a lacking country code.
  return digits.length === 9 || country ? judge(GHANA + digits) : { problem: 'no_country_code' };
}

/** Of a column whose heading says nothing. */
export function isFullOfPhones(cells: readonly string[]): boolean {
  const filled = cells.filter((cell) => cell.trim());
  // No number in Ghana begins otherwise, and an account's number may have nine digits too.
  const phones = filled.filter((cell) =>
    /^\+(233[2-5]|(?!233))/.test(normalizeImportPhone(cell.split(/[/,;|&\n]/, 1)[0]).e164 ?? ''),
  );
  // Blank cells don't count: 8 phones among 10 filled cells are enough, 7 are not. A wholly blank
  // column is no phone column.
  return phones.length > 0 && phones.length >= filled.length * 0.8;
}

const MOST_DECIMALS = 5;

/** "2.33245e+11", "2.33e+11" and so on, as spreadsheets shorten +233244812717 to the width of its column. */
export function shortenedForms(phone: string): string[] {
  const number = Number(phone.replace(/[\s+]/g, ''));
  // Written as a negation so that NaN, from text that is no number, ends here too.
  if (!(number >= 1e11)) return [];
  // Six forms, from no decimals to five. They are rounded, not cut: 233244812717 gives 2.33245e+11
  // with five decimals and 2.3324e+11 with four.
  return Array.from({ length: MOST_DECIMALS + 1 }, (_, decimals) => number.toExponential(decimals));
}
