// The words in which the shapes of calls are declared. A plain object has these members, and `[X]` is a list of X.

import { DAY_MS } from '#lib/time.ts';
import type { JsonRecord } from '#lib/values.ts';

export class Word {
  readonly schema: JsonRecord;
  readonly mayMiss: boolean;
  /** Other than JSON. */
  readonly contentType: string | undefined;

  constructor(schema: JsonRecord, more: { mayMiss?: boolean; contentType?: string } = {}) {
    this.schema = schema;
    this.mayMiss = more.mayMiss ?? false;
    this.contentType = more.contentType;
  }
}

export interface Members {
  readonly [name: string]: Shape;
}

export type Shape = Word | Members | readonly [Shape];

/** A refusal that says more than others do. */
interface Refused {
  when: string;
  shape: Word;
}

/** What a call takes and answers. What its name, right and shapes tell already is not said again. */
export interface CallShape {
  about?: string;
  /** Beside those that every call has. */
  headers?: Members;
  query?: Members;
  body?: Shape;
  /** Left out where the answer is `{}`. */
  reply?: Shape;
  /** When it refuses, by status. */
  refuses?: Record<number, string | Refused>;
  /** With an `Idempotency-Key` it may come again. */
  isRepeatable?: boolean;
}

/** By "METHOD /path". */
export type CallShapes = Record<string, CallShape>;

const isList = (shape: Shape): shape is readonly [Shape] => Array.isArray(shape);

/** The shape as JSON Schema. */
export function schemaOf(shape: Shape): JsonRecord {
  if (shape instanceof Word) return shape.schema;
  if (isList(shape)) return { type: 'array', items: schemaOf(shape[0]) };
  const members = Object.entries(shape);
  const required = members.filter(([, each]) => !(each instanceof Word && each.mayMiss)).map(([name]) => name);
  return {
    type: 'object',
    properties: Object.fromEntries(members.map(([name, each]) => [name, schemaOf(each)])),
    ...(required.length > 0 && { required }),
  };
}

export const text = new Word({ type: 'string' });
/** ISO-8601 in UTC, with milliseconds. */
export const time = new Word({ type: 'string', format: 'date-time' });
/** YYYY-MM-DD. */
export const date = new Word({ type: 'string', format: 'date' });
export const flag = new Word({ type: 'boolean' });
export const integer = new Word({ type: 'integer' });
export const cents = new Word({ type: 'integer' });
export const number = new Word({ type: 'number' });
export const anything = new Word({});

export const oneOf = (...choices: string[]): Word => new Word({ type: 'string', enum: choices });

/** An object that may hold more, which nobody reads. */
export const orMore = (members: Members): Word => new Word({ ...schemaOf(members), additionalProperties: true });

/** All that these objects hold. None of them may be closed to more. */
export const allOf = (...shapes: Shape[]): Word => new Word({ allOf: shapes.map(schemaOf) });

/** One of these shapes. */
export const anyOf = (...shapes: Shape[]): Word => new Word({ anyOf: shapes.map(schemaOf) });

/** As it is, or as the JSON text of it. */
export const orJson = (shape: Shape): Word =>
  anyOf(shape, new Word({ type: 'string', contentMediaType: 'application/json' }));

/** One of these records, by the word that stands in `member`. */
export function byWord(member: string, records: Record<string, Word>): Word {
  const refs = Object.entries(records).map(([word, { schema }]) => [word, schema.$ref]);
  return new Word({
    type: 'object',
    required: [member],
    discriminator: { propertyName: member, mapping: Object.fromEntries(refs) },
    oneOf: Object.values(records).map(schemaOf),
  });
}

/** An object with an entry for each id, day or the like. */
export const mapOf = (shape: Shape): Word => new Word({ type: 'object', additionalProperties: schemaOf(shape) });

function nullable(schema: JsonRecord): JsonRecord {
  if (Object.keys(schema).length === 0) return schema;
  const { type, enum: choices, ...rest } = schema;
  if (Array.isArray(type) && type.includes('null')) return schema;
  if (typeof type !== 'string') return { anyOf: [schema, { type: 'null' }] };
  return { type: [type, 'null'], ...(Array.isArray(choices) && { enum: [...choices, null] }), ...rest };
}

/** These members, and others as `map` has them. */
export const withOthers = (members: Members, map: Word): Word => new Word({ ...map.schema, ...schemaOf(members) });

/** Always there, and null where there is nothing to tell. */
export const orNull = (shape: Shape): Word => new Word(nullable(schemaOf(shape)));

/** May be left out or null. */
export const maybe = (shape: Shape): Word => new Word(nullable(schemaOf(shape)), { mayMiss: true });

/** Larger amounts can't be added up any more, and larger quantities are nobody's: both come from a barcode in their field. */
export const MOST_CENTS = 1e13;
export const MOST_QUANTITY = 1e12;
/** Clocks without a battery begin in 1970, or at another year of this century or the last one. */
export const MOST_CLOCK_MS = 36_525 * DAY_MS;
/** Of any text that has no other limit: more than anybody types. */
export const MOST_TEXT = 20_000;

/** Of a photo that has not got an address yet, the photo itself. */
export const photo = new Word({ type: 'string', maxLength: 5e6 });

/** What a device says beside the columns of a row. What is longer or larger is not taken. */
export const said = {
  text: maybe(new Word({ type: 'string', maxLength: 2000 })),
  time: maybe(time),
  flag: maybe(flag),
  cents: maybe(new Word({ type: 'integer', minimum: 0, maximum: MOST_CENTS })),
  /** A share that rounding may bring below zero. */
  shareCents: maybe(new Word({ type: 'integer', minimum: -MOST_CENTS, maximum: MOST_CENTS })),
  quantity: maybe(new Word({ type: 'number', minimum: -MOST_QUANTITY, maximum: MOST_QUANTITY })),
  /** By how much a clock is wrong, or was set, in milliseconds: up to a century. */
  clockMs: maybe(new Word({ type: 'integer', minimum: -MOST_CLOCK_MS, maximum: MOST_CLOCK_MS })),
};

/** What the name of a member does not tell. */
export function note(shape: Shape, description: string | undefined): Word {
  const schema = { ...schemaOf(shape), ...(description && { description }) };
  return shape instanceof Word ? new Word(schema, shape) : new Word(schema);
}

/** Proves a decision to whoever reads it, and is kept in no record. */
export const proof = new Word({ type: ['string', 'null'], writeOnly: true }, { mayMiss: true });

/** Written here alone. A device that sends a record back whole says nothing with it. */
export const writtenHere = new Word({ readOnly: true }, { mayMiss: true });

/** Stands beside what a form has changed. Whoever has changed the same since it was opened is told. */
export const asOpened = (shape: Shape = mapOf(anything)): Word =>
  note(maybe(shape), 'the same as the form held it when it was opened');

export const NOT_READ = 'nothing here reads it';

/**
 * Fields that are sent, and that this cloud does nothing with. Any other that no route reads fails the check: whoever sends
 * it would be told that it was saved.
 */
export const leftAlone = (members: Members): Members =>
  Object.fromEntries(
    Object.entries(members).map(([name, shape]) => {
      const said = schemaOf(shape).description;
      return [name, note(shape, [said, NOT_READ].filter(Boolean).join('; '))];
    }),
  );

/** A form with files. */
export const form = (members: Members): Word => new Word(schemaOf(members), { contentType: 'multipart/form-data' });

/** An answer that is not JSON. */
export const file = (contentType: string): Word => new Word({}, { contentType });

const named = new Map<string, JsonRecord>();

/** A shape that several calls share. The file has it once, under this name. */
export function record(name: string, shape: Shape): Word {
  if (named.has(name)) throw new Error(`Two records are called ${name}.`);
  named.set(name, schemaOf(shape));
  return new Word({ $ref: `#/components/schemas/${name}` });
}

export const recordSchemas = (): Record<string, JsonRecord> => Object.fromEntries(named);

/** Of a `$ref`. */
export const recordSchema = (ref: string): JsonRecord => named.get(ref.split('/').at(-1) ?? '') ?? {};

export const REFUSAL = record('Refusal', {
  error: note(text, 'a sentence that the user reads as it is'),
  message: maybe(text),
  code: note(maybe(text), 'what happened, for programs'),
  reason: maybe(text),
  errors: note(maybe(mapOf(text)), 'a sentence for each field that is wrong'),
  permission: note(maybe(text), 'the right that is missing'),
});

/** Of a refusal that says more than others do. */
export const refusal = (when: string, more: Members): Refused => ({
  when,
  shape: allOf(REFUSAL, more),
});

export const ONLY_LOCAL = 'Another cloud can do without this call.';
