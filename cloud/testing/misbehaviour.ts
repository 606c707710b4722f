// Stands in front of a cloud that was started for tests: keeps what arrived, and breaks what a rule asks it to.

import { setTimeout as sleep } from 'node:timers/promises';
import { asRecord, asRecords, isRecord, type JsonRecord, parseJson } from '#lib/values.ts';
import { createApi, routePath } from '../api.ts';
import type { Cloud } from '../core/cloud.ts';
import { isTableName, tableOf } from '../core/tables.ts';
import { wire } from '../core/wire.ts';
import { deviceIdOf } from '../devices/admission.ts';
import type { RunningCloud } from '../server.ts';
import { type Arrival, pickedOperations, type Rule, takeRule } from './rules.ts';
import { type LoggedRequest, type TestState, testRoutes } from './test-routes.ts';

type Handle = RunningCloud['fetch'];

/**
 * Past this number the oldest request leaves the log.
 */
const MAX_LOGGED_REQUESTS = 1000;
/** A snapshot of a large outlet is not kept a second time. */
const MAX_LOGGED_BYTES = 4 * 1024 * 1024;

const CUT_AFTER_MS = 200;

/**
 * Answers made here do not come from the cloud's own handler, so they bring these along. Without
 * them a browser would hide the answer from a page of another origin.
 */
const ANY_ORIGIN = { 'Access-Control-Allow-Origin': '*', 'Access-Control-Expose-Headers': '*' };

/**
 * Node's fetch rejects with a TypeError of this message when a connection fails, so code that
 * calls the handler directly meets the same error.
 */
export class ConnectionDropped extends TypeError {
  constructor() {
    super('fetch failed');
  }
}

/**
 * Strings go out as they are, all else as JSON. A Response with status 204 or 304 throws if it is
 * given a body, hence the null. Headers from the rule come last and replace a default of the same
 * spelling.
 */
function respond(status: number, body: unknown, headers: Record<string, string> = {}, type?: string): Response {
  const isText = typeof body === 'string';
  const contentType = type ?? (isText ? 'text/plain' : 'application/json');
  const content = [204, 304].includes(status) ? null : isText ? body : JSON.stringify(body);
  return new Response(content, { status, headers: { ...ANY_ORIGIN, 'Content-Type': contentType, ...headers } });
}

/**
 * Merges records key by key; as soon as one side is no record, `over` wins. {a: {x: 1, y: 2}}
 * under {a: {y: 3}} gives {a: {x: 1, y: 3}}.
 */
function layOver(base: unknown, over: unknown): unknown {
  if (!isRecord(base) || !isRecord(over)) return over;
  return {
    ...base,
    ...Object.fromEntries(Object.entries(over).map(([key, value]) => [key, layOver(base[key], value)])),
  };
}

/**
 * Nothing is forwarded, so the neighbours of a picked operation are not saved either.
 */
function conflictAnswer(cloud: Cloud, { when, do: { conflict } }: Rule, body: JsonRecord): Response {
  const conflicts = pickedOperations(when, body).map(({ id, entity_type, entity_id, payload }) => {
    const table = String(entity_type);
    // An id with a prefix is looked up by its last part: 'x:42' becomes '42'.
    const rowId = String(entity_id).split(':').at(-1);
    const stored =
      isTableName(table) && tableOf(table).primaryKey[0] === 'id' ? wire(cloud.db, table, { id: rowId }) : {};
    // The rule's own fields win over the stored row, and so decide server_version too if they name
    // a version.
    const server: JsonRecord = { ...stored, ...conflict?.server };
    return {
      id,
      server,
      client: payload,
      message: conflict?.message ?? 'Changed on another device.',
      server_version: server.version ?? 1,
    };
  });
  return respond(409, { error: 'conflict', conflicts });
}

/** The picked operations never reach the cloud; their neighbours do. */
async function answerWithResult(
  { when, do: { result } }: Rule,
  body: JsonRecord,
  forward: (body?: string) => Promise<Response>,
) {
  const picked = pickedOperations(when, body);
  const operations = asRecords(body.operations);
  const response = await forward(
    JSON.stringify({ ...body, operations: operations.filter((each) => !picked.includes(each)) }),
  );
  if (!response.ok) return response;
  // Relies on the cloud answering in the order of what it was sent. With b picked out of a, b and
  // c, the results are those of a and c, and shift() deals them out to the first and third place.
  const saved = asRecords(asRecord(await response.json()).results);
  return respond(200, {
    results: operations.map((each) => (picked.includes(each) ? { id: each.id, ...result } : saved.shift())),
  });
}

/**
 * Reads the whole answer first, then sends it in at most 30 pieces with a wait before each: 3000
 * bytes go as 30 pieces of 100, 100 bytes as 25 of 4.
 */
async function trickle(response: Response, gapMs: number): Promise<Response> {
  const bytes = Buffer.from(await response.arrayBuffer());
  const length = Math.ceil(bytes.length / 30);
  let sent = 0;
  const body = new ReadableStream<Uint8Array>({
    async pull(line) {
      // With ref: false a pending wait does not keep the process alive.
      await sleep(gapMs, undefined, { ref: false });
      line.enqueue(bytes.subarray(sent, sent + length));
      sent += length;
      if (sent >= bytes.length) line.close();
    },
  });
  const headers = new Headers(response.headers);
  // Packed, the pieces would wait for each other.
  headers.set('Content-Encoding', 'identity');
  return new Response(body, { status: response.status, headers });
}

/**
 * The first pull sends the bytes and the second breaks the stream, so the client has a status,
 * headers and the start of a body before the error. It breaks even if `length` covers the whole
 * body.
 */
async function cutOff(response: Response, length: number): Promise<Response> {
  const bytes = Buffer.from(await response.arrayBuffer()).subarray(0, length);
  let isSent = false;
  const body = new ReadableStream<Uint8Array>({
    async pull(line) {
      if (!isSent) line.enqueue(bytes);
      else {
        // What was sent has to be through.
        await sleep(CUT_AFTER_MS, undefined, { ref: false });
        line.error(new ConnectionDropped());
      }
      isSent = true;
    },
  });
  const headers = new Headers(response.headers);
  // Packed, what was sent would still wait for more.
  headers.set('Content-Encoding', 'identity');
  return new Response(body, { status: response.status, headers });
}

/**
 * The order decides what the cloud gets to see. Whatever returns or throws before `forward` leaves
 * it untouched; drop: 'after' lets it finish its work and loses only the answer.
 */
async function misbehave(cloud: Cloud, rule: Rule, { body }: Arrival, forward: (body?: string) => Promise<Response>) {
  const { do: action } = rule;
  if (action.delay_ms) await sleep(action.delay_ms, undefined, { ref: false });
  // The cloud may have been closed during the delay. That looks like a broken connection too.
  if (action.drop === 'before' || !cloud.db.isOpen) throw new ConnectionDropped();
  // No sizes are compared here: a rule with max_bytes that gets this far refuses outright.
  if (action.max_bytes !== undefined) return respond(413, { error: 'This request is too large.' });
  if (action.status)
    return respond(
      action.status,
      action.body ?? { error: `Refused with ${action.status}.` },
      action.headers,
      action.type,
    );
  if (action.conflict) return conflictAnswer(cloud, rule, body);

  const response = await (action.result ? answerWithResult(rule, body, forward) : forward());
  if (action.drop === 'after') throw new ConnectionDropped();
  if (action.merge) return respond(response.status, layOver(await response.json(), action.merge));
  if (action.truncate === undefined) return response;
  // Counts bytes, not characters. Unlike a cut, the answer ends properly, but its JSON may be
  // incomplete.
  const kept = Buffer.from(await response.arrayBuffer()).toString('utf8', 0, action.truncate);
  return respond(response.status, kept, {}, 'application/json');
}

async function readIfShort(body: ReadableStream<Uint8Array>): Promise<string | undefined> {
  const pieces: Uint8Array[] = [];
  let length = 0;
  // Leaving the loop would otherwise cancel the stream by itself and wait for that, which the
  // cancel below must not do.
  for await (const piece of body.values({ preventCancel: true })) {
    pieces.push(piece);
    length += piece.length;
    if (length > MAX_LOGGED_BYTES) break;
  }
  if (length <= MAX_LOGGED_BYTES) return Buffer.concat(pieces).toString();
  // Ends only when the other branch does.
  void body.cancel();
  return undefined;
}

/**
 * Waits until the logged branch is read to its end or grows too long, so a short answer is in the
 * log before the caller gets its response. The other branch holds the pieces meanwhile.
 */
async function logAnswer(entry: LoggedRequest, response: Response): Promise<Response> {
  entry.status = response.status;
  const isJson = response.headers.get('Content-Type')?.includes('json');
  if (!isJson || !response.body) return response;
  const [logged, sent] = response.body.tee();
  entry.answer = await readIfShort(logged);
  return new Response(sent, response);
}

export function withMisbehaviour(cloud: Cloud, handle: Handle): Handle {
  // Shared by both sides: the test routes are handed the same rules and requests that the handler
  // below uses.
  const state: TestState = { rules: new Map(), requests: [] };
  const switches = createApi(testRoutes(state));

  return async (request, address) => {
    const { method, url, headers } = request;
    const path = routePath(request);
    // Test calls and preflights pass before the log and the rules, so they use up no rule's turns.
    if (path.startsWith('/test/')) return switches.fetch(request, { cloud, address });
    if (method === 'OPTIONS') return handle(request, address);

    const bytes = Buffer.from(await request.arrayBuffer());
    const body = asRecord(parseJson(bytes.toString()));
    const query = Object.fromEntries(new URL(url).searchParams);
    const entry: LoggedRequest = {
      at: cloud.nowIso(),
      method,
      path,
      query,
      headers: Object.fromEntries(headers),
      body,
      status: null,
    };
    // Logged before it is handled, so a dropped call is listed too, with its status still null.
    if (state.requests.push(entry) > MAX_LOGGED_REQUESTS) state.requests.shift();

    const deviceId = deviceIdOf({ body, query, header: (name) => headers.get(name) ?? undefined });
    const arrival = { method, path, deviceId, body, bytes: bytes.length };
    // The body was read above and cannot be read twice, so the request is built anew. An empty one
    // becomes null because a GET request with a body throws.
    const forward = (replaced?: string) =>
      handle(new Request(url, { method, headers, body: replaced ?? (bytes.length > 0 ? bytes : null) }), address);
    const rule = takeRule(state.rules, arrival);
    const answer = await logAnswer(entry, await (rule ? misbehave(cloud, rule, arrival, forward) : forward()));
    // These act after the log has been written, so it tells what the caller was meant to get. If a
    // rule has both, the cut wins.
    if (rule?.do.cut) return cutOff(answer, rule.do.cut);
    return rule?.do.trickle_ms ? trickle(answer, rule.do.trickle_ms) : answer;
  };
}
