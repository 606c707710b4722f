import { afterEach, beforeEach } from 'vitest';
import { newSyncUuid } from '#lib/ids.ts';
import type { DEFAULT_SETTINGS } from '../../cloud/core/cloud.ts';
import { DEMO_OUTLETS, DEMO_PEOPLE, type DemoOutletKey, type DemoPersonKey } from '../../cloud/demo/business.ts';
import { growDemoBusiness } from '../../cloud/demo/grow.ts';
import { type CloudOptions, startCloud } from '../../cloud/server.ts';
import type { NewRule } from '../../cloud/testing/rules.ts';
import { cloudCalls, newDeviceId } from './cloud-calls.ts';
import { heldToContract } from './held-to-contract.ts';

export * from '../../cloud/demo/business.ts';
export type { TestTill } from './cloud-calls.ts';

interface TestCloudOptions extends CloudOptions {
  /** False where a test sends what no client would. */
  holdsRequests?: boolean;
}

/**
 * A cloud in memory with the demo business and the switches for tests. It also listens, at `url`. Closing it fails if
 * something was not as the contract says.
 */
export async function startTestCloud({ holdsRequests, dataFile = ':memory:', ...options }: TestCloudOptions = {}) {
  const contract = heldToContract({ holdsRequests });
  const running = await startCloud({ dataFile, test: true, around: contract.around, ...options });
  const apiUrl = `${running.url}/api`;

  const { call, succeed, till } = cloudCalls(apiUrl, running.fetch);

  /** A device of its own, on which this person is signed in. */
  async function signIn(person: DemoPersonKey = 'akosua', outlet: DemoOutletKey = 'adum', deviceId = newDeviceId()) {
    const { phone, passcode } = DEMO_PEOPLE[person];
    const storeId = DEMO_OUTLETS[outlet].id;
    const login = { phone, passcode, storeId };
    return till(await succeed('POST', '/auth/login-passcode', login, { 'X-Device-Id': deviceId }), storeId, deviceId);
  }

  const rows = (table: string, where: Record<string, string | number | boolean | null> = {}): Promise<any[]> =>
    succeed('GET', `/test/rows/${table}?${new URLSearchParams(where as Record<string, string>)}`);

  return {
    ...running,
    async close() {
      await running.close();
      contract.verdict();
    },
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
    /** Money that a provider has brought in. Returns the reference by which a till's sale names it. */
    async approveCharge(method: string, amount_cents: number, id: string = newSyncUuid()): Promise<string> {
      const charge = {
        id,
        method,
        amount_cents,
        status: 'success',
        user_id: DEMO_PEOPLE.abena.id,
        checkout: {},
        due_ms: 0,
      };
      await succeed('POST', '/test/changes', {
        store_id: DEMO_OUTLETS.adum.id,
        entity_type: 'charges',
        operation: 'create',
        payload: charge,
      });
      return id;
    },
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

/** A fresh cloud for each test of the file. Its members are there from `beforeEach` on. */
export function useTestCloud(options?: TestCloudOptions): TestCloud {
  const cloud = {} as TestCloud;
  beforeEach(async () => void Object.assign(cloud, await startTestCloud(options)));
  afterEach(() => cloud.close());
  return cloud;
}
