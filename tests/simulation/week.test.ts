// A week in the shop, told day by day: two tills, a van, and a line that comes and goes. On Saturday evening every
// report, on each device and in the cloud, must say what the shop's own ledger says.
import { afterAll, beforeAll, expect, onTestFailed, test } from 'vitest';
import { DAY_MS, HOUR_MS } from '#lib/time.ts';
import { openCents } from '#lib/trade/orders/open-orders.ts';
import { openOrdersOfCustomer } from '../../cloud/customers/open-orders.ts';
import { DEMO_BUSINESS, DEMO_OUTLETS, demoProductId } from '../../cloud/demo/business.ts';
import { audit, readOpening } from './audit.ts';
import { bundlePage } from './bundle.ts';
import { closeTheDay } from './closing.ts';
import { clearOfflineData, openOutletAgain } from './rooms/repairs.ts';
import { Shop } from './shop.ts';
import { compileProgram, type Till } from './till.ts';
import { differences } from './week/compare.ts';
import { Diary } from './week/diary.ts';
import type { Reading } from './week/figures.ts';

const { id: storeId } = DEMO_OUTLETS.adum;
const WEEK = { storeId, from: '2026-03-02', to: '2026-03-07' };

const RICE = 'NP-101';
const OIL = 'NP-113';
const TOMATO = 'NP-117';
const MILK = 'NP-124';
const SOAP = 'NP-156';
const NOODLES = 'NP-137';
const SARDINES = 'NP-119';
const MALT = 'NP-147';

let shop: Shop;
let diary: Diary;
let opening: ReturnType<typeof readOpening>;
let before: Map<string, Reading[]>;
let abena: Till;
let kwabena: Till;
let yaw: Till;

async function readAll(): Promise<Map<string, Reading[]>> {
  const found = new Map<string, Reading[]>();
  for (const till of shop.tills) found.set(till.name, await diary.wait(till.page.readDeviceReports(WEEK)));
  found.set('the cloud', await diary.wait(abena.page.readCloudReports(DEMO_BUSINESS.id, WEEK)));
  return found;
}

/** By order, what its customer still owes on it. */
function openInCloud(): Record<string, number> {
  const { cloud } = shop.cloud;
  const customers = cloud.db.where('customers', { store_id: storeId, is_default: 0, deleted_at: null });
  const orders = customers.flatMap(({ id }) => openOrdersOfCustomer(cloud, id)).filter((order) => openCents(order) > 0);
  return Object.fromEntries(orders.map((order) => [order.id, openCents(order)]));
}

/** A request that meets a running cycle only joins it, and that one may be past its push. */
async function sync(...tills: Till[]): Promise<void> {
  for (const till of tills) {
    while (till.page.isSyncInProgress()) await shop.time.pass(100);
    await diary.wait(till.page.triggerForegroundSync());
  }
}

async function comeBackOnline(till: Till): Promise<void> {
  till.setOnline(true);
  await diary.wait(till.signInIfAsked());
  await sync(till, till);
}

async function until(hour: number): Promise<void> {
  const now = shop.time.now % DAY_MS;
  await shop.closeFor(hour * HOUR_MS - now + (hour * HOUR_MS < now ? DAY_MS : 0));
  await shop.everybodyDone();
  for (const till of shop.tills) await diary.wait(till.signInIfAsked());
}

beforeAll(async () => {
  const program = compileProgram(await bundlePage());
  shop = new Shop();
  const there = { outlet: 'adum', skewMs: 0, hearsEvents: true } as const;
  await shop.open(program, 1, [
    { ...there, name: "Abena's till", person: 'abena' },
    { ...there, name: "Kwabena's till", person: 'kwabena' },
    { ...there, name: "Yaw's van", person: 'yaw' },
  ]);
  [abena, kwabena, yaw] = shop.tills as [Till, Till, Till];
  opening = readOpening(shop);
  diary = new Diary(shop, storeId);
  before = await readAll();
});

afterAll(() => shop.close());

test('a week of trade reads the same in every report, on every device, in the cloud and in the ledger', async () => {
  onTestFailed(() => console.log(shop.time.log.join('\n')));

  // Monday. A delivery comes, and at first nobody hears whether the cloud has booked it.
  await until(9);
  abena.line.expect('lost answer', { times: 2 });
  await diary.receive(abena, [
    [OIL, 5, 'Carton'],
    [NOODLES, 20, 'Carton'],
  ]);
  await diary.transfer(abena, 'warehouse', 'floor', [[OIL, 2, 'Carton']]);
  await diary.transfer(abena, 'warehouse', 'agent_bag', [
    [MILK, 1, 'Carton'],
    [SOAP, 10],
  ]);
  const monday = await diary.sell(
    abena,
    'cash',
    [
      [RICE, 3],
      [TOMATO, 7],
    ],
    { cash: { amountReceived: 15_000 } },
  );
  const akuas = await diary.sell(
    kwabena,
    'on_account',
    [
      [OIL, 1, 'Carton'],
      [SARDINES, 5],
    ],
    { to: 'akua' },
  );
  await until(15);
  await diary.visit(yaw, 'suame');
  await diary.sell(
    yaw,
    'cash',
    [
      [MILK, 10],
      [SOAP, 4],
    ],
    { to: 'suame', isFromVan: true },
  );
  await diary.goHome(yaw);
  await diary.sell(abena, 'card', [
    [MALT, 6],
    [RICE, 1, 'Bale'],
  ]);

  // Tuesday. Kwabena's till opens without a line, and serves all morning.
  kwabena.setOnline(false);
  await until(9);
  await diary.sell(kwabena, 'cash', [
    [RICE, 2],
    [SOAP, 1],
  ]);
  const yaas = await diary.sell(kwabena, 'cash', [[OIL, 2]], { to: 'yaa', cash: { amountReceived: 5000 } });
  // Until a cheque clears it is owed, and an earlier one of the canteen's is still on its way.
  const cheque = await diary.sell(kwabena, 'cheque', [[SARDINES, 1, 'Carton']], {
    to: 'canteen',
    answer: 'Charge anyway',
  });
  await diary.voidSale(kwabena, await diary.sell(kwabena, 'cash', [[MALT, 2]]));
  await diary.sell(abena, 'mobile_money', [[RICE, 2]]);
  await diary.collect(abena, akuas, 10_000);
  await until(13);
  await comeBackOnline(kwabena);

  // Wednesday. Rice goes up, but Kwabena's till has not heard. An order is packed at one till and delivered from the other.
  await until(9);
  kwabena.setOnline(false);
  await diary.wait(abena.page.updateProduct({ id: demoProductId(RICE), priceCents: 3400 }));
  await sync(abena);
  await diary.sell(kwabena, 'cash', [[RICE, 5]]);
  diary.ledger.reprice(RICE, 3400);
  const order = await diary.sell(abena, 'cod', [[MALT, 4, 'Carton', 22_340]], {
    to: 'boadi',
    isForLater: true,
    coupon: 'AKWAABA5',
    couponCents: 2720,
  });
  await diary.pack(abena, order);
  await sync(abena);
  await comeBackOnline(kwabena);
  await diary.deliver(kwabena, order);
  await diary.sell(kwabena, 'cash', [[RICE, 1]]);
  for (const afterMs of [4, 12, 40]) await diary.sellThroughReload(abena, [[RICE, 1]], afterMs);

  // Thursday. Goods of Monday come back, and Akua pays a part by phone. The answers to uploads get lost.
  await until(10);
  for (const till of [abena, kwabena]) till.line.expect('lost answer', { times: 2, onlyPushes: true });
  await diary.takeBack(kwabena, monday, [RICE, 1], 'cash');
  await diary.takeBack(kwabena, monday, [TOMATO, 2], 'cash', 'damaged');
  await diary.takeBack(kwabena, monday, [TOMATO, 1], 'replacement', 'damaged');
  // Yaa's bottle first clears what she still owes on it. Only the rest is money.
  await diary.takeBack(kwabena, yaas, [OIL, 1], 'cash');
  await diary.collectByPhone(abena, akuas, 5000);
  await diary.followCheque(kwabena, cheque, 'deposited');
  await diary.visit(yaw, 'bantama');
  await diary.sell(yaw, 'mobile_money', [[MILK, 4]], { to: 'bantama', isFromVan: true });
  await diary.goHome(yaw);

  // Friday. The cheque bounces. Kofi leaves his change on his account, and an order that Yaa has paid is called off.
  await until(11);
  await diary.followCheque(abena, cheque, 'bounced');
  const kofis = await diary.sell(abena, 'cash', [['NP-102', 1]], {
    to: 'kofi',
    cash: { amountReceived: 20_000, changeToCredit: true },
  });
  const calledOff = await diary.sell(kwabena, 'cash', [[SOAP, 5]], { to: 'yaa', isForLater: true });
  await sync(kwabena, abena);
  await diary.cancelOrder(abena, calledOff);

  // Akua's rice is one bag short, and what Suame has paid on delivery is voided after all.
  const short = await diary.sell(kwabena, 'cod', [[RICE, 3]], { to: 'akua', isForLater: true });
  await diary.pack(kwabena, short, 1);
  const regretted = await diary.sell(kwabena, 'cod', [[SOAP, 2]], { to: 'suame', isForLater: true });
  await diary.pack(kwabena, regretted);
  await sync(kwabena, abena, abena);
  await diary.deliver(abena, short);
  await diary.deliver(abena, regretted);
  await diary.voidSale(abena, regretted);

  // Saturday. Kofi spends his credit, and the canteen brings cash for its cheque. An order that was paid by phone can't be
  // cancelled. The shelves are counted, and the phone payments are paid out.
  await until(12);
  await sync(abena, abena, kwabena);
  await diary.sell(kwabena, 'cash', [[OIL, 2]], { to: 'kofi' });
  await diary.takeBack(kwabena, kofis, ['NP-102', 1], 'store_credit');
  await sync(kwabena, abena);
  await diary.collect(abena, cheque, 76_000);
  const held = await diary.sell(kwabena, 'mobile_money', [[SOAP, 1]], { to: 'akua', isForLater: true });
  await sync(kwabena, abena, abena);
  await diary.askToCancel(abena, held);
  await diary.count(abena, 'floor', RICE, 2);
  await diary.count(abena, 'warehouse', OIL, 1);
  abena.line.expect('lost answer', { times: 3 });
  await diary.payOut(abena);

  // Kwabena's till is emptied and gets the whole week anew.
  await closeTheDay(shop);
  await diary.wait(clearOfflineData(kwabena));
  await openOutletAgain(shop, kwabena);
  await closeTheDay(shop);
  const inCloud = openInCloud();
  expect(Object.keys(inCloud).length).toBeGreaterThan(2);
  for (const till of shop.tills)
    expect(await diary.wait(till.page.readOpenByOrder(storeId)), till.name).toEqual({
      outstanding: inCloud,
      file: inCloud,
      accounts: inCloud,
    });
  const problems = differences(diary.ledger.figures(), before, await readAll());
  problems.push(...shop.problems, ...(await audit(shop, opening)));
  expect(problems).toEqual([]);
});
