// A phone number as it comes out of a spreadsheet.
import { normalizePhoneDigits } from '#lib/dial-codes.ts';

const PROBLEMS = {
  placeholder: 'looks like a placeholder',
  too_short: 'is too short',
  too_long: 'is too long',
  truncated: 'was cut off by Excel (format the column as Text)',
  not_a_number: 'is not a phone number',
  no_country_code: 'has no country code (add + and the country code)',
};

type PhoneProblem = keyof typeof PROBLEMS;

interface ImportPhone {
  e164?: string;
  problem?: PhoneProblem;
}

const GHANA = '233';

export const describePhoneProblem = (problem: PhoneProblem, raw: string): string =>
  `Phone "${raw}" ${PROBLEMS[problem]} — left empty.`;

function judge(full: string): ImportPhone {
  const isGhana = full.startsWith(GHANA);
  const digits = isGhana ? full.slice(GHANA.length).replace(/^0/, '') : full;
  if (digits.length < (isGhana ? 9 : 8)) return { problem: 'too_short' };
  if (digits.length > (isGhana ? 9 : 15)) return { problem: 'too_long' };
  if (/0{6}$|^(\d)\1+$/.test(digits.slice(-9))) return { problem: 'placeholder' };
  return { e164: `+${isGhana ? GHANA : ''}${digits}` };
}

export function normalizeImportPhone(raw: string | undefined, countryCode?: string): ImportPhone {
  let text = raw?.trim() ?? '';
  if (!text) return {};
  const scientific = /^(\d)(?:[.,](\d+))?e\+?(\d+)$/i.exec(text.replace(/\s/g, ''));
  if (scientific) {
    const [, first, rest = '', exponent] = scientific;
    if (rest.length !== Number(exponent)) return { problem: 'truncated' };
    text = first + rest;
  }

  const digits = normalizePhoneDigits(text);
  if (!digits || (/[^\d\s()+\-./]/.test(text) && digits.length < 7)) return { problem: 'not_a_number' };
  if (/^0+$/.test(digits)) return { problem: 'placeholder' };
  if (text.startsWith('+') || digits.startsWith('00')) return judge(digits.replace(/^00/, ''));

  const country = normalizePhoneDigits(countryCode).replace(/^0+/, '');
  if (country && country !== GHANA) {
    return judge(digits.startsWith(country) ? digits : country + digits.replace(/^0+/, ''));
  }
  if (digits.startsWith(GHANA) && digits.length > 9) return judge(digits);
  if (digits.startsWith('0')) return judge(GHANA + digits.slice(1));
  if (digits.length < 9) return { problem: 'too_short' };
  return digits.length === 9 || country ? judge(GHANA + digits) : { problem: 'no_country_code' };
}
