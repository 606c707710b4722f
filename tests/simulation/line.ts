// The network between one till and the cloud, and everything that can go wrong on it.
import type { Dice } from '#lib/dice.ts';
import { asRecord, asRecords, firstText, type JsonRecord } from '#lib/values.ts';
import type { Fetch } from '#services/cloud/transport.ts';
import { deviceKeyOf } from '../../cloud/devices/admission.ts';
import type { RunningCloud } from '../../cloud/server.ts';
import { noteSent } from '../../cloud/sync/push/made-at.ts';
import { readOperations } from '../../cloud/sync/push/operation.ts';
import type { Timeline } from './timeline.ts';

/** Answers for the whole request. The cloud saves nothing. */
const REFUSALS = {
  '413': () => Response.json({ error: 'This request is too large.' }, { status: 413 }),
  '429': () => Response.json({ error: 'Too many requests.' }, { status: 429, headers: { 'Retry-After': '20' } }),
  '500': () => Response.json({ error: 'Something went wrong.' }, { status: 500 }),
  '503': () => new Response('<h1>Service Unavailable</h1>', { status: 503 }),
  'feed down': () => Response.json({ error: 'oplog_unavailable' }, { status: 503 }),
};

/**
 * Answers for single rows. The rest of the push goes to the cloud, and #answer puts these fields,
 * with the row's id, in the place of its result.
 */
const ROW_REFUSALS = {
  'refused rows': { success: false, error: 'Busy' },
  'rows for review': { success: false, error: 'Needs review: please check this.', needs_review: true },
};

/** The two ways, in milliseconds at most. A till gives most requests up after 15 seconds. */
const DELAYS = { slow: [6000, 8000], 'late answer': [100, 60_000], 'late request': [60_000, 100] };

const keysOf = <T extends object>(table: T) => Object.keys(table) as (keyof T)[];

/**
 * A new entry in a table above becomes a fault without a change here. The last two have no table,
 * since fetchFor acts on them by name.
 */
export const FAULTS = [
  ...keysOf(REFUSALS),
  ...keysOf(ROW_REFUSALS),
  ...keysOf(DELAYS),
  'lost request',
  'lost answer',
] as const;

type Fault = (typeof FAULTS)[number];

/**
 * Undefined for a fault of another table. That is how #answer and fetchFor tell the kinds apart.
 */
const entryOf = <T>(table: Record<string, T>, fault: Fault | null): T | undefined => table[fault ?? ''];

function canStrike(fault: Fault, onlyPushes: boolean, body: JsonRecord): boolean {
  if (fault === 'feed down') return body.protocol === 'oplog';
  // A push is known by its `operations`. Faults that concern its size or its rows would be wasted
  // on a pull, so they wait for a push.
  return onlyPushes || fault === '413' || fault in ROW_REFUSALS ? 'operations' in body : true;
}

/**
 * One line for the log: the rows of a push, or else how much a pull brought. Results belong to
 * operations by position, so both lists must have the same order.
 */
function describe(body: JsonRecord, answer: JsonRecord): string {
  const results = asRecords(answer.results);
  const rows = asRecords(body.operations).map(({ entity_type, entity_id }, index) => {
    const error = results[index]?.error;
    return `${entity_type}:${String(entity_id).slice(-4)}${error ? ` (${error})` : ''}`;
  });
  const pulled = answer.changes ? `${body.cursor ?? 'by time'}: ${asRecords(answer.changes).length} changes` : '';
  return rows.join(', ') || pulled;
}

export class Line {
  isUp = true;
  /** How much longer than other answers the outlet's snapshot is on its way. */
  snapshotsTakeMs = 0;
  /** As the till last named itself. */
  deviceId: string | null = null;
  /** The changes that were refused here, and their records, which may therefore end up in Review. */
  readonly refused = new Set<unknown>();
  #faults: { fault: Fault; onlyPushes: boolean }[] = [];
  /**
   * Until refuseForReview gives a rule of its own, the dice decide row by row, with a chance of
   * 0.4 that a row is refused.
   */
  #isRefused = (_payload: JsonRecord) => !this.#ends.dice.chance(0.6);
  readonly #ends;

  constructor(ends: { name: string; cloud: RunningCloud; time: Timeline; dice: Dice }) {
    this.#ends = ends;
  }

  /** Strikes the next requests that it can, one each time. */
  expect(fault: Fault, { times = 1, onlyPushes = false } = {}): void {
    this.#faults.push(...Array(times).fill({ fault, onlyPushes }));
  }

  /** Of the next push, these rows and no others. */
  refuseForReview(isRefused: (payload: JsonRecord) => boolean): void {
    // The rule stays after this push, and decides for later row faults too until the next call
    // replaces it.
    this.#isRefused = isRefused;
    this.expect('rows for review');
  }

  mend(): void {
    this.#faults = [];
  }

  #takeFault(body: JsonRecord): Fault | null {
    // The oldest fault that fits goes first, and one that doesn't fit stays in the queue. With
    // 'feed down' and then '500' waiting, a push over another protocol takes the '500'.
    const index = this.#faults.findIndex(({ fault, onlyPushes }) => canStrike(fault, onlyPushes, body));
    return index < 0 ? null : (this.#faults.splice(index, 1)[0]?.fault ?? null);
  }

  /** A cloud that refuses rows, or fails at them, has seen them. */
  #noteRefused(storeId: string, operations: JsonRecord[]): void {
    const { cloud } = this.#ends.cloud;
    cloud.write(() => {
      // This goes past cloud.fetch, so the device is named by hand before noteSent runs.
      cloud.deviceKey = this.deviceId && deviceKeyOf(this.deviceId);
      noteSent(cloud, storeId, readOperations(operations), []);
    });
  }

  async #answer(url: string, { method, headers }: RequestInit, body: JsonRecord, fault: Fault | null) {
    const { cloud } = this.#ends;
    // A GET must have no body, or Request throws.
    const ask = (sent: JsonRecord) =>
      cloud.fetch(new Request(url, { method, headers, body: method === 'GET' ? null : JSON.stringify(sent) }));
    const operations = asRecords(body.operations);
    if (fault === '413' && operations.length === 1) this.refused.add(operations[0]?.entity_id);
    const storeId = String(new Headers(headers).get('X-Store-Id'));
    if (fault === '500' && operations.length > 0) this.#noteRefused(storeId, operations);
    const refusal = entryOf(ROW_REFUSALS, fault);
    if (!refusal) return entryOf(REFUSALS, fault)?.() ?? ask(body);

    const refused = operations.filter(({ payload }) => this.#isRefused(asRecord(payload)));
    const passing = operations.filter((operation) => !refused.includes(operation));
    this.#noteRefused(storeId, refused);
    const response = await ask({ ...body, operations: passing });
    if (!response.ok) return response;
    const answer = asRecord(await response.json());
    const saved = asRecords(answer.results);
    // Puts both kinds of result back in the order of the push. Of A, B and C with B refused, the
    // cloud hears A and C; its first result goes to A, the refusal to B, its second to C. This
    // needs one result from the cloud for each row, in order.
    const results = operations.map((operation) => {
      if (passing.includes(operation)) return saved.shift();
      this.refused.add(operation.id).add(operation.entity_id);
      return { id: operation.id, ...refusal };
    });
    return Response.json({ ...answer, results });
  }

  /** A request that has left goes on to the cloud, whatever becomes of its page. */
  fetchFor(isAlive: () => boolean): Fetch {
    const { name, time, dice } = this.#ends;
    // A limit above 15 seconds stands for too late, so the draw starts at 20 seconds; others start
    // at 5 ms. 'slow' thus takes 14 seconds at most for both ways, before snapshotsTakeMs is
    // added.
    const takes = (atMostMs: number) => dice.between(atMostMs > 15_000 ? 20_000 : 5, atMostMs);
    return (url, init) =>
      new Promise((resolve, reject) => {
        // The page that sent this may be gone by now. Its promise then stays open, as nobody is
        // left to hear.
        const fail = () => isAlive() && reject(new TypeError('Failed to fetch'));
        if (!this.isUp || !isAlive()) return void fail();
        if (init.signal?.aborted) return reject(init.signal.reason);
        // Settles the promise for the page only. The timers below run on, and what they settle
        // later has no effect.
        init.signal?.addEventListener('abort', () => reject(init.signal?.reason));

        const body = asRecord(init.body);
        this.deviceId = firstText(body.device_id, this.deviceId);
        const fault = this.#takeFault(body);
        const [there = 300, back = 300] = entryOf(DELAYS, fault) ?? [];
        const what = `  ${new URL(url).pathname.replace(/[\da-f-]{36}/, '…')}${fault ? ` [${fault}]` : ''}`;
        time.after(takes(there), async () => {
          if (fault === 'lost request') {
            time.note(name, what);
            return fail();
          }
          const response = await this.#answer(url, init, body, fault);
          const text = await response.text();
          time.note(name, `${what} ${response.status} ${describe(body, url.includes('/sync/') ? asRecord(text) : {})}`);
          time.after(takes(back) + (/\/bootstrap(\?|$)/.test(url) ? this.snapshotsTakeMs : 0), () => {
            // Looked at again on arrival. The cloud has done its work by now, yet the till gets
            // the same error as for a request that never got there.
            if (fault === 'lost answer' || !this.isUp || !isAlive()) fail();
            else resolve(new Response(text || null, response));
          });
        });
      });
  }
}
