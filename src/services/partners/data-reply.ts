import * as v from 'valibot';
import { checked } from '../cloud/reply.ts';

/** The partner and price-book calls wrap each answer in `data`. */
export async function dataOf<Schema extends v.GenericSchema>(schema: Schema, reply: Promise<unknown>) {
  const { data } = (await checked(v.looseObject({ data: schema }), reply)) as { data: v.InferOutput<Schema> };
  return data;
}

export const WithId = v.looseObject({ id: v.string() });
