import { formatPhoneForStorage } from '#lib/trade/people/phone-keys.ts';
import {
  asRecord,
  firstNumber,
  firstText,
  isEqual,
  type JsonRecord,
  parseJson,
  pick,
  withChoices,
} from '#lib/values.ts';
import { invalid } from './refusal.ts';

export { omit, pick } from '#lib/values.ts';

const spoken = (field: string): string =>
  field
    .replace(/([a-z])([A-Z])/g, '$1 $2')
    .replaceAll('_', ' ')
    .toLowerCase();

export function requireText(source: JsonRecord, field: string, minLength = 1, maxLength = 2000): string {
  const value = firstText(source[field]);
  if (!value) throw invalid(field, `The ${spoken(field)} is missing.`);
  if (value.length < minLength || value.length > maxLength) {
    throw invalid(field, `The ${spoken(field)} must have ${minLength} to ${maxLength} characters.`);
  }
  return value;
}

export function requireNumber(source: JsonRecord, field: string): number {
  const value = firstNumber(source[field]);
  if (value === null) throw invalid(field, `The ${spoken(field)} must be a number.`);
  return value;
}

export function requirePositive(source: JsonRecord, field: string): number {
  const value = requireNumber(source, field);
  if (value <= 0) throw invalid(field, `The ${spoken(field)} must be above zero.`);
  return value;
}

export function requireOneOf<T extends string>(source: JsonRecord, field: string, choices: readonly T[]): T {
  const choice = choices.find((each) => each === source[field]);
  if (!choice) throw invalid(field, `The ${spoken(field)} must be one of: ${choices.join(', ')}.`);
  return choice;
}

export function requirePhone(source: JsonRecord, field = 'phone', country?: string | null): string {
  const phone = formatPhoneForStorage(firstText(source[field]), country);
  if (!/^\+\d{9,15}$/.test(phone)) throw invalid(field, 'Enter a valid contact number');
  return phone;
}

/** The texts of a list, of the JSON of one, or a single text as a list. */
export function textList(value: unknown): string[] {
  const parsed = typeof value === 'string' ? (parseJson(value) ?? value) : value;
  return [parsed].flat().flatMap((item) => firstText(item) ?? []);
}

/** Of what was typed, the part that the row lacks: nothing that stands there is replaced. */
export const missingIn = (row: object | undefined, typed: JsonRecord): JsonRecord =>
  Object.fromEntries(Object.entries(typed).filter(([field]) => ((row as JsonRecord)?.[field] ?? null) === null));

/** The list as a form saves it: with `loaded`, what was ticked and unticked there on top of what `stands` now. */
export function chosenIn(source: JsonRecord, field: string, stands: readonly string[]): string[] {
  const [chosen, loaded] = [textList(source[field]), asRecord(source.loaded)[field]];
  return loaded === undefined ? chosen : withChoices(chosen, textList(loaded), stands);
}

/** Without what a form held already when it was opened: a colleague may have changed that since. */
export const editedIn = (source: JsonRecord): JsonRecord => {
  const loaded = asRecord(source.loaded);
  const isEdited = (field: string) => !(field in loaded) || !isEqual(source[field], loaded[field]);
  return pick(source, Object.keys(source).filter(isEdited));
};

/** Like `pick`, for forms: a blank text clears the field. */
export function pickTyped(source: JsonRecord, fields: readonly string[]): JsonRecord {
  const entries = Object.entries(pick(source, fields));
  return Object.fromEntries(
    entries.map(([field, value]) => [field, typeof value === 'string' ? firstText(value) : value]),
  );
}

export const slugOf = (name: string): string =>
  name
    .toLowerCase()
    .replace(/[^a-z0-9]+/g, '-')
    .replace(/^-|-$/g, '');

/** Two names that a person would take for one read alike. */
export const asTyped = (name: string): string => name.trim().replace(/\s+/g, ' ').toLowerCase();
