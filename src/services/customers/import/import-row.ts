// Cleaning one row. Whatever is dropped or changed leaves a warning, and what has no field goes into the notes.
import { findCountryByCode, GHANA } from '#lib/dial-codes.ts';
import { isEmail } from '#lib/email.ts';
import { joinNotes } from '#lib/trade/money/ledger-notes.ts';
import { readMoney, readNumber } from '#lib/typed-number.ts';
import { statusWord } from '#lib/values.ts';
import { BOOK_COLUMNS, PARTY_TYPE_WORDS } from '../book-columns.ts';
import { CUSTOMER_TEXTS, type CustomerText, OTHER_PHONES } from '../customer-texts.ts';
import type { BusinessTerms, PartyType } from '../types.ts';
import { type MappedRow, numbersIn } from './mapped-rows.ts';
import { describePhoneProblem, normalizeImportPhone } from './phone.ts';

/**
 * A row without a name is still built in full and carries this text as its `skipReason`, so
 * whoever reads the result has to look at that field before saving.
 */
export const BLANK_NAME_REASON = 'Name is blank.';

/**
 * Degrees, with all four edges counted as inside. Longitudes west of Greenwich are negative.
 */
const GHANA_BOUNDS = { south: 4.5, north: 11.5, west: -3.5, east: 1.5 };
type Bounds = typeof GHANA_BOUNDS;
/**
 * The empty word stands here so that a blank status cell means active and leaves no warning.
 */
const ACTIVE_WORDS = ['', 'active', 'yes', 'y', 'true', '1', 'enabled', 'open', 'current'];
const INACTIVE_WORDS = 'inactive no n false 0 disabled closed dormant suspended deactivated archived'.split(' ');

export type CustomerTexts = Partial<Record<CustomerText, string>>;

export interface ImportWarning {
  code: string;
  message: string;
  original: string;
}

export type ImportRow = ReturnType<typeof buildCustomerImportRow>;

/**
 * Holds both coordinates, or only a warning, or nothing at all when both cells were blank. One
 * coordinate never comes alone.
 */
type ImportPin = { latitude?: number; longitude?: number; warning?: ImportWarning };

/**
 * Leaving `bounds` out, or passing undefined, checks against Ghana; only null turns the border
 * check off.
 */
export function parseImportPin(latitudeText = '', longitudeText = '', bounds: Bounds | null = GHANA_BOUNDS): ImportPin {
  // Blank cells are dropped before the places are read, so a lone longitude lands in first place.
  // That does no harm, because a single coordinate is refused whichever it was.
  const texts = [latitudeText.trim(), longitudeText.trim()].filter(Boolean);
  const original = texts.join(', ');
  const cleared = (code: string, why: string) => ({
    warning: { code, original, message: `GPS "${original}" ${why} — pin cleared.` },
  });
  // A decimal comma becomes a point: "5,6037" is read as 5.6037 and "-0,187" as -0.187. The
  // pattern must fit the whole text, so "5,6,7" stays as it is, turns into NaN and is refused
  // below.
  const [latitude, longitude] = texts.map((text) => Number(text.replace(/^(-?\d+),(\d+)$/, '$1.$2')));
  // Compared with undefined and not by truthiness, because 0 is a real coordinate: the Greenwich
  // meridian runs through Ghana.
  if (latitude === undefined) return {};
  if (longitude === undefined) return cleared('gps_incomplete', 'has only one coordinate');
  // Zero is refused only when both are zero; a pin at 5.6, 0 passes.
  if (![latitude, longitude].every(Number.isFinite) || (latitude === 0 && longitude === 0)) {
    return cleared('gps_invalid', 'is not a valid pin');
  }
  if (!bounds) return { latitude, longitude };
  const { south, north, west, east } = bounds;
  const isInside = latitude >= south && latitude <= north && longitude >= west && longitude <= east;
  return isInside ? { latitude, longitude } : cleared('gps_outside_ghana', 'is outside Ghana');
}

/**
 * An unknown word such as "maybe" never switches a customer off: the row comes in as active, and
 * the warning keeps the word as typed.
 */
export function parseImportStatus(original = ''): { isActive: boolean; warning?: ImportWarning } {
  if (INACTIVE_WORDS.includes(statusWord(original))) return { isActive: false };
  if (ACTIVE_WORDS.includes(statusWord(original))) return { isActive: true };
  const message = `Status "${original}" is not Active or Inactive — imported as active.`;
  return { isActive: true, warning: { code: 'status_unknown', message, original } };
}

/**
 * Reads the main cell, then the alternates, then the columns customers have for other phones, and
 * takes the first usable number as the phone. The rest fill free phone columns, and what is still
 * left goes back as `others` for the notes.
 */
function readPhones({ values, extraPhones, altPhones }: MappedRow, storeCountry: string) {
  const warnings: ImportWarning[] = [];
  // Undefined for a Ghanaian outlet. Elsewhere it is the outlet's own dial code, used for rows
  // that name no country code themselves.
  const abroad = storeCountry === GHANA.countryCode ? undefined : findCountryByCode(storeCountry)?.dialCode;
  // Adds to `warnings` as it goes, so each list must be run through it once only, and the order of
  // the calls is the order of the warnings.
  const usable = (raws: string[]) =>
    raws.flatMap((original) => {
      const { e164, problem } = normalizeImportPhone(original, values.country_code ?? abroad);
      if (problem)
        warnings.push({ code: 'phone_unusable', message: describePhoneProblem(problem, original), original });
      return e164 ?? [];
    });
  const mainRaws = values.phone ? [values.phone, ...extraPhones] : extraPhones;
  const main = usable(mainRaws);
  const alternates = usable(altPhones);
  const given = OTHER_PHONES.map((column) => usable(numbersIn(values[BOOK_COLUMNS[column].target] ?? '')));
  // Whoever has only one number goes by it, whichever column it stands in.
  const [phone] = [...main, ...alternates, ...given.flat()];
  // `given` is matched to its column by position, so both must be mapped from `OTHER_PHONES` in
  // the same order. A column keeps its first number that is not already the phone.
  const inColumns = OTHER_PHONES.map((column, place) => {
    const [first, ...more] = given[place]?.filter((number) => number !== phone) ?? [];
    return { column, first, more };
  });
  const spare = new Set([...main, ...alternates, ...inColumns.flatMap(({ more }) => more)]);
  // Said only when a main number was typed and none of it was usable. A row that never had one
  // takes its alternate without a warning.
  if (phone && main.length === 0 && mainRaws.length > 0) {
    const message = `Used alternate phone ${phone} because the main phone was not usable.`;
    warnings.push({ code: 'phone_alternate_used', message, original: mainRaws.join(' / ') });
  }
  const others = [...spare].filter((number) => number !== phone && !inColumns.some(({ first }) => first === number));
  // `shift` takes numbers out of `others`, so this must run before `others` is returned, or a
  // number would stand both in a column and in the notes. With "0551234567 / 0271234567" as
  // alternates and no main phone, the first becomes the phone and the second fills an empty
  // column, if customers have one.
  const texts: CustomerTexts = Object.fromEntries(
    inColumns.map(({ column, first }) => [column, first ?? others.shift()]),
  );
  return { phone, others, texts, warnings, original: [...mainRaws, ...altPhones].join(' / ') };
}

function readEmails(original = ''): { email?: string; others: string[]; warning?: ImportWarning } {
  const [email, ...others] = original.split(/[;,\s]+/).filter(isEmail);
  if (email || !original) return { email, others };
  const message = `Email "${original}" does not look like an email address — left empty.`;
  return { others, warning: { code: 'email_invalid', message, original } };
}

/** By the word of the export, in any letter case; undefined for any other. */
function partyTypeIn(text = ''): PartyType | undefined {
  const types = Object.keys(PARTY_TYPE_WORDS) as PartyType[];
  return types.find((type) => statusWord(PARTY_TYPE_WORDS[type]) === statusWord(text));
}

/** What only a business has. */
function readTerms({ business_type, credit_limit, payment_terms }: MappedRow['values']): BusinessTerms {
  // Null leaves the field out, whereas 0 days is a real term and is kept.
  const days = readNumber(payment_terms ?? '').value;
  return {
    ...(business_type && { business_type }),
    ...(credit_limit && { credit_limit_cents: readMoney(credit_limit).value }),
    ...(days !== null && { payment_terms_days: days }),
  };
}

/** As they stand in the file. */
const typedTexts = (values: MappedRow['values']): CustomerTexts =>
  Object.fromEntries(CUSTOMER_TEXTS.map((column) => [column, values[BOOK_COLUMNS[column].target]]));

/**
 * False for an empty list, so that a heading never stands in the notes with nothing behind it.
 */
const listed = (heading: string, items: string[]) => items.length > 0 && `${heading} ${items.join(', ')}`;

/** A pin is held against the borders of Ghana, unless the outlet stands in another country. */
export function buildCustomerImportRow(mapped: MappedRow, { storeCountry = 'GH' } = {}) {
  const { name, email, latitude, longitude, status, ...values } = mapped.values;
  const partyType = partyTypeIn(values.party_type);
  const phones = readPhones(mapped, storeCountry);
  const emails = readEmails(email);
  // Undefined picks the default bounds of Ghana and null means no bounds, so the two cannot be
  // swapped.
  const pin = parseImportPin(latitude, longitude, storeCountry === 'GH' ? undefined : null);
  const standing = parseImportStatus(status);
  const sources = mapped.sourceRefs.map(({ label, value }) => `${label} ${value}`);
  // The row's own notes come first. A party type that is not recognised ends up here under "Type:"
  // instead of being lost.
  const notes = joinNotes(
    values.notes,
    listed('Type:', partyType || !values.party_type ? [] : [values.party_type]),
    listed('Other phone:', phones.others),
    listed('Other email:', emails.others),
    listed('Plus code:', mapped.plusCodes),
    listed('Source:', sources),
  );
  // The order of the spreads in `texts` matters: the cleaned phones overwrite the cells as typed,
  // even with undefined, so an unusable number is not stored in a phone column. Email and notes
  // come last for the same reason.
  return {
    row: mapped.row,
    name,
    phone: phones.phone,
    texts: { ...typedTexts(mapped.values), ...phones.texts, email: emails.email, notes: notes || undefined },
    isActive: standing.isActive,
    latitude: pin.latitude,
    longitude: pin.longitude,
    institutionId: values.institution_id,
    departmentId: values.department_id,
    partyType,
    institution: values.institution,
    department: values.department,
    terms: readTerms(values),
    warnings: [...phones.warnings, ...[emails, pin, standing].flatMap(({ warning }) => warning ?? [])],
    skipReason: name ? undefined : BLANK_NAME_REASON,
    original: { name, phone: phones.original, email, latitude, longitude, status },
  };
}
