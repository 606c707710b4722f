// A shop whose people send the cloud what they like, on a clock that stands. Whatever was done in it can be taken back, so
// thousands of cases are played on one cloud.
import { createDice } from '#lib/dice.ts';
import { setRandomSource } from '#lib/ids.ts';
import { DAY_MS, HOUR_MS, MINUTE_MS, setClock, toIso } from '#lib/time.ts';
import type { JsonRecord } from '#lib/values.ts';
import { cloudCalls, newDeviceId, type PushedOperation, type TestTill } from '#tests/cloud-calls.ts';
import { accessToken } from '../../../cloud/auth/sessions.ts';
import { DEMO_OUTLETS, DEMO_PEOPLE, demoCustomerId, demoId, demoMemberId } from '../../../cloud/demo/business.ts';
import { addMember } from '../../../cloud/members/members.ts';
import { startCloud } from '../../../cloud/server.ts';

export type Person = 'akosua' | 'yaw' | 'esi' | 'kwabena' | 'abena';

export const IN_CHARGE: Person[] = ['kwabena', 'abena'];

/** Each line of a sale is rounded by itself. */
export const ROUNDING = 5;

/** One of the things that his till offers, as the seed has it. It may sync while he reads what it asks. */
export interface Errand {
  seed: number;
  syncs: 'first' | 'meanwhile' | 'later';
}

/**
 * `akosua` is a cashier, `yaw` a Sales Rep, `esi` a storekeeper. `kwabena` manages the outlet, on a till that somebody has
 * changed, and `abena` owns it. Where the cloud makes an id, `{transfers}` stands for that of the newest transfer.
 */
export interface Step {
  person: Person;
  /** What it is in words, if it is done whole or not at all. */
  deed?: string;
  /** On their till at that outlet, if they have one. */
  at?: string;
  /** An hour after the step before, by when the cloud has booked what had not come. */
  isLater?: boolean;
  /** No earlier than so many days after the first one. */
  onDay?: number;
  rows?: PushedOperation[];
  call?: [method: string, path: string, body?: object];
  /** A customer pays from their wallet, at once. */
  wallet?: JsonRecord;
  /** The manager does it on his own till. */
  errand?: Errand;
  /** He types what lies on the shelf, or posts that. */
  sheet?: 'typed' | 'posted';
  /** Bags that really come to the shelf with it, or leave it. */
  shelf?: number;
  /** What it orders is handed over on the next day. */
  orderId?: string;
}

/** Noon, so that an hour more or less is the same day. */
const OPENING = Date.parse('2026-03-04T12:00:00.000Z');
/** By then the cloud has booked what is owed, also by customers who never came. */
const SETTLED_AFTER = 80 * HOUR_MS;

let now = OPENING;
export const clock = (): number => now;
setClock(clock);
setRandomSource(createDice(1).bytes);

const running = await startCloud({ dataFile: ':memory:', test: true, stampsByItself: false });
const { succeed, till } = cloudCalls(`${running.url}/api`, running.fetch);
export const { db } = running.cloud;
export const { fetch: cloudFetch, close: closeShop } = running;

/** So long ago, by the shop's clock. */
export const ago = (ms = 0): string => toIso(now - ms);

/** So many days after the first one, if that is still to come. */
export function waitFor(day: number, thenMs = 0): void {
  now = Math.max(now, OPENING + day * DAY_MS) + thenMs;
}

async function signIn(
  person: Person,
  storeId: string = DEMO_OUTLETS.adum.id,
  deviceId = newDeviceId(),
): Promise<TestTill> {
  const { phone, passcode } = DEMO_PEOPLE[person];
  const login = await succeed(
    'POST',
    '/auth/login-passcode',
    { phone, passcode, storeId },
    { 'X-Device-Id': deviceId },
  );
  return till(login, storeId, deviceId);
}

await succeed('PUT', '/test/settings', { wallet_outcomes: true });
const owner = await signIn('abena');
await owner.succeed('POST', `/stores/${owner.storeId}/staff/${demoMemberId('esi')}/unsuspend`);

type Till = TestTill & { outbox_author_token: string };

const PEOPLE: Person[] = ['akosua', 'yaw', 'esi', 'kwabena', 'abena'];
const tills = new Map<string, Till>();

/** A session ends within a day. */
function tillOf(person: Person, storeId: string = owner.storeId): Till {
  const till = tills.get(`${person} ${storeId}`);
  if (!till) return tillOf(person);
  const session = { userId: till.userId, sessionId: till.login.session_id, storeId: till.storeId };
  till.headers.Authorization = `Bearer ${accessToken(running.cloud, session)}`;
  return till;
}

async function openTill(person: Person, storeId: string): Promise<void> {
  const till = await signIn(person, storeId);
  await till.pull();
  const { outbox_author_token } = await till.succeed('POST', '/sync/schema-handshake', {});
  tills.set(`${person} ${storeId}`, { ...till, outbox_author_token });
}

for (const person of PEOPLE) await openTill(person, owner.storeId);

/** Everybody works at the business's other outlet too, and the cashier has a business of her own: `{stores}` is its outlet. */
export async function openOtherOutlets(): Promise<void> {
  const { id: store_id } = DEMO_OUTLETS.tafo;
  for (const person of PEOPLE) {
    const { id: user_id, outlets, role } = DEMO_PEOPLE[person];
    if (!outlets.includes('tafo')) running.cloud.write(() => addMember(running.cloud, { store_id, user_id, role }));
    await openTill(person, store_id);
  }
  const own = { storeName: 'Akosua Provisions', countryCode: 'GH' };
  const { store } = await tillOf('akosua').succeed('POST', '/stores/add-for-current-user', own);
  await openTill('akosua', store.id);
}

/** Where the manager has worked before the cashier, who has kept what proves that rows are his: they bear his name. */
export const HIS_TILL = 'his till';

export async function openHisTill(): Promise<void> {
  const deviceId = newDeviceId();
  const manager = await signIn('kwabena', owner.storeId, deviceId);
  const { outbox_author_token } = await manager.succeed('POST', '/sync/schema-handshake', {});
  tills.set(`akosua ${HIS_TILL}`, { ...(await signIn('akosua', owner.storeId, deviceId)), outbox_author_token });
}

/** The one order from the marketplace, which waits here instead of at the other outlet. */
export const ONLINE_ORDER = demoId('transactions', 'marketplace');
for (const table of ['transactions', 'sales', 'orders'])
  db.run(
    `UPDATE ${table} SET store_id = ?, customer_id = ? WHERE id = ?`,
    owner.storeId,
    demoCustomerId('akua'),
    ONLINE_ORDER,
  );

async function payFromWallet({ call }: TestTill, payment: JsonRecord): Promise<boolean> {
  const wallet = { phone: '0244000001', channel: 'mtn', ...payment };
  const { body } = await call('POST', '/payments/direct-receive/verify-number', wallet);
  const { registration_proof } = body;
  return (await call('POST', '/payments/direct-receive', { ...wallet, registration_proof })).status < 400;
}

const newestOf = (table: string): string =>
  db.column<string>(`SELECT id FROM ${table} ORDER BY rowid DESC LIMIT 1`)[0] ?? 'none';

const withNewest = (step: Step): Step =>
  JSON.parse(JSON.stringify(step).replaceAll(/\{(\w+)\}/g, (_, table: string) => newestOf(table)));

/** Answers whether the cloud has taken any of it. */
export async function act(step: Step): Promise<boolean> {
  const { person, at, isLater, onDay = 0, rows, call, wallet } = withNewest(step);
  waitFor(onDay);
  const till = tillOf(person, at);
  now += isLater ? HOUR_MS : MINUTE_MS;
  if (wallet) return payFromWallet(till, wallet);
  if (call) return (await till.call(...call)).status < 400;
  const { outbox_author_token } = till;
  const sent = till.pushBody((rows ?? []).map((row) => ({ outbox_author_token, ...row })));
  const { results = [] } = (await till.call('POST', '/sync/push', sent)).body;
  return results.some(({ success }: JsonRecord) => success);
}

/** What the cloud books by itself comes with later requests. */
export async function bookDue(): Promise<void> {
  for (const _ of [1, 2]) await tillOf('abena').push();
}

export function settle(): Promise<void> {
  now += SETTLED_AFTER;
  return bookDue();
}

let depth = 0;

/** Answers how to come back to what stands now. */
export function mark(): () => void {
  const [own, then] = [++depth, now];
  db.run(`SAVEPOINT mark_${own}`);
  return () => {
    db.run(`ROLLBACK TO mark_${own}`);
    [depth, now] = [own, then];
  };
}

/** Does it, and takes all of it back. */
export async function tried<T>(work: () => Promise<T>): Promise<T> {
  const goBack = mark();
  try {
    return await work();
  } finally {
    goBack();
    db.run(`RELEASE mark_${depth--}`);
  }
}
