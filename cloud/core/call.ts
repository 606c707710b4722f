import { DAY_MS } from '#lib/time.ts';
import { firstText, type JsonRecord } from '#lib/values.ts';
import { bodyReader } from '../contract/reading.ts';
import type { CallShape } from '../contract/words.ts';
import type { Need } from '../members/rights.ts';
import type { Cloud } from './cloud.ts';
import type { Filter } from './database.ts';
import { Refusal } from './refusal.ts';
import { save } from './rows.ts';
import { digest } from './signing.ts';
import type { Patch, Row, TableName } from './tables.ts';

export interface OpenCall {
  cloud: Cloud;
  /** The JSON object or the form that was sent. */
  body: JsonRecord;
  query: Record<string, string | undefined>;
  params: Record<string, string | undefined>;
  header(name: string): string | undefined;
  /** Where the caller's line comes from. */
  address: string;
  /** When the request began to arrive: a long one may take minutes. */
  arrivedMs: number;
}

export interface Caller {
  userId: string;
  sessionId: string;
  /** The outlet that the token is bound to. */
  storeId: string | null;
  /** That of the session, whichever the call names. Null until it has named one. */
  deviceId: string | null;
}

export interface Call extends OpenCall {
  caller: Caller;
}

/** Who may make a call: anybody, whoever has an account, or a member who meets one of the needs. Without any: each member. */
export type RouteRight = 'anybody' | 'account' | readonly Need[];

/** What `answer` returns is sent as JSON, unless it is a `Response`. `isOwnFree`: the right is for what is a colleague's. */
export type Route = (
  | { right: 'anybody'; open: (call: OpenCall) => unknown }
  | { right: Exclude<RouteRight, 'anybody'>; isOwnFree?: boolean; answer: (call: Call) => unknown }
) & {
  /** What the body says of all that the call takes. */
  read?: (body: JsonRecord) => JsonRecord;
};

/** By "METHOD /path". */
export type Routes = Record<string, Route>;

export type DescribedRoute = Route & { shape: CallShape };

/** The routes with what they take and answer. The compiler asks for the one where the other is there. */
export const described = <Name extends string>(
  shapes: Record<Name, CallShape>,
  routes: Record<NoInfer<Name>, Route>,
): Record<string, DescribedRoute> =>
  Object.fromEntries(
    Object.entries<Route>(routes).map(([name, route]) => {
      const shape = shapes[name as Name];
      return [name, { ...route, shape, read: bodyReader(shape.body) }];
    }),
  );

/** A call that needs no bearer. */
export const open = (answer: (call: OpenCall) => unknown): Route => ({ right: 'anybody', open: answer });

/** A call about the caller's own account, or about what is the same for everybody. */
export const withAccount = (answer: (call: Call) => unknown): Route => ({ right: 'account', answer });

/** Does `work` once for each `Idempotency-Key`, and gives repeats the first answer. */
export function oncePerKey(call: Call, work: () => JsonRecord): JsonRecord {
  const key = call.header('Idempotency-Key');
  if (!key) return work();
  const id = `key:${call.caller.userId}:${key}`;
  const request_hash = digest(JSON.stringify(call.body));
  const saved = call.cloud.db.get('saved_answers', id);
  if (saved && saved.request_hash !== request_hash)
    throw new Refusal(409, 'This was already saved, with other details. Check the list before you try again.');
  if (saved) return JSON.parse(saved.answer);
  const answer = work();
  save(call.cloud, 'saved_answers', { id, request_hash, answer });
  return answer;
}

/** Longer than somebody leaves a form open that was not answered. */
const FORM_OPEN_MS = 2 * DAY_MS;

/**
 * For a record that a form makes. Each try of the form sends the same id: a later one finds what an unanswered one has
 * made, and brings the corrections. Tills that send no id yet repeat by the key. `owner` is whose the record must be.
 * Whoever may add a record may not change those of others, so only the person who made it gets it again.
 */
export function oncePerForm<T extends TableName>(
  call: Call,
  table: T,
  owner: Filter<T>,
  work: (id: string | null, first?: Row<T>) => JsonRecord,
): JsonRecord {
  const { cloud, caller } = call;
  const id = firstText(call.body.id);
  if (!id) return oncePerKey(call, () => work(null));
  const madeBy = { id: `form:${table}:${id}`, request_hash: caller.userId };
  if (!cloud.db.get(table, id)) {
    save(cloud, 'saved_answers', { ...madeBy, worded_ms: cloud.now(), answer: {} });
    return work(id);
  }
  const made = cloud.db.find('saved_answers', madeBy);
  if (!made || !cloud.db.find(table, { ...owner, id })) throw new Refusal(404, 'Record not found.');
  if (cloud.now() - (made.worded_ms ?? 0) > FORM_OPEN_MS)
    throw new Refusal(409, 'This was saved days ago. Find it in its list to change it.');
  // Somebody may have deleted it since.
  return work(id, save(cloud, table, { id, deleted_at: null } as Patch<T>));
}
