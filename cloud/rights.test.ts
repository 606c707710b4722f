// Calls every route as everybody who could be at a till, and compares the answer with what the route's entry says.
import { expect, test } from 'vitest';
import {
  DEMO_BUSINESS,
  DEMO_OUTLETS,
  demoCustomerId,
  demoProductId,
  type TestTill,
  useTestCloud,
} from '#tests/cloud.ts';
import { signInElsewhere, signInEverybody } from '#tests/people.ts';
import type { Route } from './core/call.ts';
import { create } from './core/rows.ts';
import { type Actor, activeActor, can } from './members/access.ts';
import { ROUTES } from './routes.ts';

const cloud = useTestCloud({ holdsRequests: false });
const { adum } = DEMO_OUTLETS;
const [store_id, merchant_id] = [adum.id, DEMO_BUSINESS.id];

/** Where a path names any other record, it is one of these. */
const id = 'record';

/**
 * Gives the paths something to find: a row with the same `id` goes into each table, tied to the
 * store and business that PARAMS fills in. One object carries the fields for all of these tables
 * together.
 */
function addRecords(): void {
  const place = { location_type: 'warehouse', name: 'Depot', code: 'depot', slug: 'depot' };
  const ways = { source_store_id: store_id, destination_store_id: store_id, source_location_id: id };
  const charge = { user_id: id, method: 'card', amount_cents: 100, checkout: {}, due_ms: 0 };
  const row = { id, store_id, merchant_id, reference_number: id, destination_location_id: id };
  for (const table of ['institutions', 'inventory_locations', 'consignments', 'transfers', 'charges'] as const)
    create(cloud.cloud, table, { ...row, ...place, ...ways, ...charge });
  // Has the same id as the `inventory_locations` row made above, whose type is warehouse.
  create(cloud.cloud, 'warehouse_details', { id });
}

const PARAMS: Record<string, string> = {
  storeId: store_id,
  outletId: store_id,
  merchantId: merchant_id,
  productId: demoProductId('NP-101'),
  customerId: demoCustomerId('akua'),
};

function call(name: string, person: Pick<TestTill, 'call'>, deviceId = id) {
  const [method = '', path = ''] = name.split(' ');
  // A braced pattern after a parameter is replaced along with it. `/stores/:storeId/x/:other` gets
  // the outlet's id and then `record`, as PARAMS has no `other`.
  const filled = path.replace(/:(\w+)(\{.*?\})?/g, (_, param: string) => ({ ...PARAMS, deviceId })[param] ?? id);
  return person.call(method, filled, method === 'GET' ? undefined : { storeId: store_id });
}

/** These belong to one device, whoever uses it. */
const OF_A_DEVICE = /pending-upload-backup|push-token/;

function expected(name: string, { right }: Route, actor: Actor | null, isElsewhere: boolean): boolean {
  if (typeof right === 'string') return true;
  // An empty list asks for no particular right, so being an active member is enough; otherwise one
  // right of the list will do.
  const isAllowed = actor !== null && (right.length === 0 || right.some((need) => can(actor, need)));
  return isAllowed && !(isElsewhere && OF_A_DEVICE.test(name));
}

test.each(['owner', 'manager', 'cashier', 'agent', 'storekeeper', 'withoutJob', 'dismissed', 'stranger'] as const)(
  '%s: each call is answered as its entry says, from any device',
  async (job) => {
    const person = (await signInEverybody(cloud))[job];
    addRecords();
    const isMember = job !== 'dismissed' && job !== 'stranger';
    const actor = isMember ? activeActor(cloud.cloud, store_id, person.userId) : null;
    const wrong: string[] = [];
    for (const till of [person, await signInElsewhere(cloud, person)]) {
      for (const [name, route] of Object.entries(ROUTES)) {
        if (route.right === 'anybody') continue;
        // Both tills name the first till's device, so the second one asks about a device that is
        // not its own.
        const { status, body } = await call(name, till, person.deviceId);
        // A 403 from an `account` route does not count as a refusal here, but a 401 does. Any
        // other status, such as 404, means the caller got past the rights.
        const isRefused = status === 401 || (status === 403 && route.right !== 'account');
        // Equal values are the mismatch: refused though expected to pass (true, true), or let
        // through though not expected to (false, false). A 500 fails either way.
        if (status === 500 || isRefused === expected(name, route, actor, till !== person))
          wrong.push(`${name} answered ${status} ${body.error ?? ''}`);
      }
    }
    expect(wrong).toEqual([]);
  },
);

test('without a bearer only the open calls answer', async () => {
  const answered: string[] = [];
  // `cloud` itself makes the call, with no person signed in, so `account` routes must give 401
  // too.
  for (const [name, { right }] of Object.entries(ROUTES))
    if (right !== 'anybody' && (await call(name, cloud)).status !== 401) answered.push(name);
  expect(answered).toEqual([]);
});
