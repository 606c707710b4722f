/*
 * Checks which rows the cloud takes when the person who made them is not the one who sends them,
 * or has since changed job, passcode or team. Author and sender are told apart by a token read
 * from a till's snapshot: a test reads it, moves the cloud's clock or has the owner change the
 * author's job, then pushes rows that carry the token and a chosen time. Several tests go on to
 * the messages that the cloud writes for managers. A token must be read before the change it is
 * meant to predate, because a later one speaks for the new job.
 */
import { describe, expect, test } from 'vitest';
import { newSyncUuid } from '#lib/ids.ts';
import { DAY_MS, HOUR_MS, MINUTE_MS, SECOND_MS, toIso } from '#lib/time.ts';
import { DEMO_OUTLETS, DEMO_PEOPLE, demoCustomerId, demoMemberId, type TestTill, useTestCloud } from '#tests/cloud.ts';
import type { PushedOperation } from '#tests/cloud-calls.ts';
import { narrowToken, signToken } from '../../core/signing.ts';
import {
  AKUA,
  allocation,
  ledgerRow,
  movement,
  operation,
  RICE,
  sale,
  saleOnAccount,
} from '../../testing/operations.ts';

const cloud = useTestCloud();
/**
 * The till that signIn uses by default, so two people who sign in without a device id share it.
 * Tests that need a separate device pass another id.
 */
const SHARED_TILL = 'S1_WEB_FRONT';

const signIn = (person: 'akosua' | 'kwabena' | 'abena' | 'yaw', deviceId = SHARED_TILL) =>
  cloud.signIn(person, 'adum', deviceId);

/**
 * The token belongs to whoever is signed in on the till when the snapshot is taken. Call this
 * before signing the next person in or changing the author's job.
 */
async function tokenOf(till: TestTill): Promise<string> {
  return (await till.snapshot()).outbox_author_token;
}

/** How a product fares that the manager made, `afterMs` from now, when the cashier sends it. */
async function sendAsManager(sender: TestTill, outbox_author_token: unknown, afterMs = 0): Promise<string> {
  // Date.now() does not follow advanceClock, which moves the cloud's clock. So afterMs counts from
  // roughly the start of the test: after a jump of 200 days, an offset of one day still means day
  // 1, not day 201.
  const client_timestamp = toIso(Date.now() + afterMs);
  const [result] = await sender.push({
    ...operation('products', { name: 'Kenkey' }),
    outbox_author_token,
    client_timestamp,
  });
  // Success and refusal become one string, so a test can compare several attempts in a single
  // list.
  return result.success ? 'taken' : result.code;
}

describe("a manager's row that a cashier sends", () => {
  test('is taken from their shared till, and from no other device or with a forged token', async () => {
    const token = await tokenOf(await signIn('kwabena'));
    // The same cashier signs in on two devices, so that the device is the one thing that differs
    // between the first and the last attempt below.
    const [here, elsewhere] = [await signIn('akosua'), await signIn('akosua', 'E2_WEB')];
    // The token passes unchanged on the shared till. It fails with one character added, when the
    // till's own session token stands in for it, and when the genuine token comes from the other
    // device.
    expect([
      await sendAsManager(here, token),
      await sendAsManager(here, `${token}x`),
      await sendAsManager(here, here.token),
      await sendAsManager(elsewhere, token),
    ]).toEqual(['taken', ...Array(3).fill('PERMISSION_DENIED')]);
  });

  test('is taken however late it comes, if it was made while the token held', async () => {
    const token = await tokenOf(await signIn('kwabena'));
    await cloud.advanceClock(200 * DAY_MS);
    const sender = await signIn('akosua');
    // Both rows arrive on day 200. The one dated day 1 is taken and the one dated day 199 is
    // refused, so what counts is the date of the row against the life of the token, not the day of
    // arrival.
    expect([await sendAsManager(sender, token, DAY_MS), await sendAsManager(sender, token, 199 * DAY_MS)]).toEqual([
      'taken',
      'PERMISSION_DENIED',
    ]);
  });

  test('is taken with a token of an earlier version, which names no device, for two months after the update', async () => {
    // Writes the present moment as the time of the update, from which the two months are counted.
    // Without it the test would rest on whatever value the test cloud starts with.
    const updated = "UPDATE cloud_state SET value = ? WHERE id = 'author_tokens_name_devices'";
    cloud.cloud.db.run(updated, cloud.cloud.nowIso());
    // Signed by hand with a person and an outlet but no device, because a token from a snapshot is
    // bound to its till and would not exercise this case.
    const token = signToken(cloud.cloud, 'author', { sub: DEMO_PEOPLE.kwabena.id, store_id: DEMO_OUTLETS.adum.id });
    expect(await sendAsManager(await signIn('akosua'), token)).toBe('taken');
    // 61 days is just beyond the two months. The same token that passed on the first day is now
    // refused, although its row is still dated near the start of the test.
    await cloud.advanceClock(61 * DAY_MS);
    expect(await sendAsManager(await signIn('akosua'), token)).toBe('PERMISSION_DENIED');
  });

  const staff = `/stores/${DEMO_OUTLETS.adum.id}/staff/${demoMemberId('kwabena')}`;
  const passcodes = { currentPasscode: DEMO_PEOPLE.kwabena.passcode, newPasscode: '135790' };

  // Each case ends the manager's standing in another way. The passcode is changed by himself and
  // the other three are done by the owner, in all cases from a second device, so the shared till
  // hears nothing of it.
  test.each([
    { end: 'a new passcode', by: 'kwabena', request: ['PATCH', '/auth/change-passcode', passcodes] },
    { end: 'his suspension', by: 'abena', request: ['POST', `${staff}/suspend`, {}] },
    { end: 'he got another job', by: 'abena', request: ['PATCH', `${staff}/role`, { role: 'storekeeper' }] },
    { end: 'his removal', by: 'abena', request: ['DELETE', staff] },
  ] as const)('is taken only if it was made before $end', async ({ by, request: [method, path, body] }) => {
    const token = await tokenOf(await signIn('kwabena'));
    await (await signIn(by, 'O4_WEB')).succeed(method, path, body);
    const sender = await signIn('akosua');
    // The rows are dated a day before and a day after the change. The first is even older than the
    // sign-in that gave the token, and is still taken, since he held the same job then.
    expect([await sendAsManager(sender, token, -DAY_MS), await sendAsManager(sender, token, DAY_MS)]).toEqual([
      'taken',
      'PERMISSION_DENIED',
    ]);
  });
});

test('what an answer proves of a row brings that row back after the cloud was set back, and no other', async () => {
  const manager = await signIn('kwabena');
  const made = operation('products', { name: 'Kenkey' });
  // The manager sends his own row here to obtain author_proof, which the cloud returns with the
  // answer. The later pushes use it in place of an author token.
  const [{ author_proof }] = await manager.push({ ...made, outbox_author_token: await tokenOf(manager) });
  const cashier = await signIn('akosua');
  // Removes both the product and the saved answer, as if the cloud had been restored from before
  // the push. If the saved answer stayed, the repeat could be answered from it and would show
  // nothing about the proof.
  for (const table of ['products', 'saved_answers'])
    cloud.cloud.db.run(`DELETE FROM ${table} WHERE id IN (?, ?)`, made.payload.id, `operation:${made.id}`);
  const other = operation('products', { name: 'Banku' });
  // The proof is tried on another operation, on another id with a token narrowed to that id, on
  // the same operation with a changed name, and on the exact original. Only the last passes, so
  // the proof covers the content as well as the id, and the same proof comes back with it.
  const results = await cashier.push(
    { ...other, outbox_author_token: author_proof },
    { ...other, id: 'further', outbox_author_token: narrowToken(author_proof, 'further') },
    { ...made, payload: { ...made.payload, name: 'Banku' }, outbox_author_token: author_proof },
    { ...made, outbox_author_token: author_proof },
  );
  const denied = { code: 'PERMISSION_DENIED' };
  expect(results).toMatchObject([denied, denied, denied, { success: true, author_proof }]);
});

test('what somebody did in an earlier job is taken from their own till, and nothing that they do afterwards', async () => {
  const [cashier, owner] = [await signIn('akosua'), await signIn('abena', 'O4_WEB')];
  const outbox_author_token = await tokenOf(cashier);
  // Stamped before the clock moves, so the sale lies an hour ahead of the role change. The late
  // one below uses the same token but is dated a day on, which puts it after the change.
  const made = { ...sale('made'), outbox_author_token, client_timestamp: toIso(Date.now()) };
  const job = `/stores/${DEMO_OUTLETS.adum.id}/staff/${demoMemberId('akosua')}/role`;
  await cloud.advanceClock(HOUR_MS);
  await owner.succeed('PATCH', job, { role: 'storekeeper' });
  const late = { ...sale('late'), outbox_author_token, client_timestamp: toIso(Date.now() + DAY_MS) };
  expect(await cashier.push(made, late)).toMatchObject([{ success: true }, { code: 'PERMISSION_DENIED' }]);
  // The sale that was taken is reported to the managers, and the refused one must not appear in
  // that message.
  const told = await cloud.rows('messages', { type: 'late_sales' });
  expect(told.map(({ body }) => body.match(/sale #.*/g))).toEqual([['sale #MADE, ₵32.00']]);

  // A token of today proves nothing of yesterday.
  const backdated = { ...sale('backdated'), outbox_author_token: await tokenOf(cashier), client_timestamp: toIso(0) };
  // The date is the start of the Unix epoch, long before the role change. The token was read after
  // it, under the storekeeper's job, and so cannot vouch for a sale from when she was a cashier.
  expect(await cashier.push(backdated)).toMatchObject([{ code: 'PERMISSION_DENIED' }]);
});

// The cases differ in conflict_hint alone. An empty hint repeats the old change, while resolved_at
// marks a decision to write over what the cloud holds, and that needs the rights he has at the
// time of sending.
test.each([
  ['again', {}, 'taken'],
  ['over what is saved here', { resolved_at: toIso(Date.now()) }, 'PERMISSION_DENIED'],
])('what somebody did in an earlier job and now sends %s, from Review', async (_, conflict_hint, expected) => {
  const [manager, owner] = [await signIn('kwabena'), await signIn('abena', 'O4_WEB')];
  const made = operation('products', { name: 'Kenkey', conflict_resolution: 'client_wins', conflict_hint });
  const outbox_author_token = await tokenOf(manager);
  // Taken from the cloud's clock while he is still manager. It is the one time on the row that
  // predates the role change.
  const queued_at = cloud.cloud.nowIso();
  await cloud.advanceClock(HOUR_MS);
  const job = `/stores/${DEMO_OUTLETS.adum.id}/staff/${demoMemberId('kwabena')}/role`;
  await owner.succeed('PATCH', job, { role: 'cashier' });
  await cloud.advanceClock(HOUR_MS);
  // The row gets a fresh client_timestamp, an hour after he became a cashier. It can still be
  // taken because queued_at shows when the change was first made.
  const again = { ...made, outbox_author_token, queued_at, client_timestamp: cloud.cloud.nowIso() };
  const [result] = await manager.push(again);
  expect(result.success ? 'taken' : result.code).toBe(expected);
});

test('what a manager seems to have done while he was a cashier for a moment counts whole: clocks are off by seconds', async () => {
  const [manager, owner] = [await signIn('kwabena'), await signIn('abena', 'O4_WEB')];
  // Half a minute ahead falls inside the minute in which he is a cashier: the job is lost at about
  // 0 s and given back at about 60 s, and the rows are stamped at 30 s.
  const proof = { outbox_author_token: await tokenOf(manager), client_timestamp: toIso(Date.now() + MINUTE_MS / 2) };
  const giveJob = (role: string) =>
    owner.succeed('PATCH', `/stores/${owner.storeId}/staff/${demoMemberId('kwabena')}/role`, { role });
  const hidden = { ...operation('store_products', { product_id: RICE, is_active: 0 }, 'update'), ...proof };
  const terms = { id: demoCustomerId('canteen'), credit_limit_cents: 700, base_version: 1 };
  await giveJob('cashier');
  await cloud.advanceClock(MINUTE_MS);
  // While he is a cashier the row is refused. The very same row is taken once he is manager again,
  // so a refusal must not be saved as the final answer to that operation.
  expect(await manager.push(hidden)).toMatchObject([{ code: 'PERMISSION_DENIED' }]);
  await giveJob('manager');
  const results = await manager.push(hidden, { ...operation('customers', terms, 'update'), ...proof });
  expect(results).toMatchObject([{ success: true }, { success: true }]);
  // The credit limit is kept on the profile that the customer points to, so the check has to
  // follow profile_id rather than read the customer row.
  const { profile_id } = await cloud.row('customers', terms.id);
  expect(await cloud.row('customer_profiles', profile_id)).toMatchObject({ credit_limit_cents: 700 });
});

test.each(['storekeeper', 'team_member'])(
  'who is made a %s while a customer pays finishes that one sale, with its goods',
  async (role) => {
    const [cashier, owner] = [await signIn('akosua'), await signIn('abena', 'O4_WEB')];
    const outbox_author_token = await tokenOf(cashier);
    // The customer starts to pay before the role changes a minute later. This start, and not the
    // time on the finished row, is what lets the sale through.
    const begun_at = toIso(Date.now());
    await cloud.advanceClock(MINUTE_MS);
    const job = `/stores/${DEMO_OUTLETS.adum.id}/staff/${demoMemberId('akosua')}/role`;
    await owner.succeed('PATCH', job, { role });
    // The till syncs after the change and so has heard of the new role. The sale under way must
    // survive that.
    await cashier.pull();
    const client_timestamp = toIso(Date.now() + MINUTE_MS);
    // Adds begun_at inside the payload, where the cloud reads it, and leaves the rest of the sale
    // as it was.
    const begun = (id: string) => {
      const { payload, ...row } = sale(id);
      return { ...row, payload: { ...payload, begun_at } };
    };
    const made = [
      begun('paying'),
      movement(-1, { reference_type: 'sale', reference_id: 'paying' }),
      begun('next'),
      sale('later'),
    ].map((row) => ({ ...row, outbox_author_token, client_timestamp }));
    const results = await cashier.push(...made);
    // The sale under way and its stock movement pass. The next one claims the same begun_at and is
    // still refused, so a start before the change covers one sale and no more. The last has no
    // begun_at and is dated after the change.
    expect(results.map(({ success }) => success)).toEqual([true, true, false, false]);
  },
);

describe('what a manager dates before he was made a cashier', () => {
  const job = `/stores/${DEMO_OUTLETS.adum.id}/staff/${demoMemberId('kwabena')}/role`;
  const yesterday = () => toIso(Date.now() - DAY_MS);
  // A void is the same sale sent again with its payment status cancelled, so it carries the id of
  // the sale it cancels.
  const voided = (id: string) => sale(id, 1, { payment_status: 'cancelled' });
  const newPrice = () => operation('products', { id: RICE, price_cents: 99, base_version: 1 }, 'update');

  /** His till was signed in two days ago, and has been without a network since. */
  async function demote() {
    // The clock goes back two days for the sign-in, so the token is two days old when the job is
    // lost. It must come forward again before the owner acts, or the change of job would be dated
    // in the past as well.
    await cloud.advanceClock(-2 * DAY_MS);
    const outbox_author_token = await tokenOf(await signIn('kwabena'));
    await cloud.advanceClock(2 * DAY_MS);
    const owner = await signIn('abena', 'O4_WEB');
    // Sold a day and a half ago, which is before the void that sendBackdated dates to yesterday. A
    // void can only be true of a sale that already existed.
    await owner.push(sale('old', 1, { created_at: toIso(Date.now() - 1.5 * DAY_MS) }));
    await owner.succeed('PATCH', job, { role: 'cashier' });
    const till = await signIn('kwabena');
    // Puts the old token and yesterday's date on every row. A row that is neither taken nor
    // refused with a code shows up as undefined.
    const sendBackdated = async (...rows: PushedOperation[]) =>
      (await till.push(...rows.map((row) => ({ ...row, outbox_author_token, client_timestamp: yesterday() })))).map(
        ({ success, code }) => (success ? 'taken' : code),
      );
    return { till, owner, sendBackdated };
  }

  test('is taken when his till comes back, but for the void of a later sale', async () => {
    const { owner, sendBackdated } = await demote();
    await owner.push(sale('new', 1, { created_at: toIso(Date.now()) }));
    // A payment with the sale's id, from a clock that is days ahead, makes the sale no older.
    const device = { id: owner.deviceId, sentAt: toIso(Date.now() + 2 * DAY_MS) };
    await owner.succeed('POST', '/sync/push', { device, operations: [ledgerRow('payment', -1, { id: 'new' })] });
    // The new sale was made today, so a void dated yesterday cannot be honest and is refused. The
    // older sale and the price change pass under the same token.
    expect(await sendBackdated(voided('new'), voided('old'), newPrice())).toEqual([
      'PERMISSION_DENIED',
      'taken',
      'taken',
    ]);
  });

  test('is taken later too, if it came in time and had to wait', async () => {
    const { till, owner, sendBackdated } = await demote();
    const early = voided('late');
    // The sale it voids has not reached the cloud yet, so the row gets no success and no refusal
    // code: it has to wait. This first arrival is what keeps it acceptable later.
    expect(await sendBackdated({ ...early, payload: { ...early.payload, base_version: 1 } })).toEqual([undefined]);
    // A sync normally ends the till's right to send backdated rows, as the refusals further down
    // show. The void gets through after it because the cloud had already seen it.
    await till.pull();
    await owner.push(sale('late', 1, { created_at: toIso(Date.now() - 1.5 * DAY_MS) }));
    expect(await sendBackdated(early)).toEqual(['taken']);
  });

  test('is taken from a clock that runs ahead, though the sale that he voided is dated after he lost his job', async () => {
    const outbox_author_token = await tokenOf(await signIn('kwabena'));
    await (await signIn('abena', 'O4_WEB')).succeed('PATCH', job, { role: 'cashier' });
    // The till sends at +2 h by its own clock while the cloud stands at +1 min, so it runs 119
    // minutes ahead. A sale stamped +1 h really happened about 59 minutes before the test began,
    // and thus before he lost the job.
    const [soldAt, sentAt] = [toIso(Date.now() + HOUR_MS), toIso(Date.now() + 2 * HOUR_MS)];
    const packed = operation('sales', { id: 'own', fulfillment_status: 'packed', base_version: 1 }, 'update');
    // The default operation comes first, so a row that brings its own, such as the packed update,
    // overrides it. The order matters too: the sale must exist before it is packed and then
    // voided.
    const operations = [sale('own', 1, { created_at: soldAt }), packed, voided('own')].map((row) => ({
      operation: 'create',
      ...row,
      outbox_author_token,
      client_timestamp: soldAt,
    }));
    await cloud.advanceClock(MINUTE_MS);
    const till = await signIn('kwabena');
    const device = { id: till.deviceId, sentAt };
    const { results } = await till.succeed('POST', '/sync/push', { device, operations });
    expect(results).toMatchObject(Array(3).fill({ success: true }));
  });

  test('is taken after a sync, if the upload before it had not got through', async () => {
    const { till, sendBackdated } = await demote();
    // With has_unsent the till says that it still holds rows. Neither the pull nor the bootstrap
    // then counts as proof that everything older has been sent, as a plain sync does in the
    // refusals below.
    await till.succeed('POST', '/sync/pull', { has_unsent: true });
    await till.succeed('GET', `/stores/${DEMO_OUTLETS.adum.id}/bootstrap?has_unsent=1`);
    expect(await sendBackdated(voided('old'), newPrice())).toEqual(['taken', 'taken']);
  });

  test('is taken after a request for news that he had sent before, and that the line has held up', async () => {
    const [till, owner] = [await signIn('kwabena'), await signIn('abena', 'O4_WEB')];
    const outbox_author_token = await tokenOf(till);
    const inMinutes = (minutes: number) => toIso(Date.now() + minutes * MINUTE_MS);
    const push = (sentAt: string, ...operations: object[]) =>
      till.succeed('POST', '/sync/push', { device: { id: till.deviceId, sentAt }, operations });
    // An empty push at minute 0 gives the cloud one contact with the till before the change of
    // job, with no rows in it.
    await push(inMinutes(0));
    await cloud.advanceClock(2 * MINUTE_MS);
    await owner.succeed('PATCH', job, { role: 'cashier' });
    await cloud.advanceClock(MINUTE_MS);
    // The request left at minute 0 but arrives at minute 3. It says nothing about a price changed
    // at minute 1, so it must not close the door on it. Judged by its arrival, it would look like
    // a sync after the job was lost at minute 2.
    await till.succeed('POST', '/sync/pull', { sent_at: inMinutes(0) });
    const price = { ...newPrice(), outbox_author_token, client_timestamp: inMinutes(1) };
    expect(await push(inMinutes(3), price)).toMatchObject({ results: [{ success: true }] });
  });

  // Three ways in which a till shows that it had a line after the backdated moment. Had the rows
  // existed yesterday, they would have gone up then, so the claim no longer holds.
  test.each<[string, (till: TestTill) => Promise<unknown>]>([
    ['has synced', (till) => till.pull()],
    ['has downloaded the outlet', (till) => till.snapshot()],
    ['has sent a later sale', (till) => till.push({ ...sale('later'), client_timestamp: toIso(Date.now()) })],
  ])('is refused once his till %s since', async (_, sync) => {
    const { till, sendBackdated } = await demote();
    await sync(till);
    expect(await sendBackdated(voided('old'), newPrice())).toEqual(['PERMISSION_DENIED', 'PERMISSION_DENIED']);
  });
});

test.each(['manager', 'merchant_admin'])(
  'what a %s did who has left since is read by those who run the outlet, whoever sends it',
  async (role) => {
    const owner = await signIn('abena', 'O4_WEB');
    await owner.succeed('PATCH', `/stores/${owner.storeId}/staff/${demoMemberId('kwabena')}/role`, { role });
    const manager = await signIn('kwabena');
    const outbox_author_token = await tokenOf(manager);
    // One millisecond later than now keeps each row after the sign-in and well ahead of the
    // removal, which follows an hour on.
    const made = (row: PushedOperation) => ({ ...row, outbox_author_token, client_timestamp: toIso(Date.now() + 1) });
    await cloud.advanceClock(HOUR_MS);
    await owner.succeed('DELETE', `/stores/${owner.storeId}/staff/${demoMemberId('kwabena')}`);
    const rows = [sale('s'), movement(-1, { reference_type: 'sale', reference_id: 's' }), movement(-40)].map(made);
    // The cashier's own sale carries no author token, and it must stay out of the message about
    // her former colleague.
    await (await signIn('akosua')).push(...rows, made(ledgerRow('adjustment', -5000)), sale('her own'));
    const { messages } = await owner.succeed('GET', `/messages/inbox?storeId=${owner.storeId}`);
    const late = messages.filter(({ type }: { type: string }) => type === 'late_sales');
    // The pattern keeps what stands between the time of day and the name of the sender. Five rows
    // give three lines: the movement that belongs to the sale is covered by it, and her own sale
    // is left out. An adjustment of −5000 reads as ₵50.00 off.
    expect(late.map(({ body }: { body: string }) => body.match(/(?<=\d\d:\d\d: ).*(?=, says Akosua)/g))).toEqual([
      ['sale #S, ₵32.00', 'change of the stock: −40 × Perfumed rice 1 kg', "₵50.00 off Akua Donkor's account"],
    ]);
  },
);

describe('a manager reads what a colleague sends in his name', () => {
  // The handshake tells the cloud who is at the till now. That lets it place the end of the
  // manager's turn even when he left without a network and no logout arrived.
  const greet = (till: TestTill) => till.succeed('POST', '/sync/schema-handshake', {});
  const soldIn = (hours: number, id: string, outbox_author_token: string) => {
    const created_at = toIso(Date.now() + hours * HOUR_MS);
    return { ...sale(id, 1, { created_at }), outbox_author_token, client_timestamp: created_at };
  };
  const readOf = async () =>
    (await cloud.rows('messages', { type: 'named_sales' })).map(({ body }) => body.match(/(?<=\d\d:\d\d: ).*/g));

  test.each<[string, (till: TestTill) => Promise<unknown>]>([
    ['', (till) => till.succeed('POST', '/auth/logout')],
    [' without a network', async () => {}],
  ])('though he had signed out%s, and nothing of what he left there', async (_, signOut) => {
    const till = await signIn('kwabena');
    const token = await tokenOf(till);
    await cloud.advanceClock(HOUR_MS);
    await signOut(till);
    const sender = await signIn('akosua');
    await greet(sender);
    await cloud.advanceClock(HOUR_MS);
    // He leaves and she greets the cloud at hour 1, and both rows go up at hour 2. The sale of
    // hour 0 falls in his own turn and is not reported; the one of hour 1.5 falls in hers, though
    // it bears his token.
    const results = await sender.push(soldIn(0, 'his', token), soldIn(1.5, 'hers', token));
    expect(results).toMatchObject(Array(2).fill({ success: true }));
    expect(await readOf()).toEqual([['sale #HERS, ₵32.00']]);
  });

  test('while he is still signed in on that till', async () => {
    const till = await signIn('kwabena');
    const token = await tokenOf(till);
    // Her sign-in is awaited before soldIn reads the time, so the sale is dated after she took
    // over the till, even though he never signed out.
    await (await signIn('akosua')).push(soldIn(0, 'hers', token));
    expect(await readOf()).toEqual([['sale #HERS, ₵32.00']]);
  });
});

test.each([
  { sender: 'akosua', told: [/price to ₵30.00. Akosua Mensah set it to ₵1.00 after/] },
  { sender: 'kwabena', told: [] },
] as const)(
  'of a price that $sender overtakes in his name, a manager reads unless he did',
  async ({ sender, told }) => {
    const outbox_author_token = await tokenOf(await signIn('kwabena'));
    const priced = (price_cents: number) => ({
      ...operation('products', { id: RICE, price_cents, base_version: 1 }, 'update'),
      outbox_author_token,
      queued_at: cloud.cloud.nowIso(),
    });
    // Built now and held back, so its queued_at is a minute older than that of the price sent
    // first. It arrives last but is the earlier change.
    const waiting = priced(3000);
    await cloud.advanceClock(MINUTE_MS);
    await (await signIn(sender)).push(priced(100));
    expect(await (await signIn('akosua')).push(waiting)).toMatchObject([{ success: true }]);
    const overruled = await cloud.rows('messages', { type: 'overruled_change' });
    // The late price is accepted and yet does not win: ₵30.00 was overtaken by ₵1.00. The manager
    // is told when a colleague set the newer price in his name, and not when he set it himself.
    expect(overruled.map(({ body }) => body)).toEqual(told.map((line) => expect.stringMatching(line)));
  },
);

/**
 * Everyday trade, which is reported when the owner is the author but not when the manager is. The
 * entries in DECIDED are reported for both.
 */
const TRADE = ['sale #SOLD, ₵32.00', 'payment of ₵1.00 from Akua Donkor'];
const DECIDED = [
  'change of Kenkey',
  'change of Perfumed rice 1 kg (price ₵31.00)',
  'entry or change of Asuoyeboah School Canteen (no credit limit)',
  'change of the stock: −3 × Perfumed rice 1 kg',
  'count of the stock: 12 × Perfumed rice 1 kg',
  'count of the stock: 13 × Perfumed rice 1 kg',
  "₵50.00 off Akua Donkor's account",
  'void #SOLD, ₵32.00',
  'sale #AGREED, ₵32.00',
  'sale #CHEAP, ₵1.00, ₵31.00 below the usual price',
  'sale #NOBODY, ₵32.00, on account',
  'sale #COUPON, ₵30.40, for Boadi Guest House, ₵1.60 below the usual price',
];

test.each([
  ['abena', 'akosua', [...TRADE, ...DECIDED]],
  ['abena', 'abena', null],
  ['kwabena', 'akosua', DECIDED],
] as const)('what %s did while signed in, and %s sends, is read by whoever knows best', async (author, other, told) => {
  const till = await signIn(author);
  const outbox_author_token = await tokenOf(till);
  const made = { created_at: toIso(Date.now()) };
  const { payload, ...row } = sale('agreed', 1, made);
  // The approver of the agreed price is the author himself, so a colleague who sends this in his
  // name would also be claiming his approval.
  const agreed = { price_source: 'agreed', agreed_approver_user_id: till.userId };
  const ofPartner = { customer_id: demoCustomerId('boadi'), metadata: { coupon_code: 'AKWAABA5' } };
  // The order is that of the expected lines, TRADE and then DECIDED, so a row added here needs its
  // line at the same place there. The shortfalls follow from a usual ₵32.00: 100 gives ₵31.00
  // below, and 3040 gives ₵1.60 below.
  const rows = [
    sale('sold', 1, made),
    ledgerRow('payment', -100, made),
    operation('products', { name: 'Kenkey', ...made }),
    operation('products', { id: RICE, price_cents: 3100, base_version: 1 }, 'update'),
    operation('customers', { id: demoCustomerId('canteen'), credit_limit_cents: null, base_version: 1 }, 'update'),
    movement(-3, made),
    movement(1, { metadata: { counted_quantity: 12, counted_at: made.created_at } }),
    movement(0.0001, { reference_type: 'count', quantity_after: 13, timestamp: made.created_at }),
    ledgerRow('adjustment', -5000, made),
    sale('sold', 1, { payment_status: 'cancelled' }),
    { ...row, payload: { ...payload, items: payload.items.map((line) => ({ ...line, ...agreed })) } },
    sale('cheap', 1, { ...made, total_cents: 100 }),
    saleOnAccount('nobody', 1, { ...made, customer_id: newSyncUuid() }),
    sale('coupon', 1, { ...made, ...ofPartner, total_cents: 3040 }),
  ].map((each) => ({ ...each, outbox_author_token, client_timestamp: made.created_at }));
  await cloud.advanceClock(HOUR_MS);
  const sender = await signIn(other);
  await sender.succeed('POST', '/sync/schema-handshake', {});
  expect(await sender.push(...rows)).toMatchObject(rows.map(() => ({ success: true })));
  const [message] = await cloud.rows('messages', { type: 'named_sales' });
  // When the owner sends her own rows there is no message at all, and the fallback turns that into
  // the null of the table.
  expect(message?.body.match(/(?<=\d\d:\d\d: ).*/g) ?? null).toEqual(told);
});

test("a suspended cashier's sales go up with the next colleague, also those of after her suspension", async () => {
  const [cashier, owner] = [await signIn('akosua'), await signIn('abena', 'O4_WEB')];
  const outbox_author_token = await tokenOf(cashier);
  await owner.succeed('POST', `/stores/${DEMO_OUTLETS.adum.id}/staff/${demoMemberId('akosua')}/suspend`, {});
  await cashier.succeed('POST', '/auth/logout');
  // One sale is dated a day before the suspension and one a day after. Both go up, unlike a
  // suspended manager's product, which is refused when dated after.
  const rows = [-DAY_MS, DAY_MS].map((ms) => ({
    ...sale(`at ${ms}`),
    outbox_author_token,
    client_timestamp: toIso(Date.now() + ms),
  }));
  const sender = await signIn('kwabena');
  expect(await sender.push(...rows)).toMatchObject([{ success: true }, { success: true }]);
  // The sales carry her token and come from a colleague, yet no message goes out about them.
  expect(await cloud.rows('messages', { type: 'named_sales' })).toEqual([]);
});

test('what its author may not do counts once somebody who may has sent it again from Review, also on an earlier till', async () => {
  const row = {
    ...operation('products', { name: 'Kenkey' }),
    outbox_author_token: await tokenOf(await signIn('akosua')),
  };
  const again = { ...row, payload: { ...row.payload, conflict_hint: { resolved_at: toIso(Date.now()) } } };
  const send = async (person: 'akosua' | 'kwabena', sent: PushedOperation) =>
    (await (await signIn(person)).push(sent))[0].success;
  // The calls run in this order. The cashier's own decision does not help, nor does a manager who
  // merely passes the row on. It takes both the resolved hint and a sender with the right to make
  // the change.
  expect([await send('akosua', again), await send('kwabena', row), await send('kwabena', again)]).toEqual([
    false,
    false,
    true,
  ]);
});

test('who manages another outlet reads what a colleague sends from here as theirs', async () => {
  const { id: store_id } = DEMO_OUTLETS.tafo;
  const hired = { firstName: 'Akosua', phone: DEMO_PEOPLE.akosua.phone, role: 'manager' };
  await (await signIn('abena', 'O4_WEB')).succeed('POST', `/stores/${store_id}/staff/create-member`, hired);
  await (await signIn('abena', 'O4_WEB')).succeed(
    'DELETE',
    `/stores/${DEMO_OUTLETS.adum.id}/staff/${demoMemberId('akosua')}`,
  );
  // Calls cloud.signIn directly, since the local signIn is fixed to the Adum outlet and she now
  // works at Tafo.
  const till = await cloud.signIn('akosua', 'tafo');
  const outbox_author_token = await tokenOf(till);
  const made = { store_id, cashier_id: till.userId, created_at: toIso(Date.now()) };
  await till.push(sale('sold', 1, made));
  const voided = { ...sale('sold', 1, { ...made, payment_status: 'cancelled' }), outbox_author_token };
  // Yaw signs in at Adum on the device that she used for Tafo. The void therefore belongs to
  // another outlet than the session that sends it.
  const sender = await signIn('yaw', till.deviceId);
  expect(await sender.push({ ...voided, client_timestamp: made.created_at })).toMatchObject([{ success: true }]);
  // The message is filed under the outlet of the sale, where she is manager, and not under the one
  // whose session sent the void.
  expect(await cloud.rows('messages', { type: 'named_sales' })).toMatchObject([{ store_id }]);
});

test('who sends what waits for a colleague as an earlier try of it, in other words and in their name, is read about', async () => {
  const till = await signIn('yaw');
  const client_timestamp = toIso(Date.now());
  // Both versions share this operation id, time and token, so the cloud has to see them as tries
  // of the same operation although their contents differ.
  const change = { id: 'operation', client_timestamp, outbox_author_token: await tokenOf(till) };
  const sold = (more: object) => sale('sold', 5, { cashier_id: till.userId, created_at: client_timestamp, ...more });
  const other = sold({ payment_method: 'on_account', payment_status: 'pending', ...AKUA });
  // Akosua's version arrives first, as an unpaid sale on account. Yaw's own version must still
  // succeed after it, and the message then names both.
  await (await signIn('akosua')).push({ ...other, ...change, retry_count: 999 });
  expect(await (await signIn('yaw')).push({ ...sold({}), ...change })).toMatchObject([{ success: true }]);
  const told = { body: expect.stringMatching(/ by Akosua Mensah, and otherwise by Yaw Darko$/) };
  expect(await cloud.rows('messages', { type: 'taken_orders' })).toMatchObject([told]);
});

describe('who is taken off a team before their phone has a line again', () => {
  const { tafo } = DEMO_OUTLETS;
  const PHONE = 'H7_WEB_PHONE';
  const store_id = tafo.id;

  /** Akosua helps out at Tafo, sells there without a line, and is taken off its team. */
  async function helpOut() {
    const owner = await signIn('abena', 'O4_WEB');
    const hired = { firstName: 'Akosua', phone: DEMO_PEOPLE.akosua.phone, role: 'cashier' };
    const { member } = await owner.succeed('POST', `/stores/${tafo.id}/staff/create-member`, hired);
    const phone = await cloud.signIn('akosua', 'tafo', PHONE);
    const outbox_author_token = await tokenOf(phone);
    const made = (row: PushedOperation, afterMs = 1) => ({
      ...row,
      outbox_author_token,
      client_timestamp: toIso(Date.now() + afterMs),
    });
    // The customer comes first because the later rows refer to it, and the allocation follows the
    // payment and the sale that it links. The account ends at 6400 − 400 = 6000.
    const rows = [
      made(operation('customers', { id: 'kofi', store_id, name: 'Kofi' })),
      made(saleOnAccount('helped', 2, { store_id, customer_id: 'kofi', cashier_id: DEMO_PEOPLE.akosua.id })),
      made(movement(-2, { store_id, reference_type: 'sale', reference_id: 'helped' })),
      made(ledgerRow('debit', 6400, { store_id, customer_id: 'kofi', transaction_id: 'helped' })),
      made(ledgerRow('payment', -400, { id: 'paid', store_id, customer_id: 'kofi', transaction_id: 'helped' })),
      made(allocation('paid', 'helped', 400, { store_id, customer_id: 'kofi' })),
    ];
    // The rows are made at hour 0, the removal happens at hour 1 and helpOut returns at hour 2.
    // The rows are handed back unsent, so each test picks the session that sends them.
    await cloud.advanceClock(HOUR_MS);
    await owner.succeed('DELETE', `/stores/${tafo.id}/staff/${member.id}`);
    await cloud.advanceClock(HOUR_MS);
    return { owner, phone, rows, made };
  }

  // Gives the reason rather than the code, since these tests tell apart refusals that concern the
  // wrong outlet.
  const reasonsOf = (results: { success: boolean; reason?: string }[]) =>
    results.map(({ success, reason }) => (success ? 'taken' : reason));

  test.each<[string, (phone: TestTill) => Promise<TestTill> | TestTill, string]>([
    ['the session that they still have', (phone) => phone, ''],
    ['their own sign-in elsewhere', () => signIn('akosua', PHONE), ''],
    ["a colleague's sign-in elsewhere", () => signIn('yaw', PHONE), ', says Yaw Darko'],
  ])('their sales arrive with %s, once, and a manager reads what came', async (_, senderOf, said) => {
    const { owner, phone, rows } = await helpOut();
    const sender = await senderOf(phone);
    // Iterates over two characters, so the same six rows go up twice. The second round must also
    // answer success, while the single stock adjustment and the balance of 6000 below show that
    // nothing was booked twice.
    for (const _ of 'ab') expect(reasonsOf(await sender.push(...rows))).toEqual(Array(6).fill('taken'));
    expect(await cloud.row('sales', 'helped')).toMatchObject({ store_id, cashier_id: DEMO_PEOPLE.akosua.id });
    expect(await cloud.row('customers', 'kofi')).toMatchObject({ credit_balance_cents: 6000 });
    expect(await cloud.rows('inventory_adjustments', { reference_id: 'helped' })).toHaveLength(1);
    const { messages } = await owner.succeed('GET', `/messages/inbox?storeId=${tafo.id}`);
    expect(messages).toMatchObject([{ type: 'late_sales', subject: 'Late sales by Akosua Mensah' }]);
    expect(messages[0].body.match(/₵.*/g)).toEqual([
      `₵64.00, for Kofi, on account, ₵4.00 below the usual price${said}`,
      `₵4.00 from Kofi${said}`,
    ]);
  });

  test.each([
    ['right', 0],
    ['two days fast', 48 * HOUR_MS],
    ['two days slow', -48 * HOUR_MS],
  ])(
    'the goods of their last sale come with it, though they were written a moment after they were taken off, by a clock that is %s',
    async (_, aheadMs) => {
      const { rows } = await helpOut();
      // held_until is the cloud's own record of when the membership ended. Counting from it places
      // the rows within seconds of that moment, which Date.now() could not do reliably.
      const [left] = await cloud.rows('past_rights');
      // Gives the time as the phone's clock shows it. The same aheadMs goes into sentAt below, so
      // the cloud can subtract the error and all three clocks lead to the same result.
      const at = (afterMs: number) => toIso(Date.parse(left.held_until) + aheadMs + afterMs);
      const made = (row: PushedOperation, afterMs: number) => ({
        ...row,
        outbox_author_token: rows[0]!.outbox_author_token,
        client_timestamp: at(afterMs),
      });
      const soldAt = { store_id, cashier_id: DEMO_PEOPLE.akosua.id, created_at: at(-3 * SECOND_MS) };
      const goods = () => movement(-1, { store_id, reference_type: 'sale', reference_id: 'last' });
      const sent = [
        made(sale('last', 2, soldAt), -3 * SECOND_MS),
        made(goods(), 3 * SECOND_MS),
        made(goods(), 2 * MINUTE_MS),
      ];
      const sender = await signIn('akosua', PHONE);
      const device = { id: PHONE, sentAt: toIso(cloud.cloud.now() + aheadMs) };
      const { results } = await sender.succeed('POST', '/sync/push', { ...sender.pushBody(sent), device });
      // The goods written 3 seconds after the end still belong to the sale made 3 seconds before
      // it. Goods for that same sale written 2 minutes after are refused, so the allowance for a
      // late row is short.
      expect(reasonsOf(results)).toEqual(['taken', 'taken', 'store_session_mismatch']);
    },
  );

  test('nothing else comes with them, nor what they sell afterwards or from a blocked phone', async () => {
    const { owner, phone, rows, made } = await helpOut();
    const sender = await signIn('akosua', PHONE);
    // The first row is a sale dated at hour 1.5, after the removal at hour 1. The second is a sale
    // that would have passed but has lost its token. The other three are a stock change, a payment
    // and a customer update that belong to no sale made there.
    const more = [
      made(sale('after', 1, { store_id }), 1.5 * HOUR_MS),
      { ...rows[1]!, outbox_author_token: null },
      made(movement(-40, { store_id }), -2 * HOUR_MS),
      made(ledgerRow('payment', -5000, { store_id }), -2 * HOUR_MS),
      made(operation('customers', { id: 'tafo-walkin', store_id, name: 'Mine' }, 'update'), -2 * HOUR_MS),
    ];
    expect(reasonsOf(await sender.push(...more))).toEqual(Array(5).fill('store_session_mismatch'));
    // Over the old session the whole request is turned down with 403, whereas her Adum session
    // gets an answer for each row.
    expect(await phone.call('POST', '/sync/push', phone.pushBody(more))).toMatchObject({ status: 403 });

    const devices = await cloud.rows('store_devices', { store_id });
    const { id } = devices.find(({ device_id }) => device_id === PHONE)!;
    await owner.succeed('PATCH', `/stores/${tafo.id}/devices/${id}`, { status: 'blocked' });
    // This sends the original six rows, which are taken from a phone in good standing, so the
    // refusal comes from the block and not from the rows.
    expect(await sender.call('POST', '/sync/push', sender.pushBody(rows))).toMatchObject({ status: 403 });
  });
});
