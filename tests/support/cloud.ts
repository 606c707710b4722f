import { afterEach, beforeEach } from 'vitest';
import { newSyncUuid } from '#lib/ids.ts';
import { nowIso } from '#lib/time.ts';
import type { DEFAULT_SETTINGS } from '../../cloud/core/cloud.ts';
import { DEMO_OUTLETS, DEMO_PEOPLE, type DemoOutletKey, type DemoPersonKey } from '../../cloud/demo/business.ts';
import { growDemoBusiness } from '../../cloud/demo/grow.ts';
import { type CloudOptions, startCloud } from '../../cloud/server.ts';
import type { NewRule } from '../../cloud/testing/rules.ts';

export * from '../../cloud/demo/business.ts';

export interface Answer {
  status: number;
  headers: Headers;
  /** Parsed where it is JSON. */
  body: any;
}

interface PushedOperation {
  id?: string;
  entity_type: string;
  entity_id?: string;
  operation?: string;
  payload: Record<string, any>;
  [more: string]: unknown;
}

/** A cloud in memory with the demo business and the switches for tests. It also listens, at `url`. */
export async function startTestCloud(options: CloudOptions = {}) {
  const running = await startCloud({ dataFile: ':memory:', test: true, ...options });
  const apiUrl = `${running.url}/api`;

  async function call(
    method: string,
    path: string,
    body?: unknown,
    headers: Record<string, string> = {},
  ): Promise<Answer> {
    const init = { method, body: JSON.stringify(body), headers: { 'Content-Type': 'application/json', ...headers } };
    const response = await running.fetch(new Request(apiUrl + path, init));
    const isJson = response.headers.get('Content-Type')?.includes('json');
    return {
      status: response.status,
      headers: response.headers,
      body: await (isJson ? response.json() : response.text()),
    };
  }

  /** The body of an answer that must be a success. */
  async function succeed(...request: Parameters<typeof call>): Promise<any> {
    const { status, body } = await call(...request);
    if (status !== 200) throw new Error(`${request[0]} ${request[1]} answered ${status}: ${JSON.stringify(body)}`);
    return body;
  }

  /** A device of its own, on which this person is signed in. */
  async function signIn(
    person: DemoPersonKey = 'akosua',
    outlet: DemoOutletKey = 'adum',
    deviceId = `${newSyncUuid().slice(0, 8)}_WEB_TILL`,
  ) {
    const { phone, passcode } = DEMO_PEOPLE[person];
    const storeId = DEMO_OUTLETS[outlet].id;
    const login = await succeed('POST', '/auth/login-passcode', { phone, passcode, storeId });
    const headers = {
      Authorization: `Bearer ${login.token}`,
      'X-Store-Id': storeId,
      'X-Device-Id': deviceId,
      'X-Max-Store-Protocol-Version': '1',
      'X-Stock-Authority-Capability': 'balances_v1',
    };
    const pushBody = (operations: PushedOperation[]) => ({
      device: { id: deviceId },
      operations: operations.map((each) => ({
        id: newSyncUuid(),
        entity_id: each.payload.id,
        operation: 'create',
        client_timestamp: nowIso(),
        ...each,
      })),
    });
    return {
      login,
      token: login.token as string,
      userId: DEMO_PEOPLE[person].id,
      storeId,
      deviceId,
      headers,
      pushBody,
      call: (method: string, path: string, body?: unknown, more = {}) =>
        call(method, path, body, { ...headers, ...more }),
      succeed: (method: string, path: string, body?: unknown) => succeed(method, path, body, headers),
      /** The results, one for each operation. */
      push: async (...operations: PushedOperation[]): Promise<any[]> =>
        (await succeed('POST', '/sync/push', pushBody(operations), headers)).results,
      snapshot: () => succeed('GET', `/stores/${storeId}/bootstrap`, undefined, headers),
      /** All pages of the feed after `cursor`. */
      async pull(cursor = '0'): Promise<{ changes: any[]; cursor: string; server_counts: any }> {
        const changes = [];
        for (let page: any = { cursor }; ; ) {
          page = await succeed('POST', '/sync/pull', { protocol: 'oplog', cursor: page.cursor }, headers);
          changes.push(...page.changes);
          if (!page.hasMore) return { ...page, changes };
        }
      },
    };
  }

  const rows = (table: string, where: Record<string, string | number | boolean | null> = {}): Promise<any[]> =>
    succeed('GET', `/test/rows/${table}?${new URLSearchParams(where as Record<string, string>)}`);

  return {
    ...running,
    apiUrl,
    call,
    succeed,
    signIn,
    /** The cloud's rows as they travel, deleted ones too. */
    rows,
    row: async (table: string, id: string) => (await rows(table, { id }))[0],
    /** Returns the rule's id. */
    addRule: async (rule: NewRule): Promise<string> => (await succeed('POST', '/test/rules', rule)).id,
    clearRules: () => succeed('DELETE', '/test/rules'),
    /** A change as if another device had made it. Any table of the feed will do. */
    change: (entity_type: string, operation: string, payload: object, store_id = DEMO_OUTLETS.adum.id) =>
      succeed('POST', '/test/changes', { store_id, entity_type, operation, payload }),
    emit: (event: string, payload?: unknown, to: { store_id?: string; device_id?: string } = {}) =>
      succeed('POST', '/test/events', { ...to, event, payload }),
    /** What arrived, oldest first; the path may hold `*`. */
    requests: (path = '*'): Promise<any[]> => succeed('GET', `/test/requests?${new URLSearchParams({ path })}`),
    lastCode: async (phone: string): Promise<string> =>
      (await succeed('GET', `/test/codes?${new URLSearchParams({ phone })}`)).code,
    configure: (settings: Partial<typeof DEFAULT_SETTINGS>) => succeed('PUT', '/test/settings', settings),
    advanceClock: (advance_ms: number) => succeed('POST', '/test/clock', { advance_ms }),
    reset: (how: { seed?: 'demo' | 'empty'; restart_log?: boolean } = {}) => succeed('POST', '/test/reset', how),
    grow: (size: Parameters<typeof growDemoBusiness>[1]) => growDemoBusiness(running.cloud, size),
  };
}

export type TestCloud = Awaited<ReturnType<typeof startTestCloud>>;

export type TestTill = Awaited<ReturnType<TestCloud['signIn']>>;

/** A fresh cloud for each test of the file. Its members are there from `beforeEach` on. */
export function useTestCloud(options?: CloudOptions): TestCloud {
  const cloud = {} as TestCloud;
  beforeEach(async () => void Object.assign(cloud, await startTestCloud(options)));
  afterEach(() => cloud.close());
  return cloud;
}
