/*
 * Makes HTTP calls to a cloud in the way a till does. Every request goes through `call`, which
 * returns whatever is answered; `succeed` builds on it and throws unless the status is 200. `till`
 * binds a sign-in, an outlet and a device to the headers that its own calls then carry, so a login
 * must come first. The sender can be replaced, which lets a test watch the traffic or skip the
 * network.
 */
import { newSyncUuid } from '#lib/ids.ts';
import { nowIso } from '#lib/time.ts';

export interface Answer {
  status: number;
  headers: Headers;
  /** Parsed where it is JSON. */
  body: any;
}

export interface PushedOperation {
  id?: string;
  entity_type: string;
  entity_id?: string;
  operation?: string;
  payload: Record<string, any>;
  [more: string]: unknown;
}

export const newDeviceId = (): string => `${newSyncUuid().slice(0, 8)}_WEB_TILL`;

/** Calls to the cloud at `apiUrl`, as its tills make them. */
export function cloudCalls(apiUrl: string, send: (request: Request) => Promise<Response> = fetch) {
  async function call(
    method: string,
    path: string,
    body?: unknown,
    headers: Record<string, string> = {},
  ): Promise<Answer> {
    // Without a body `JSON.stringify` gives undefined, so a GET is sent with none. Headers of the
    // caller come last and win.
    const init = { method, body: JSON.stringify(body), headers: { 'Content-Type': 'application/json', ...headers } };
    const response = await send(new Request(apiUrl + path, init));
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
    // Any status but 200 throws, 201 and 204 too. A test that expects a refusal uses `call`.
    if (status !== 200) throw new Error(`${request[0]} ${request[1]} answered ${status}: ${JSON.stringify(body)}`);
    return body;
  }

  /** A device of its own, which uses the session of this sign-in. */
  function till(login: any, storeId: string, deviceId = newDeviceId()) {
    const headers = {
      Authorization: `Bearer ${login.token}`,
      'X-Store-Id': storeId,
      'X-Device-Id': deviceId,
      'X-Max-Store-Protocol-Version': '1',
      'X-Stock-Authority-Capability': 'balances_v1',
    };
    // The caller's fields are spread last and replace these defaults. An operation that brings its
    // own `id` keeps it, so a test can send the very same one twice.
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
      userId: login.user.id as string,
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
      snapshot: (query = '') => succeed('GET', `/stores/${storeId}/bootstrap${query}`, undefined, headers),
      /** All pages of the feed after `cursor`. */
      async pull(cursor = '0'): Promise<{ changes: any[]; cursor: string; server_counts: any }> {
        // Each answer's cursor asks for the next page. The result has the last page's cursor and
        // counts, but the changes of all pages in their order.
        const changes = [];
        for (let page: any = { cursor }; ; ) {
          page = await succeed('POST', '/sync/pull', { protocol: 'oplog', cursor: page.cursor }, headers);
          changes.push(...page.changes);
          if (!page.hasMore) return { ...page, changes };
        }
      },
    };
  }

  return { call, succeed, till };
}

export type TestTill = ReturnType<ReturnType<typeof cloudCalls>['till']>;
