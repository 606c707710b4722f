export interface Country {
  /** ISO 3166, upper case. */
  countryCode: string;
  /** With its plus sign. The North American islands carry their area code in it. */
  dialCode: string;
}

// Nearest markets first: pickers keep this order, and of two countries with one code the first is found.
const CALLING_CODES = `
  GH:233 NG:234 CI:225 SN:221 GM:220 SL:232 LR:231 BJ:229 TG:228 BF:226 ML:223 NE:227 CV:238 CM:237 CG:242 CD:243
  KE:254 UG:256 TZ:255 RW:250 BI:257 ET:251 SO:252 ZA:27 ZW:263 ZM:260 MW:265 MZ:258 NA:264 BW:267 SZ:268 LS:266
  EG:20 SD:249 SS:211 DZ:213 MA:212 TN:216 LY:218 MR:222 GN:224 GW:245 GA:241 GQ:240 US:1 CA:1 MX:52 BR:55 AR:54
  CL:56 CO:57 PE:51 UY:598 PY:595 VE:58 EC:593 BO:591 DO:1809 JM:1876 TT:1868 BB:1246 HT:509 AU:61 NZ:64 FJ:679
  PG:675 CN:86 JP:81 KR:82 TW:886 HK:852 SG:65 MY:60 TH:66 VN:84 PH:63 ID:62 IN:91 PK:92 BD:880 LK:94 NP:977
  AE:971 SA:966 QA:974 KW:965 BH:973 OM:968 JO:962 LB:961 SY:963 IQ:964 IR:98 TR:90 IL:972 PS:970 CY:357 GR:30
  IT:39 ES:34 PT:351 FR:33 BE:32 NL:31 DE:49 CH:41 AT:43 SE:46 NO:47 FI:358 DK:45 IS:354 GB:44 IE:353 PL:48
  CZ:420 SK:421 HU:36 SI:386 HR:385 RO:40 BG:359 RS:381 BA:387 ME:382 MK:389 AL:355 UA:380 BY:375 LT:370 LV:371
  EE:372 RU:7 KZ:7 GE:995 AM:374 AZ:994 UZ:998 KG:996 TJ:992 TM:993 MN:976 AF:93 YE:967`;

export const GHANA: Country = { countryCode: 'GH', dialCode: '+233' };

export const COUNTRY_DIAL_CODES: readonly Country[] = CALLING_CODES.trim()
  .split(/\s+/)
  .map((entry) => ({ countryCode: entry.slice(0, 2), dialCode: `+${entry.slice(3)}` }));

const BY_CODE = new Map(COUNTRY_DIAL_CODES.map((country) => [country.countryCode, country]));
const LONGEST_CODE_FIRST = COUNTRY_DIAL_CODES.toSorted((a, b) => b.dialCode.length - a.dialCode.length);

export const normalizePhoneDigits = (text: string | null | undefined): string => text?.replace(/\D/g, '') ?? '';

export const findCountryByCode = (code: string | null | undefined): Country | undefined =>
  BY_CODE.get(code?.trim().toUpperCase() ?? '');

/** The country of an international number. A text without its "+" names none. */
export function findCountryByDialCode(e164: string): Country | undefined {
  if (!e164.trim().startsWith('+')) return undefined;
  const number = `+${normalizePhoneDigits(e164)}`;
  return LONGEST_CODE_FIRST.find((country) => number.startsWith(country.dialCode));
}

/** The national digits of a number. Without a "+", the code is dropped only if a whole number follows it. */
export function stripCountryCode(text: string, dialCode: string): string {
  const digits = normalizePhoneDigits(text);
  const code = normalizePhoneDigits(dialCode);
  const hasCode = digits.startsWith(code) && (text.trim().startsWith('+') || digits.length - code.length >= 9);
  return hasCode ? digits.slice(code.length) : digits;
}

/** Here a leading zero belongs to the number and is dialled from abroad too. */
const KEEPS_LEADING_ZERO = new Set(['CI', 'BJ', 'CG', 'GA', 'IT']);

/** Empty when there is no number, so that a bare dial code is never stored as a phone. */
export function normalizeToE164(dialCode: string, nationalNumber: string, countryCode: string): string {
  const digits = normalizePhoneDigits(nationalNumber);
  const national = KEEPS_LEADING_ZERO.has(countryCode) ? digits : digits.replace(/^0+/, '');
  return national ? `+${normalizePhoneDigits(dialCode)}${national}` : '';
}

let regionNames: Intl.DisplayNames | undefined;

export function countryName(countryCode: string): string {
  regionNames ??= new Intl.DisplayNames('en', { type: 'region' });
  return regionNames.of(countryCode) ?? countryCode;
}
