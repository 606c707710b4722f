import { expect, test } from 'vitest';
import { DEMO_BUSINESS, DEMO_OUTLETS, demoCustomerId, demoProductId, useTestCloud } from '#tests/cloud.ts';
import { signInEverybody } from '#tests/people.ts';
import { activeActor, can } from './members/access.ts';
import { ROUTES } from './routes.ts';

const cloud = useTestCloud();
const { adum } = DEMO_OUTLETS;

const PARAMS: Record<string, string> = {
  storeId: adum.id,
  outletId: adum.id,
  merchantId: DEMO_BUSINESS.id,
  productId: demoProductId('NP-101'),
  customerId: demoCustomerId('akua'),
};

const pathOf = (name: string) =>
  name.slice(name.indexOf(' ') + 1).replace(/:(\w+)(\{.*?\})?/g, (_, param: string) => PARAMS[param] ?? 'none');

/** Those that name a right, at the outlet or business whose ids are in the path. */
const GUARDED = Object.entries(ROUTES).flatMap(([name, { right }]) =>
  typeof right !== 'string' && right.length > 0 && /:(storeId|merchantId|productId)/.test(name)
    ? [{ name, right }]
    : [],
);

test.each(['manager', 'cashier', 'agent', 'storekeeper', 'withoutJob', 'dismissed', 'stranger'] as const)(
  '%s: refused every call whose right the table does not give',
  async (job) => {
    const person = (await signInEverybody(cloud))[job];
    const isMember = job !== 'dismissed' && job !== 'stranger';
    const actor = isMember ? activeActor(cloud.cloud, adum.id, person.userId) : null;
    const wrong: string[] = [];
    for (const { name, right } of GUARDED) {
      if (actor && right.some((need) => can(actor, need))) continue;
      const { status } = await person.call(
        name.slice(0, name.indexOf(' ')),
        pathOf(name),
        name.startsWith('GET') ? undefined : {},
      );
      if (status !== 403) wrong.push(`${name} answered ${status}`);
    }
    expect(wrong).toEqual([]);
  },
);

test('without a bearer only the open calls answer', async () => {
  const wrong: string[] = [];
  for (const [name, { right }] of Object.entries(ROUTES)) {
    if (right === 'anybody') continue;
    const { status } = await cloud.call(
      name.slice(0, name.indexOf(' ')),
      pathOf(name),
      name.startsWith('GET') ? undefined : {},
    );
    if (status !== 401) wrong.push(`${name} answered ${status}`);
  }
  expect(wrong).toEqual([]);
});
