// Replies are checked against a schema, never cast. Name only the fields that are read, in a `looseObject`.
import * as v from 'valibot';
import { isFlagOn } from '#lib/values.ts';
import { API_ERROR_REASON, ApiError } from './api-error.ts';

const UNEXPECTED_REPLY = 'The server sent an answer that this version cannot read.';

/** The reply as `schema` reads it; an `ApiError` when it does not fit. */
export async function checked<Schema extends v.GenericSchema>(
  schema: Schema,
  reply: Promise<unknown>,
): Promise<v.InferOutput<Schema>> {
  const result = v.safeParse(schema, await reply, { abortEarly: true });
  if (result.success) return result.output;
  const [issue] = result.issues;
  // The value stays out of the log: it may be a customer's details.
  console.error('[ApiClient] Unexpected reply at', v.getDotPath(issue) ?? 'its root', '- expected', issue.expected);
  throw new ApiError(UNEXPECTED_REPLY, undefined, undefined, undefined, API_ERROR_REASON.UNEXPECTED_REPLY);
}

/** The same of a reply that stands under `data`. */
export async function dataOf<Schema extends v.GenericSchema>(schema: Schema, reply: Promise<unknown>) {
  const { data } = (await checked(v.looseObject({ data: schema }), reply)) as { data: v.InferOutput<Schema> };
  return data;
}

export const WithId = v.looseObject({ id: v.string() });

/** An amount or a count. The cloud sends its large and decimal columns as strings. */
export const numeric = v.union([v.number(), v.pipe(v.string(), v.decimal(), v.transform(Number))]);

/** Null when missing. A malformed amount still fails: it must not pass for "no price". */
export const numericOrNull = v.nullish(numeric, null);

/** Null for whatever does not fit. */
export const orNull = <Schema extends v.GenericSchema>(schema: Schema) => v.fallback(v.nullable(schema), null);

/** For strings that are only shown: anything else reads as null. */
export const textOrNull = v.fallback(v.nullish(v.string(), null), null);

/** True, 1 or their strings; false when missing. */
export const flag = v.pipe(v.optional(v.unknown(), false), v.transform(isFlagOn));

/** Empty when missing. */
export const listOf = <Item extends v.GenericSchema>(item: Item) => v.nullish(v.array(item), []);
