// The business's main outlet at noon, with its people on their tills: a fresh one for each test of a file that imports this.
// Yesterday's work and today's lie on the same sides of midnight whenever the tests run.

import { beforeEach, expect } from 'vitest';
import { DAY_MS, HOUR_MS, toIso } from '#lib/time.ts';
import type { JsonRecord } from '#lib/values.ts';
import { AKUA, AT_DOOR, delivered, ofSale, operation, RICE, sale } from '../../cloud/testing/operations.ts';
import { DEMO_BUSINESS, demoMemberId, type TestTill, useTestCloud } from './cloud.ts';

type Rows = Parameters<TestTill['push']>;

export const cloud = useTestCloud();
export let cashier: TestTill;
export let manager: TestTill;
export let rep: TestTill;

/** Sessions end within a day, so everybody signs in again. */
export async function pass(hours: number) {
  await cloud.advanceClock(hours * HOUR_MS);
  cashier = await cloud.signIn('akosua', 'adum', cashier?.deviceId);
  manager = await cloud.signIn('kwabena', 'adum', manager?.deviceId);
  rep = await cloud.signIn('yaw', 'adum', rep?.deviceId);
}
/** The demo's storekeeper is suspended until somebody lets her work. */
export async function signInKeeper(): Promise<TestTill> {
  const owner = await cloud.signIn('abena');
  await owner.succeed('POST', `/stores/${owner.storeId}/staff/${demoMemberId('esi')}/unsuspend`);
  return cloud.signIn('esi');
}

beforeEach(async () => {
  // Set for this month alone, of which whoever runs the outlet would read in tests that go on to the next.
  cloud.cloud.db.run('DELETE FROM agent_targets');
  const now = cloud.cloud.now();
  await pass((Math.ceil(now / DAY_MS) * DAY_MS - now) / HOUR_MS + 12);
});

export const ago = (hours: number) => toIso(cloud.cloud.now() - hours * HOUR_MS);

export const areTaken = async (till: TestTill, ...rows: Rows): Promise<boolean[]> =>
  (await till.push(...rows)).map(({ success }) => success);

export type Outcome = 'taken' | 'refused' | 'waits';

export const outcomes = async (till: TestTill, ...rows: Rows): Promise<Outcome[]> =>
  (await till.push(...rows)).map(({ success, retriable }) => {
    if (success) return 'taken';
    return retriable ? 'waits' : 'refused';
  });

/** By somebody who has seen the latest version. */
export async function edit(till: TestTill, table: string, id: string, payload: JsonRecord) {
  const { version } = await cloud.row(table, id);
  expect(await areTaken(till, operation(table, { id, ...payload, base_version: version }, 'update'))).toEqual([true]);
}

/** By the rep to Akua, begun now. */
/** From a phone whose owner agrees at once. */
export async function payByWallet(till: TestTill, amount_cents: number, terms: JsonRecord = {}): Promise<JsonRecord> {
  await cloud.configure({ wallet_outcomes: true });
  const wallet = { phone: '0244000001', channel: 'mtn', amount_cents };
  const { registration_proof } = await till.succeed('POST', '/payments/direct-receive/verify-number', wallet);
  return till.succeed('POST', '/payments/direct-receive', { ...wallet, registration_proof, ...terms });
}

export const visit = (id: string, more: JsonRecord = {}) =>
  operation('agent_visits', { id, agent_user_id: rep.userId, started_at: ago(0), ...AKUA, ...more });

/** An order of nobody in particular, which the rep hands over unpaid: the manager has let it go. `then`: what comes between. */
export async function giveAway(id: string, ...then: Rows) {
  await cloud.signIn('kwabena', 'adum', rep.deviceId);
  const cod_delivery_override = { reason: 'Pays tomorrow', decided_by: manager.userId };
  await rep.push(sale(id, 5, AT_DOOR), ...then, ofSale(id, -5));
  const metadata = { stockCapturedAt: ago(0), deliveredAt: ago(0), cod_delivery_override };
  expect(await areTaken(rep, delivered(id, metadata))).toEqual([true]);
}

/** Bags of rice on the floor, or at another place. */
export const stock = async (location_id?: string): Promise<number> =>
  location_id
    ? ((await cloud.rows('inventory_balances', { location_id, product_id: RICE }))[0]?.quantity_base ?? 0)
    : (await cloud.rows('inventory', { store_id: cashier.storeId, product_id: RICE }))[0].quantity;

/** What the owner reads of these goods: in the report of losses, or another one. */
export async function reportOf(
  productId: string,
  period = 'from=2020-01-01&to=2099-01-01',
  report = 'shrinkage',
): Promise<JsonRecord[]> {
  const owner = await cloud.signIn('abena');
  const { rows } = await owner.succeed('GET', `/merchants/${DEMO_BUSINESS.id}/reports/${report}/data?${period}`);
  const { name } = await cloud.row('products', productId);
  return rows.filter(({ product }: JsonRecord) => product === name);
}

/** Bags of rice that the report of losses names, line by line. */
export const lost = async (period?: string): Promise<number[]> =>
  (await reportOf(RICE, period)).map(({ quantity }) => Number(quantity));

/** Below 0 is store credit. */
export const owed = async (id = AKUA.customer_id): Promise<number> =>
  (await cloud.row('customers', id)).credit_balance_cents;

/** [day, cents] of all cash that the drawers are expected to hold of a sale. */
export const drawer = (saleId: string) =>
  cloud.cloud.db
    .all<{ at: string; cents: number }>(
      "SELECT at, cents FROM money_movements WHERE sale_id = ? AND place = 'drawer'",
      saleId,
    )
    .map(({ at, cents }) => [at.slice(0, 10), cents]);

/** What the drawer of one outlet is expected to hold of a sale. */
export const inDrawer = (saleId: string, { storeId } = cashier): number =>
  cloud.cloud.db.number(
    "SELECT total(cents) FROM money_movements WHERE sale_id = ? AND store_id = ? AND place = 'drawer'",
    saleId,
    storeId,
  );

/** What all drawers are expected to hold. */
export const inDrawers = (): number =>
  cloud.cloud.db.number("SELECT total(cents) FROM money_movements WHERE place = 'drawer'");

/** What this person's inbox holds, newest first. */
const inboxOf = async (till: TestTill): Promise<JsonRecord[]> =>
  (await till.succeed('GET', `/messages/inbox?storeId=${till.storeId}`)).messages;

/** Tests sign people in anywhere, so of that they read only where it is asked for. */
export const messages = async (till = manager): Promise<JsonRecord[]> =>
  (await inboxOf(till)).filter(({ type }) => type !== 'new_places');

export const readBy = async (till: TestTill, about?: string): Promise<string[]> =>
  (about === undefined ? await messages(till) : await inboxOf(till)).flatMap(({ type, body }) =>
    about === undefined || type === about ? [String(body)] : [],
  );
