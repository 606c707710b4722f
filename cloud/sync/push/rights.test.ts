/*
 * Tries one sample of each sort of pushed row against the rights that should let it through.
 * Before each test everybody signs in and the owner pushes the sales, cheque and payments that the
 * samples refer to by id. The tests then send the same table of rows as different people, from
 * their own or another device, with or without a manager's author token, and compare what is taken
 * with the rights listed beside each row. The later tests look at what a row may change once it is
 * accepted, and at people who have no job at the outlet.
 */
import { beforeEach, expect, test } from 'vitest';
import { HOUR_MS } from '#lib/time.ts';
import { REFUNDED_TWICE_NOTE } from '#lib/trade/orders/order-notes.ts';
import { type Right, rightsOfJob } from '#lib/trade/people/rights.ts';
import { type JsonRecord, pick } from '#lib/values.ts';
import { DEMO_PEOPLE, demoCustomerId, demoMemberId, demoUnitId, type TestTill, useTestCloud } from '#tests/cloud.ts';
import type { PushedOperation } from '#tests/cloud-calls.ts';
import { signInElsewhere, signInEverybody } from '#tests/people.ts';
import {
  allocation,
  LATER,
  ledgerRow,
  movement,
  operation,
  RICE,
  returnOf,
  sale,
  saleOnAccount,
} from '../../testing/operations.ts';
import { PUSHED_TYPES } from './apply.ts';

const cloud = useTestCloud();
const akua = demoCustomerId('akua');
/**
 * The id is that of the cheque pushed before each test, so a change built with this moves that
 * cheque on to another status.
 */
const cheque = (status: string) => ({ id: 'cheque', cheque_details: { status } });
const change = (type: string, payload: object) => operation(type, { ...payload }, 'update');
/**
 * The agent is a parameter because the right depends on whose visit it is: the table passes an id
 * that belongs to none of the senders, which calls for `agents:manage`.
 */
const visitOf = (agent_user_id: string) =>
  operation('agent_visits', { agent_user_id, customer_id: akua, started_at: '2026-01-05T09:00:00Z' });

/**
 * Filled anew before each test, so it can be read inside tests but not in the table of rows, which
 * is built when the module loads. That is why the rows use fixed ids.
 */
let people: Awaited<ReturnType<typeof signInEverybody>>;

beforeEach(async () => {
  people = await signInEverybody(cloud);
  // The table leans on these ids. Shares and debts are set against `owed`, and `share` starts as
  // pending so that a row can settle it. `order` is packed, handed over and given a fee, while
  // `other order` is there to be cancelled, which keeps the cancellation away from the rows about
  // `order`.
  await people.owner.push(
    sale('paid', 5),
    saleOnAccount('owed', 2),
    saleOnAccount('order', 2, LATER),
    saleOnAccount('other order', 2, LATER),
    ledgerRow('cheque', -100, cheque('pending')),
    ledgerRow('payment', -100, { id: 'payment' }),
    allocation('cheque', 'owed', 50, { id: 'share', status: 'pending' }),
  );
});

/** For what goes with the job itself: of the jobs only the owner's and the manager's hold it. */
const RUNS_OUTLET: Right[] = ['staff:update'];

/** Any one of the rights will do. */
const ROWS: [what: string, rights: Right[], row: PushedOperation][] = [
  ['a sale', ['sales:create'], sale('new')],
  ['the goods of a sale', ['sales:create'], movement(-1, { reference_id: 'paid' })],
  [
    'a payment of a sale',
    ['payments:process'],
    change('transactions', sale('owed', 2, { payment_status: 'completed' }).payload),
  ],
  ['a return', ['orders:refund'], returnOf('paid', 1)],
  [
    'what a void keeps for spent store credit',
    ['sales:void', 'orders:refund', 'payments:refund', 'payments:process'],
    ledgerRow('payment', -100, { cause: 'sale_voided', transaction_id: null }),
  ],
  ['a void', ['sales:void'], sale('paid', 5, { payment_status: 'cancelled' })],
  ['a sample sale removed', ['products:delete'], operation('transactions', { id: 'samples' }, 'delete')],
  ['an order moved on', ['orders:fulfill'], change('sales', { id: 'order', fulfillment_status: 'packed' })],
  ['an order given to somebody', ['orders:fulfill'], change('sales', { id: 'order', cashier_id: DEMO_PEOPLE.yaw.id })],
  ['a delivery fee', ['orders:update'], change('sales', { id: 'order', shipping_cents: 500 })],
  ['a note of a payment', ['payments:process'], change('sales', { id: 'order', source: { card_paid_cents: 100 } })],
  [
    'a marketplace order moved on',
    ['orders:fulfill'],
    change('orders', { id: 'order', fulfillment_status: 'shipped' }),
  ],
  [
    'a cancelled order',
    ['orders:cancel'],
    operation('order_cancellations', { sale_id: 'other order', reason: 'Not needed' }),
  ],

  ['a debt', ['sales:create'], ledgerRow('debit', 100, { transaction_id: 'owed' })],
  ['a payment', ['payments:process'], ledgerRow('payment', -100)],
  ['a cheque', ['payments:process'], ledgerRow('cheque', -100, { cheque_details: { status: 'pending' } })],
  ['a debt cleared by hand', ['sales:void', 'orders:refund'], ledgerRow('adjustment', -228_000)],
  ['a payment taken back', ['sales:void', 'orders:refund'], ledgerRow('payment', 50_000)],
  [
    'cash handed back without a refund',
    ['sales:void', 'orders:refund'],
    ledgerRow('debit', 50_000, { notes: REFUNDED_TWICE_NOTE }),
  ],
  ['store credit from nowhere', ['sales:void', 'orders:refund'], ledgerRow('credit', -50_000)],
  [
    'a credit for goods that were not missing',
    ['sales:void', 'orders:refund'],
    ledgerRow('adjustment', -100, { transaction_id: 'owed' }),
  ],
  [
    'a new cheque that says it is cleared',
    RUNS_OUTLET,
    ledgerRow('cheque', -100, { cheque_details: { status: 'cleared' } }),
  ],
  [
    'a cheque taken to the bank',
    ['payments:process'],
    change('credit_transactions', { ...cheque('deposited'), amount_cents: -100 }),
  ],
  ['a cheque cleared', RUNS_OUTLET, change('credit_transactions', { ...cheque('cleared'), amount_cents: -100 })],
  ['a cheque Cleared', RUNS_OUTLET, change('credit_transactions', { ...cheque('Cleared'), amount_cents: -100 })],
  ['a share', ['payments:process'], allocation('payment', 'owed', 10)],
  ['a share settled', RUNS_OUTLET, allocation('cheque', 'owed', 50, { id: 'share', status: 'applied' })],
  [
    'a share of an earlier balance',
    ['payments:process'],
    operation('payment_balance_allocations', { customer_id: akua, credit_transaction_id: 'payment', amount_cents: 10 }),
  ],
  [
    'store credit spent',
    ['payments:process'],
    operation('use_credit_allocations', { customer_id: akua, sale_id: 'owed', amount_cents: 10 }),
  ],

  ['stock corrected by hand', ['inventory:adjust', 'inventory:count'], movement(-1, { adjustment_type: 'correction' })],

  ['a new customer', ['customers:create', 'sales:create'], operation('customers', { name: 'Ama' })],
  ['a customer as they stand', ['sales:create'], change('customers', { id: akua, version: 1 })],
  ['a customer with another name', ['customers:update'], change('customers', { id: akua, name: 'Akua', version: 1 })],
  ['a customer removed', ['customers:delete'], operation('customers', { id: demoCustomerId('kofi') }, 'delete')],

  ['a product', ['products:create'], operation('products', { id: 'kenkey', name: 'Kenkey' })],
  ['a price', ['products:update'], change('products', { id: RICE, price_cents: 100, version: 2 })],
  ['a product removed', ['products:delete'], operation('products', { id: 'none' }, 'delete')],
  [
    'a unit row',
    ['products:update'],
    operation('product_uom_stacks', { product_id: RICE, uom_id: demoUnitId('Crate') }),
  ],
  [
    'a volume price',
    ['products:update'],
    operation('product_price_tiers', {
      product_id: RICE,
      uom_id: demoUnitId('Bag'),
      min_quantity: 5,
      unit_price_cents: 1,
    }),
  ],
  ['a listing', ['products:update'], change('store_products', { product_id: RICE, is_active: 1 })],
  [
    'an outlet price',
    ['products:update'],
    change('store_product_sell_options', { product_id: RICE, uom_id: demoUnitId('Bag'), sell_price_cents: 1 }),
  ],
  ['a unit', ['products:update'], operation('global_units', { name: 'Basket' })],
  ['a shelf label', ['products:update'], operation('product_categories', { name: 'Rice' })],
  [
    'a photo',
    ['product_media:create'],
    operation('product_images', { product_id: RICE, image_url: 'https://imagekit.localhost/a.jpg' }),
  ],
  [
    'a photo removed',
    ['product_media:delete'],
    operation('product_images', { product_id: RICE, delete_all: true }, 'delete'),
  ],

  ["the outlet's settings", RUNS_OUTLET, change('store_settings', { auto_lock_minutes: 5, version: 1 })],
  ["a colleague's visit", ['agents:manage'], visitOf('a colleague')],
  ["a colleague's day", ['agents:manage'], operation('agent_duty_sessions', { agent_user_id: 'a colleague' })],
  [
    "a colleague's shelf check",
    ['agents:manage'],
    operation('agent_visit_activities', { agent_user_id: 'a colleague', visit_id: 'v', activity_type: 'feedback' }),
  ],
];

// Fails when a type is accepted by `push` but has no sample here, and also when a sample has a
// type that is not accepted. Add a row to the table along with any new type.
test('every kind of row is tried', () => {
  // The set is needed because many samples share a type, such as the ledger rows. `toSorted`
  // copies, so the shared `PUSHED_TYPES` keeps its order.
  expect([...new Set(ROWS.map(([, , row]) => row.entity_type))].sort()).toEqual(PUSHED_TYPES.toSorted());
});

test.each(['owner', 'manager', 'cashier', 'agent', 'storekeeper'] as const)('what is taken from a %s', async (job) => {
  // The expectation is worked out from the job's rights, so giving a job another right changes
  // what this test expects without an edit here.
  const held = rightsOfJob(job);
  const person = people[job];
  const shared = await cloud.signIn('kwabena', 'adum', person.deviceId);
  // The token is issued to the manager on this person's own device. The last two expectations
  // below turn on that device.
  const ofManager = { outbox_author_token: (await shared.snapshot()).outbox_author_token };
  const takenFrom = async (till: TestTill, proof = {}) => {
    const results = await till.push(...ROWS.map(([, , row]) => ({ ...row, ...proof })));
    // Anything but a denial counts as taken, even a row that fails for another reason, such as the
    // removal of a product `none`. The question is whether the right was there, not whether the
    // row was saved.
    return ROWS.filter((_, index) => results[index].code !== 'PERMISSION_DENIED').map(([what]) => what);
  };
  // One matching right is enough: a correction of stock passes with `inventory:adjust` or with
  // `inventory:count`. A job that holds `*` passes every row.
  const isAllowed = (rights: Right[]) => held.includes('*') || rights.some((right) => held.includes(right));
  const allowed = ROWS.filter(([, rights]) => isAllowed(rights)).map(([what]) => what);
  expect(await takenFrom(person)).toEqual(allowed);
  // On another device the manager's token proves nothing, so the person gets through just what
  // their own rights allow.
  expect(await takenFrom(await signInElsewhere(cloud, person), ofManager)).toEqual(allowed);
  // On the device it was issued to, the same token lets every row through, whatever the job of the
  // person sending.
  expect(await takenFrom(person, ofManager)).toEqual(ROWS.map(([what]) => what));
});

test("whatever a colleague sends in somebody's name they read, but for what tills send every day", async () => {
  const { outbox_author_token } = await people.manager.snapshot();
  // Taken before the clock moves on, so the rows claim to be half an hour old when the colleague
  // sends them from the manager's device.
  const at = cloud.cloud.nowIso();
  // The debt comes right behind its sale.
  await cloud.advanceClock(HOUR_MS / 2);
  const sender = await cloud.signIn('abena', 'adum', people.manager.deviceId);
  await sender.succeed('POST', '/sync/schema-handshake', {});
  // The bodies are joined into one text, so a message that was rewritten shows up just as a new
  // one does.
  const told = async () => (await cloud.rows('messages', { type: 'named_sales' })).map(({ body }) => body).join();
  const unread: string[] = [];
  // Sent one at a time, since the messages before and after have to be compared for each row.
  for (const [what, , { payload, ...row }] of ROWS) {
    const { transaction, ...others } = payload as JsonRecord;
    // The time belongs on the record itself, which for a sale is the nested `transaction` and
    // otherwise the payload. It comes first in the spread, so a `created_at` of the row's own
    // would win.
    const made = { created_at: at, ...(transaction ?? others) };
    const sent = { ...row, payload: transaction ? { ...others, transaction: made } : made };
    const before = await told();
    const [{ success }] = await sender.push({ ...sent, outbox_author_token, queued_at: at, client_timestamp: at });
    // A row that fails is not listed either, so absence from the list below means that it was told
    // of or was not saved.
    if (success && (await told()) === before) unread.push(what);
  }
  expect(unread).toEqual([
    'a sale',
    'the goods of a sale',
    'a debt',
    'a payment',
    'a share',
    'a share of an earlier balance',
    'a new customer',
    'a customer as they stand',
    "a colleague's shelf check",
  ]);
});

test('an admin runs the outlet, and leaves the last word on cheques to owner and manager', async () => {
  const job = `/stores/${people.owner.storeId}/staff/${demoMemberId('akosua')}/role`;
  await people.owner.succeed('PATCH', job, { role: 'admin' });
  // Compares the arrays by identity: it picks the rows that use the constant `RUNS_OUTLET`, and a
  // row with its own `['staff:update']` would be passed over.
  const rows = ROWS.filter(([, rights]) => rights === RUNS_OUTLET).map(([, , row]) => row);
  // This session was opened before the role changed, so the rights must come from the role at the
  // time of the push and not from the sign-in.
  const results = await people.cashier.push(...rows);
  // Five rows were sent. The four about a cleared cheque or a settled share fail although an admin
  // runs the outlet, which leaves the settings.
  expect(rows.filter((_, index) => results[index].success).map(({ entity_type }) => entity_type)).toEqual([
    'store_settings',
  ]);
});

test('of a row that somebody may send, only what they may change is taken', async () => {
  const business = demoCustomerId('canteen');
  const { profile_id, version } = await cloud.row('customers', business);
  const limit = async () => (await cloud.row('customer_profiles', profile_id)).credit_limit_cents;
  const [[settings], limitBefore] = [
    await cloud.rows('store_settings', { store_id: people.owner.storeId }),
    await limit(),
  ];

  const raised = { id: business, version, notes: 'Call first', credit_limit_cents: 99_999_999 };
  const opened = {
    ...settings,
    version: settings.version + 1,
    auto_lock_minutes: 5,
    max_product_discount_percent: 100,
    timezone: 'Pacific/Midway',
  };
  // Sends the existing `order` once more, with a delivery and a total of 1 that a cashier may not
  // set this way, and a note that they may.
  const moved = saleOnAccount('order', 2, {
    metadata: { fulfillmentStatus: 'delivered' },
    total_cents: 1,
    notes: 'Ring',
  });
  const results = [
    ...(await people.agent.push(change('customers', raised))),
    ...(await people.manager.push(change('store_settings', opened))),
    ...(await people.cashier.push(moved)),
  ];
  // The forbidden parts do not fail the row. They are dropped without an error, so the stored
  // values have to be read to see it.
  expect(results.map(({ success }) => success)).toEqual([true, true, true]);

  expect([(await cloud.row('customers', business)).notes, await limit()]).toEqual(['Call first', limitBefore]);
  expect(await cloud.rows('store_settings', { store_id: people.owner.storeId })).toMatchObject([
    { ...pick(settings, ['max_product_discount_percent', 'timezone']), auto_lock_minutes: 5 },
  ]);
  // Status and total stay as they were, at `placed` and 6400 rather than `delivered` and 1. The
  // note is taken, with the sender's name put before it.
  expect(await cloud.row('sales', 'order')).toMatchObject({
    fulfillment_status: 'placed',
    total_cents: 6400,
    notes: 'Akosua Mensah: Ring',
  });
});

test("nothing is taken from somebody who does not work there, be it a manager's from the same till", async () => {
  const shared = await cloud.signIn('kwabena', 'adum', people.withoutJob.deviceId);
  const { outbox_author_token } = await shared.snapshot();
  // Each row goes twice, bare and with the manager's token, so neither way may bring a different
  // reason.
  const rows = ROWS.flatMap(([, , row]) => [row, { ...row, outbox_author_token }]);
  const results = await people.withoutJob.push(...rows);
  expect(new Set(results.map(({ reason }) => reason))).toEqual(new Set(['store_session_mismatch']));
  // These two are refused as a whole with a 403, whereas the person without a job above got an
  // answer for each row.
  for (const [person, reason] of [
    [people.dismissed, 'revoked'],
    [people.stranger, 'not_member'],
  ] as const) {
    const answer = await person.call('POST', '/sync/push', person.pushBody([sale('new')]));
    expect(answer).toMatchObject({ status: 403, body: { reason } });
  }
});
