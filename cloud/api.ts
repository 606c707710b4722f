// The rules for every call: origins, bodies, bearers, one transaction, and the form of answers and errors.

import { type Context, Hono } from 'hono';
import { cors } from 'hono/cors';
import { TrieRouter } from 'hono/router/trie-router';
import { asRecord, type JsonRecord } from '#lib/values.ts';
import { bearerOf, requireCaller } from './auth/sessions.ts';
import { notePacks } from './catalog/cheap-packs.ts';
import { parseSent } from './contract/reading.ts';
import type { OpenCall, Route, Routes } from './core/call.ts';
import type { Cloud } from './core/cloud.ts';
import { CLOUD_FAULT, RecordedRefusal, Refusal } from './core/refusal.ts';
import { restoreAccountHolders } from './customers/customers.ts';
import { deviceIdOf, deviceKeyOf } from './devices/admission.ts';
import { MAX_FILE_BYTES } from './media/files.ts';
import { tellOfNewLeaders } from './members/new-leaders.ts';
import { answerForm } from './messages/overruled.ts';
import { tellOfFoundLosses } from './sales/found-losses.ts';
import { noteOwedTooMuch } from './sales/owed-too-much.ts';
import { noteMissed } from './sales/sold-losses.ts';

export const API_PREFIX = '/api';

const MAX_BODY_BYTES = 5 * 1024 * 1024;
/** Room for the largest file as Base64. */
const MAX_FORM_BYTES = MAX_FILE_BYTES * 1.4;

type Env = { Bindings: { cloud: Cloud; address: string } };

/** The path of a request as the routes name it. */
export const routePath = (request: Request): string => new URL(request.url).pathname.replace(/^\/api(?=\/)/, '');

const allowAnyOrigin = cors({
  allowMethods: ['GET', 'HEAD', 'POST', 'PUT', 'PATCH', 'DELETE'],
  exposeHeaders: ['Retry-After', 'RateLimit-Reset', 'Content-Disposition'],
  maxAge: 7200,
});

async function readBytes(request: Request, limit: number): Promise<Buffer<ArrayBuffer>> {
  const chunks: Uint8Array[] = [];
  let size = 0;
  // What lies past the limit is read and dropped, so that the sender gets to hear the answer.
  for await (const chunk of request.body ?? []) {
    size += chunk.length;
    if (size <= limit) chunks.push(chunk);
  }
  if (size > limit) throw new Refusal(413, 'This request is too large.');
  return Buffer.concat(chunks);
}

async function readForm(request: Request): Promise<JsonRecord> {
  const bytes = await readBytes(request, MAX_FORM_BYTES);
  const form = await new Response(bytes, { headers: request.headers }).formData().catch(() => {
    throw new Refusal(400, 'This form cannot be read.');
  });
  const body: JsonRecord = {};
  for (const [name, value] of form)
    body[name] = typeof value === 'string' ? value : Buffer.from(await value.arrayBuffer());
  return body;
}

async function readBody(request: Request): Promise<JsonRecord> {
  if (request.headers.get('Content-Type')?.startsWith('multipart/form-data')) return readForm(request);
  const text = (await readBytes(request, MAX_BODY_BYTES)).toString();
  // Error reports are lines of JSON, not one value.
  if (routePath(request).startsWith('/errors/')) return { text };
  const body = text ? parseSent(text) : {};
  if (body === undefined) throw new Refusal(400, 'This request is not JSON.');
  // The few calls that send a bare list find it under `items`.
  return Array.isArray(body) ? { items: body } : asRecord(body);
}

/** The route with its caller, and who calls from which device. */
function prepare(route: Route, sent: OpenCall): { run(): unknown; deviceId: string | null; userId: string | null } {
  const named = deviceIdOf(sent);
  const call = { ...sent, body: route.read ? route.read(sent.body) : sent.body };
  if ('open' in route) return { run: () => route.open(call), deviceId: named, userId: null };
  const caller = requireCaller(call.cloud, bearerOf(call.header('Authorization')), named);
  const { deviceId, userId } = caller;
  const asCaller = { ...call, caller };
  const run = () => {
    const answered = answerForm(asCaller, () => route.answer(asCaller));
    restoreAccountHolders(call.cloud);
    noteOwedTooMuch(call.cloud);
    tellOfNewLeaders(call.cloud);
    notePacks(call.cloud);
    tellOfFoundLosses(call.cloud);
    noteMissed(call.cloud);
    return answered;
  };
  return { run, deviceId, userId };
}

const refusalResponse = ({ body, status, headers }: Refusal): Response => Response.json(body, { status, headers });

async function answer(route: Route, { env, req }: Context<Env>): Promise<Response> {
  const { cloud } = env;
  const arrivedMs = cloud.now();
  const body = await readBody(req.raw);
  const call = {
    ...env,
    arrivedMs,
    body,
    query: req.query(),
    params: req.param(),
    header: (name: string) => req.header(name),
  };
  // Outside the transaction: a session keeps its device, also when the call is refused.
  const { run, deviceId, userId } = prepare(route, call);
  const result = cloud.write(() => {
    cloud.deviceKey = deviceId && deviceKeyOf(deviceId);
    cloud.userId = userId;
    try {
      return run();
    } catch (error) {
      if (error instanceof RecordedRefusal) return refusalResponse(error);
      throw error;
    }
  });
  return result instanceof Response
    ? result
    : Response.json(result ?? {}, { headers: { 'Cache-Control': 'no-store' } });
}

/** The cloud comes with each request, so one API serves any number of them. */
export function createApi(routes: Routes): Hono<Env> {
  const api = new Hono<Env>({ router: new TrieRouter(), getPath: routePath });
  api.use(allowAnyOrigin);
  for (const [name, route] of Object.entries(routes)) {
    const [method = '', path = ''] = name.split(' ');
    api.on(method, path, (context) => answer(route, context));
  }
  api.notFound((context) => context.text('Not found', 404));
  api.onError((error, { req }) => {
    if (error instanceof Refusal) return refusalResponse(error);
    console.error(`[cloud] ${req.method} ${req.path} failed:`, error);
    return Response.json({ error: CLOUD_FAULT }, { status: 500 });
  });
  return api;
}
