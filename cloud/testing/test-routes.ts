/*
 * Lets a test steer the cloud over HTTP and look inside it. Handlers add rules and clear the
 * request log in the one `TestState` they are given; rules are kept as `takeRule` expects them,
 * keyed by their own id. Changes and row reads go straight to the cloud's database, either through
 * the push code that a till's upload uses or as a direct save. The reset route empties rules, log
 * and cloud before it seeds again, so a test that wants a rule must add it after the reset.
 */
import { newSyncUuid } from '#lib/ids.ts';
import { parseTimeMs } from '#lib/time.ts';
import { asRecord, firstNumber, firstText, isFlagOn, isRecord, type JsonRecord, parseJson } from '#lib/values.ts';
import { lastCode } from '../auth/one-time-codes.ts';
import { type OpenCall, open, type Routes } from '../core/call.ts';
import type { Cloud } from '../core/cloud.ts';
import type { Filter } from '../core/database.ts';
import { requireText } from '../core/input.ts';
import { found, invalid, Refusal } from '../core/refusal.ts';
import { save } from '../core/rows.ts';
import { hasColumn, isTableName, type TableName, tableOf } from '../core/tables.ts';
import { wire, wireRows } from '../core/wire.ts';
import { seedCloud } from '../demo/seed.ts';
import { deviceKeyOf } from '../devices/admission.ts';
import { activeActor } from '../members/access.ts';
import { applyOperation, PUSHED_TYPES } from '../sync/push/apply.ts';
import { readOperations } from '../sync/push/operation.ts';
import { fitsPath, type NewRule, type Rule } from './rules.ts';

export interface LoggedRequest {
  /**
   * Compared as text with `since` in GET /test/requests, so both must be written in the same
   * sortable form.
   */
  at: string;
  method: string;
  path: string;
  query: Record<string, string>;
  headers: Record<string, string>;
  body: JsonRecord;
  /** Null while it is under way, and when the connection was dropped. */
  status: number | null;
  /** As JSON text. */
  answer?: string;
}

/**
 * The handlers change both in place, so whoever passes them in sees every change. The map's
 * insertion order matters: `takeRule` tries the oldest rule first.
 */
export interface TestState {
  rules: Map<string, Rule>;
  requests: LoggedRequest[];
}

/**
 * The cloud's own state table gets the same 404 as a name that does not exist.
 */
function requireTable(name: string | undefined): TableName {
  if (!name || !isTableName(name) || name === 'cloud_state') throw new Refusal(404, 'Table not found.');
  return name;
}

/** Rows that no device uploads, such as partners, are written as they stand. */
function writeDirectly(cloud: Cloud, table: TableName, operation: unknown, row: JsonRecord): JsonRecord {
  // A delete keeps the row and stamps `deleted_at` by the cloud's clock; with another `operation`
  // the row is saved as given.
  const saved = save(cloud, table, operation === 'delete' ? { ...row, deleted_at: cloud.nowIso() } : row);
  return { success: true, row: wire(cloud.db, table, saved) };
}

function changeAsAnotherDevice({ cloud, body }: OpenCall): JsonRecord {
  const store = found(cloud.db.get('stores', requireText(body, 'store_id')), 'Outlet');
  const entityType = requireText(body, 'entity_type');
  const payload = asRecord(body.payload);
  if (!PUSHED_TYPES.includes(entityType)) {
    const table = requireTable(entityType);
    // Defaults only, since the payload is spread after them. A row of `stores` is the outlet
    // itself, so it takes the outlet's id instead of pointing to it.
    const home = table === 'stores' ? { id: store.id } : { store_id: store.id, merchant_id: store.merchant_id };
    return writeDirectly(cloud, table, body.operation, { ...home, ...payload });
  }
  // The first text found wins: an explicit id, the payload's own, that of a sale's transaction,
  // then the product. The outlet's id comes last, for payloads that name no row of their own.
  const entity_id = firstText(
    body.entity_id,
    payload.id,
    asRecord(payload.transaction).id,
    payload.product_id,
    store.id,
  );
  // Unless it says otherwise, the other device has seen the newest row.
  const seen =
    ['customers', 'store_settings'].includes(entityType) && cloud.db.get(requireTable(entityType), entity_id);
  // The stored version goes in before the payload, so a test that sends an older `version` keeps
  // it and can provoke a conflict.
  const sent = {
    ...body,
    id: newSyncUuid(),
    entity_id,
    payload: { ...(seen && 'version' in seen && { version: seen.version }), ...payload },
  };
  const owner = activeActor(cloud, store.id, store.owner_id ?? '');
  const [result = {}] = readOperations([sent]).map((operation) => applyOperation(cloud, owner, operation));
  // Covers an empty list from `readOperations` too, since `{}` has no `success`. The whole result
  // travels with the refusal, so the test can read its details.
  if (!result.success) throw new Refusal(409, String(result.error), result);
  return result;
}

function rowsOf({ cloud, params, query }: OpenCall): JsonRecord[] {
  const table = requireTable(params.table);
  // Each query parameter is a column to match. The text `null` means a null value, and flag
  // columns are compared as 0 or 1 because the query only carries text.
  const filter = Object.entries(query).map(([column, value]) => {
    if (!hasColumn(table, column)) throw invalid(column, `There is no column ${column}.`);
    const isFlag = tableOf(table).columns[column]?.spec.kind === 'flag';
    return [column, value === 'null' ? null : isFlag ? Number(isFlagOn(value)) : value];
  });
  // Products are wired a second time, each with the outlet of its own row.
  return wireRows(cloud.db, table, Object.fromEntries(filter) as Filter<TableName>).map((row) =>
    table === 'products' ? wire(cloud.db, table, { id: String(row.id) }, String(row.store_id)) : row,
  );
}

export const testRoutes = ({ rules, requests }: TestState): Routes => ({
  'POST /test/rules': open(({ body }) => {
    // `fits` reads `max_bytes` from `do`, so a rule without it would break later requests instead
    // of this one.
    if (!isRecord(body.do)) throw invalid('do', 'A rule must say what to do.');
    const id = newSyncUuid();
    // The new id is spread last, so a body cannot bring its own. For example, `{ do: { status: 500
    // } }` gets an empty `when`, fits whatever request comes next, and is gone after that one.
    rules.set(id, { ...({ when: {}, ...body } as NewRule), id });
    return { id };
  }),

  'GET /test/rules': open(() => [...rules.values()]),

  'DELETE /test/rules': open(() => rules.clear()),

  'DELETE /test/rules/:id': open(({ params }) => void rules.delete(params.id ?? '')),

  'PUT /test/settings': open(({ cloud, body }) => Object.assign(cloud.settings, body)),

  'POST /test/reset': open(({ cloud, body }) => {
    rules.clear();
    // Emptied in place, because others hold this same array; a new one would leave them with the
    // old log.
    requests.length = 0;
    cloud.wipe(isFlagOn(body.restart_log));
    seedCloud(cloud, body.seed === 'empty' ? 'empty' : 'demo');
  }),

  'POST /test/changes': open(changeAsAnotherDevice),

  'POST /test/events': open(({ cloud, body }) => {
    const deviceId = firstText(body.device_id);
    // Without an outlet the event is addressed to `*`, and without a device no key narrows it.
    const to = { audience: firstText(body.store_id) ?? '*', deviceKey: deviceId ? deviceKeyOf(deviceId) : undefined };
    cloud.announce({ ...to, event: requireText(body, 'event'), payload: body.payload });
  }),

  'GET /test/requests': open(({ query: { path, since = '' } }) =>
    requests
      .filter((request) => (!path || fitsPath(path, request.path)) && request.at >= since)
      .map((request) => ({ ...request, answer: parseJson(request.answer) ?? null })),
  ),

  'GET /test/rows/:table': open(rowsOf),

  'GET /test/codes': open(({ cloud, query }) => ({
    code: found(lastCode(cloud, requireText(query, 'phone')), 'Code').code,
  })),

  'POST /test/clock': open(({ cloud, body }) => {
    // A readable time in `now` wins, then a plain number of milliseconds, then `advance_ms`
    // counted from the present. With `advance_ms` of 60000 the wanted time is one minute ahead,
    // and the offset grows by about 60000.
    const wantedMs =
      parseTimeMs(body.now) ?? firstNumber(body.now) ?? cloud.now() + (firstNumber(body.advance_ms) ?? 0);
    cloud.clockOffsetMs += wantedMs - cloud.now();
    return { now: cloud.nowIso() };
  }),
});
