// What somebody says is read by the shape that the contract's file has of it, before anything believes it. What is not
// described there is not said, and neither is what has the wrong type or is too large.

import { parseTimeMs, toIso } from '#lib/time.ts';
import { asRecord, firstNumber, isFlagOn, isRecord, type JsonRecord, parseJson } from '#lib/values.ts';
import { MOST_TEXT, recordSchema, type Shape, schemaOf } from './words.ts';

const LONGEST_NAME = 300;

/** Undefined for what is not said. */
type Read = (value: unknown) => unknown;

const readFlag: Read = (value) => {
  if (isFlagOn(value)) return true;
  return [false, 0, '0', 'false'].includes(value as string) ? false : undefined;
};

const readNumber =
  ({ type, minimum = -Infinity, maximum = Infinity }: JsonRecord): Read =>
  (value) => {
    const number = firstNumber(value);
    if (number === null || number < Number(minimum) || number > Number(maximum)) return undefined;
    return type === 'integer' ? Math.round(number) : number;
  };

/** Without the blanks around it: an id or a word that has some would pass for another one, and still be found by some. */
function readText({ format, enum: choices, maxLength = MOST_TEXT }: JsonRecord): Read {
  return (value) => {
    if (typeof value !== 'string' || value.length > Number(maxLength)) return undefined;
    const text = value.trim();
    if (format === 'date-time') return inOneForm(text);
    if (format === 'date' && !isDay(text)) return undefined;
    return Array.isArray(choices) && !choices.includes(text) ? undefined : text;
  };
}

const CANONICAL_TIME = /^\d{4}-\d\d-\d\dT\d\d:\d\d:\d\d\.\d{3}Z$/;

/** A month may lack it, which is taken for one of the next month otherwise. */
const isDay = (text: string): boolean => {
  const ms = /^\d{4}-\d\d-\d\d$/.test(text) ? parseTimeMs(text) : null;
  return ms !== null && toIso(ms).startsWith(text);
};

/** Times are compared as texts, and midnight has two names. */
function inOneForm(time: string): string | undefined {
  const ms = parseTimeMs(time);
  if (ms === null) return undefined;
  const canonical = toIso(ms);
  // Years before the first and after the 9999th have a sign.
  if (!CANONICAL_TIME.test(canonical)) return undefined;
  const [day] = (canonical !== time && /^\d{4}-\d\d-\d\d/.exec(time)) || [];
  return !day || isDay(day) ? canonical : undefined;
}

/** JSON may hold half a letter, and the database keeps all of those as one: several ids would name one record. */
const HALF_LETTER = /\\u[dD][89a-fA-F]/;

function withWholeLetters(value: unknown): unknown {
  if (typeof value === 'string') return value.toWellFormed();
  if (Array.isArray(value)) return value.map(withWholeLetters);
  if (!isRecord(value)) return value;
  return Object.fromEntries(Object.entries(value).map(([name, each]) => [name.toWellFormed(), withWholeLetters(each)]));
}

export function parseSent(text: string): unknown {
  const sent = parseJson(text);
  return HALF_LETTER.test(text) ? withWholeLetters(sent) : sent;
}

/** Structured columns come as what they say, or as the JSON of it. */
const unpacked = (value: unknown): unknown => (typeof value === 'string' ? parseSent(value) : value);

function readList({ items }: JsonRecord): Read {
  const read = readerOf(asRecord(items));
  return (value) => {
    const list = unpacked(value);
    return Array.isArray(list) ? list.map(read).filter((item) => item !== undefined) : undefined;
  };
}

/** By whatever of these people and things are called in a line. */
const IS_NAME = /(name|phone|email|number|ref|reference|code|label|unit|abbreviation|sku)$/i;

/** Two names would read alike. Phones add some of them to a number that is copied, and join pictures by others. */
const JOINS_PICTURE = /(?<=\p{Extended_Pictographic}|\p{Emoji_Modifier}|\uFE0F)(?:\u200D|\uFE0F)/u;
const UNSEEN = new RegExp(`(?!${JOINS_PICTURE.source})[\\p{Cf}\\p{Default_Ignorable_Code_Point}]`, 'gu');

/** In a message about what somebody has done, a name of a thousand lines would hide what stands below it. */
export const inOneLine = (text: string): string =>
  text
    .replaceAll(UNSEEN, '')
    .replaceAll(/\s*[\n\r\u2028\u2029]\s*/g, ' ')
    .trim()
    .slice(0, LONGEST_NAME);

function memberReader(name: string, schema: JsonRecord): Read {
  const read = readerOf(schema);
  if (!IS_NAME.test(name)) return read;
  return (value) => {
    const told = read(value);
    return typeof told === 'string' ? inOneLine(told) : told;
  };
}

function readObject({ properties, additionalProperties }: JsonRecord): Read {
  const schemas = Object.entries(asRecord(properties)).map(([name, each]) => [name, asRecord(each)] as const);
  const kept = schemas.filter(([, { readOnly, writeOnly }]) => !readOnly && !writeOnly);
  const members = new Map(kept.map(([name, schema]) => [name, memberReader(name, schema)]));
  const others = isRecord(additionalProperties) ? readerOf(additionalProperties) : undefined;
  const readMembers = (record: JsonRecord): JsonRecord => {
    const said: JsonRecord = {};
    for (const name in record) {
      const told = (members.get(name) ?? others)?.(record[name]);
      if (told !== undefined) said[name] = told;
    }
    // One that was filled name by name takes far longer to read and to copy, and others do so many times.
    return { ...said };
  };
  return (value) => {
    const record = unpacked(value);
    if (!isRecord(record)) return undefined;
    const said = readMembers(record);
    // What a form held when it was opened is compared with what it says now.
    if (isRecord(said.loaded)) said.loaded = { ...said.loaded, ...readMembers(said.loaded) };
    return said;
  };
}

const READERS: Record<string, (schema: JsonRecord) => Read> = {
  boolean: () => readFlag,
  integer: readNumber,
  number: readNumber,
  string: readText,
  array: readList,
  object: readObject,
};

/** A field that was emptied is null, unless it is for texts. */
const orNull =
  (read: Read): Read =>
  (value) =>
    value === null ? null : (read(value) ?? (value === '' ? null : undefined));

function makeReader(schema: JsonRecord): Read {
  if (typeof schema.$ref === 'string') return readerOf(recordSchema(schema.$ref));
  if (Array.isArray(schema.allOf)) {
    const parts = schema.allOf.map((part) => readerOf(part));
    return (value) => (isRecord(value) ? Object.assign({}, ...parts.map((read) => read(value))) : undefined);
  }
  if (Array.isArray(schema.anyOf)) {
    const options = schema.anyOf.filter(({ type, contentMediaType }) => type !== 'null' && !contentMediaType);
    const reads = options.map((option) => readerOf(option));
    const read: Read = (value) => reads.map((option) => option(value)).find((told) => told !== undefined);
    return schema.anyOf.some(({ type }) => type === 'null') ? orNull(read) : read;
  }
  // One of several kinds, such as the operations of an upload, is read once it is known which.
  if (Array.isArray(schema.oneOf)) return (value) => value;
  const types = [schema.type].flat().map(String);
  const type = types.find((each) => each !== 'null') ?? '';
  const read = READERS[type]?.({ ...schema, type }) ?? ((value: unknown) => value);
  return types.includes('null') ? orNull(read) : read;
}

const readers = new WeakMap<JsonRecord, Read>();

/** A schema may stand in itself. */
function readerOf(schema: JsonRecord): Read {
  const known = readers.get(schema);
  if (known) return known;
  let read: Read | undefined;
  const later: Read = (value) => {
    read ??= makeReader(schema);
    return read(value);
  };
  readers.set(schema, later);
  return later;
}

/** What an object says of the members that the shape has. */
export function readerFor(shape: Shape): (value: unknown) => JsonRecord {
  const read = readerOf(schemaOf(shape));
  return (value) => asRecord(read(value));
}

/** A device may reckon 1200.0000001 cents. What a person typed is not rounded: its call refuses 7.5 in words of its own. */
function asTyped(said: JsonRecord, body: JsonRecord): JsonRecord {
  for (const name in said)
    if (typeof said[name] === 'number' && typeof body[name] === 'number') said[name] = body[name];
  return said;
}

/** What the body of a call says. One that is a bare list stands under `items`. */
export function bodyReader(shape: Shape | undefined): (body: JsonRecord) => JsonRecord {
  if (!shape) return () => ({});
  const schema = schemaOf(shape);
  const read = readerOf(schema);
  return (body) => (schema.type === 'array' ? { items: read(body.items) } : asTyped(asRecord(read(body)), body));
}
