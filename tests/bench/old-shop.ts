// `npm run bench -- --years 3`: what a till does every day, in a shop that has just begun and in the same shop years
// later. The files of both are made once and kept. It asks the services without a browser, so it takes a minute, and its
// times are of the processor and for comparing: whatever grows costs by how much there is.
import { copyFileSync, existsSync, mkdirSync, renameSync, rmSync } from 'node:fs';
import { join } from 'node:path';
import { DatabaseSync } from 'node:sqlite';
import { sharedDb } from '#db/connection.ts';
import type { Statement } from '#db/driver/protocol.ts';
import { bookCollections, bookRemainingMoney } from '#db/money-book.ts';
import { createLateIndexes } from '#db/repairs/indexes.ts';
import { type TableName, tableOf } from '#db/schema/index.ts';
import { tillBusinessRange } from '#lib/calendar/index.ts';
import { DAY_MS } from '#lib/time.ts';
import { getCustomersByStore } from '#services/customers/customer-list.ts';
import { buildFieldHome } from '#services/field/home/snapshot.ts';
import { loadFieldOwnReport } from '#services/field/reports/own-report.ts';
import { triggerForegroundSync } from '#services/outbox/triggers.ts';
import { sumCommercialSales } from '#services/reports/commercial-sales.ts';
import { readOutletBook } from '#services/reports/dashboard.ts';
import { orderReportsService } from '#services/reports/orders/order-reports-service.ts';
import { loadOrderReport } from '#services/reports/orders/tickets.ts';
import { listSlowStock } from '#services/reports/till/stock-reports.ts';
import { repairOrderDesk } from '#services/sales/fulfillment/orders/order-desk.ts';
import { listPaidTwice } from '#services/sales/money-back/paid-twice.ts';
import { listDecidedRefunds, listWaitingRefunds } from '#services/sales/money-back/waiting-refunds.ts';
import { queryReturnLines } from '#services/sales/returns/return-log.ts';
import { getDeviceStorageSnapshot } from '#services/support/device-storage.ts';
import { downloadAndBootstrapStore } from '#services/sync/download/store/download-store.ts';
import { runLocalDataIntegrity } from '#services/sync/healers/integrity.ts';
import { fetchOlderSales } from '#services/sync/pull/older-sales.ts';
import { DEMO_BUSINESS, DEMO_OUTLETS, DEMO_PEOPLE, startTestCloud, type TestTill } from '#tests/cloud.ts';
import { switchDatabase } from '#tests/database.ts';
import { resetDevice } from '#tests/device.ts';
import { nodeDriver } from '#tests/node-driver.ts';
import { pretendSignedIn, resetSession, signInAs } from '#tests/session.ts';
import type { Cloud } from '../../cloud/core/cloud.ts';
import { insertUnlogged } from '../../cloud/core/rows.ts';
import { wireSyncEngine } from '../../src/start/sync.ts';
import { sellMany } from './backlog.ts';
import { processorMs } from './processor-time.ts';
import { UNWATCHED } from './rig.ts';

const SHELF = '.cache/bench-shop';

/** 230 sales a day. The years before are copies of these days. */
const YOUNG = { products: 5000, customers: 2000, sales: 25_000, days: 109 };

const storeId = DEMO_OUTLETS.adum.id;
const cashierId = DEMO_PEOPLE.akosua.id;
/**
 * `sellOnTheRoad` gives its sales and visits to the same person, so that his home, his reports and
 * the scoreboard have something to count.
 */
const repId = DEMO_PEOPLE.yaw.id;
const timezone = 'Africa/Accra';
/**
 * The bounds are worked out at each call, from the preset's name, so the questions below share one
 * idea of a day or a month.
 */
const rangeOf = (preset: string) => ({ storeId, timezone, range: tillBusinessRange(preset, timezone) });

function ownReport(preset: string) {
  const { start: fromDate, end: toDate } = rangeOf(preset).range;
  return loadFieldOwnReport({ storeId, userId: repId, fromDate, toDate });
}

/**
 * The same kind of range as in `ownReport`, but the cloud does the counting, for the whole outlet.
 */
function scoreboard(till: TestTill, preset: string) {
  const { start: from, end: to } = rangeOf(preset).range;
  const query = new URLSearchParams({ store_id: storeId, from, to });
  return till.succeed('GET', `/merchants/${DEMO_BUSINESS.id}/reports/agent_visits/data?${query}`);
}

/** What a till is asked for all day. None of it is about the years before. */
const ASKED: Record<string, () => Promise<unknown>> = {
  'Start, what is looked at': () => runLocalDataIntegrity({ trigger: 'startup', storeId }),
  'Five cash sales': () => sellMany(5, storeId, cashierId),
  'Home, today': () => readOutletBook(rangeOf('today')),
  'Home, this month': () => readOutletBook(rangeOf('thisMonth')),
  'Day close, today': () => {
    const { start, end } = rangeOf('today').range;
    return sumCommercialSales(storeId, start, end, timezone);
  },
  'Sales history, today': () => loadOrderReport({ storeId }, 'today'),
  'Orders to deliver': () => loadOrderReport({ storeId }, 'all', { allToDeliver: true }),
  'Orders, what is looked at': () => repairOrderDesk(storeId),
  'Outstanding sales': () => loadOrderReport({ storeId }, 'all', { owingOnly: true }),
  Payouts: () => {
    // From seven days ago until now, both as ISO text.
    const [start, end] = [-7, 0].map((days) => new Date(Date.now() + days * DAY_MS).toISOString());
    return orderReportsService.getSnapshot({ storeId, escrow: { start: start ?? null, end: end ?? null } });
  },
  Returns: () => queryReturnLines(storeId),
  'Payment issues': () =>
    Promise.all([listWaitingRefunds(storeId), listDecidedRefunds(storeId), listPaidTwice(storeId)]),
  'Slow stock': () => listSlowStock(storeId),
  'Sync status': () => getDeviceStorageSnapshot(),
  Customers: () => getCustomersByStore({ store_id: storeId, limit: 50 }),
  "A Sales Rep's home": () => buildFieldHome({ storeId, agentUserId: repId, presets: ['thisWeek'] }),
  "A Sales Rep's day": () => ownReport('today'),
  "A Sales Rep's month": () => ownReport('lastMonth'),
};

/** Of the cloud. */
const ASKED_OF_CLOUD: Record<string, (till: TestTill) => Promise<unknown>> = {
  'Scoreboard, today': (till) => scoreboard(till, 'today'),
  'Scoreboard, last month': (till) => scoreboard(till, 'lastMonth'),
};

const TRIES = 3;
/** Below this a difference is the machine's. */
const CLOSE_MS = 5;
/**
 * A time has to exceed both this ratio and the margin above before it is reported as growing.
 */
const MAY_GROW = 1.2;
const MAY_HOLD_MS = 50;

/**
 * Every sixteenth sale is the Sales Rep's: on account at one of 256 customers, who pays it at the next one's visit. Of every
 * sixteenth of these, something comes back.
 */
function sellOnTheRoad(cloud: Cloud): void {
  const { db } = cloud;
  type Sold = { id: string; total_cents: number; placed_at: string };
  // One write for all of them, so the sales, visits, debts and payments go in together.
  cloud.write(() => {
    for (const { id, total_cents, placed_at: at } of db.all<Sold>(
      "SELECT id, total_cents, placed_at FROM sales WHERE id GLOB '30000000-*0'",
    )) {
      // The two digits before the last choose the customer: a sale that ends in 1a30 goes to the
      // customer that ends in a3. Two hex digits make the 256.
      const customer_id = `50000000-0000-4000-8000-0000000000${id.slice(-3, -1)}`;
      // A sale and its transaction have the same id, so one statement serves both tables. The
      // visit takes that id too.
      for (const table of ['sales', 'transactions'])
        db.run(
          `UPDATE ${table} SET visit_id = id, cashier_id = ?, customer_id = ?, payment_method = 'on_account' WHERE id = ?`,
          repId,
          customer_id,
          id,
        );
      const shared = { store_id: storeId, customer_id };
      const visit = { id, ...shared, agent_user_id: repId, status: 'ended', started_at: at, ended_at: at } as const;
      insertUnlogged(cloud, 'agent_visits', visit, at);
      const entry = { ...shared, visit_id: id, recorded_by: repId };
      // The debt keeps the sale's id, which ends in 0, and the payment ends in 1, so the two never
      // meet in their common table.
      const paymentId = `${id.slice(0, -1)}1`;
      const debt = { ...entry, id, transaction_id: id, type: 'debit', amount_cents: total_cents } as const;
      insertUnlogged(cloud, 'credit_transactions', debt, at);
      // The same amount with its sign turned: together with the debt it leaves the customer owing
      // nothing for this sale.
      insertUnlogged(cloud, 'credit_transactions', { ...entry, id: paymentId, amount_cents: -total_cents }, at);
      const share = { ...shared, id, credit_transaction_id: paymentId, sale_id: id, amount_cents: total_cents };
      insertUnlogged(cloud, 'payment_allocations', share, at);
      // An id that ends in 00 is one of sixteen here, and so one of 256 among all sales: of
      // 25,000, about 98 have a return.
      if (!id.endsWith('00')) continue;
      // A changed second group gives the refund an id of its own. The first group stays 30000000,
      // by which `makeOld` finds the rows that it copies.
      const back = { id: id.replace('-0000-', '-0001-'), store_id: storeId };
      const paid = { total_cents: -100, payment_method: 'cash', payment_status: 'completed', payment_ref: id };
      insertUnlogged(cloud, 'transactions', { ...back, ...paid, cashier_id: repId }, at);
      insertUnlogged(cloud, 'sale_returns', { ...back, sale_id: id, total_refund_cents: 100 }, at);
    }
  });
}

/** What a till and the cloud hold of a shop. */
const filesOf = (shop: string) => [join(SHELF, `${shop}-till.db`), join(SHELF, `${shop}-cloud.db`)] as const;

async function makeYoung(tillFile: string, cloudFile: string): Promise<void> {
  const cloud = await startTestCloud({ ...UNWATCHED, dataFile: cloudFile });
  cloud.grow(YOUNG);
  // Before the till downloads anything, so that its file gets these visits and debts as well.
  sellOnTheRoad(cloud.cloud);
  await switchDatabase(nodeDriver(tillFile));
  resetDevice(cloud.apiUrl);
  resetSession();
  wireSyncEngine();
  await downloadAndBootstrapStore((await signInAs('abena', 'adum')).storeId);
  // With them come visits and rounds.
  await triggerForegroundSync();
  await fetchOlderSales();
  // Money is booked after the older sales have come, so that theirs is booked too.
  await bookRemainingMoney();
  await bookCollections();
  await switchDatabase();
  await cloud.close();
}

/** Their columns that name a sale, or what hangs on one, which a copy must have of its own. */
const COPIED: Partial<Record<TableName, string[]>> = {
  agent_visits: ['id'],
  transactions: ['visit_id', 'payment_ref', 'id'],
  sales: ['visit_id', 'id', 'legacy_transaction_id'],
  transaction_items: ['id', 'transaction_id'],
  sale_items: ['id', 'sale_id'],
  sale_returns: ['sale_id', 'id'],
  credit_transactions: ['transaction_id', 'visit_id', 'id'],
  payment_allocations: ['credit_transaction_id', 'sale_id', 'id'],
  money_movements: ['visit_id', 'entry_id', 'sale_id'],
};

/** Puts the sales of these days before themselves, again and again. */
function makeOld(file: string, copies: number): void {
  // Serves the till's file and the cloud's alike: table and column names come from the file
  // itself, and the schema only tells which columns hold a time.
  const db = new DatabaseSync(file);
  // Nothing is lost if the machine stops halfway: the file still has its unfinished name and is
  // made again. The cache may take some 400 MB.
  db.exec('PRAGMA synchronous = off; PRAGMA cache_size = -400000');
  // Each copy is made from the first days, never from another copy: copied ids no longer begin
  // with 30000000, which the last column listed in `COPIED` must do for a row to be chosen.
  for (let copy = 1; copy <= copies; copy++) {
    for (const [table, ids] of Object.entries(COPIED)) {
      const { columns } = tableOf(table as TableName);
      const names = db
        .prepare('SELECT name FROM pragma_table_info(?)')
        .all(table)
        .map(({ name }) => String(name));
      const values = names.map((name) => {
        // The copy's number in hex replaces the first two characters: in copy 10, 30000000-…
        // becomes 0a000000-…. References change in the same way as the ids they point to, so a
        // copy hangs together, and an empty reference stays null. This needs fewer than 48 copies,
        // for 48 is 30 in hex, where the originals are.
        if (ids.includes(name)) return `'${copy.toString(16).padStart(2, '0')}' || substr(${name}, 3)`;
        if (columns[name]?.spec.kind !== 'time') return name;
        // Copy 2 lies 2 × 109 = 218 days earlier. Whole spans are taken off, so the copies follow
        // one another without overlapping.
        return `strftime('%Y-%m-%dT%H:%M:%fZ', ${name}, '-${copy * YOUNG.days} days')`;
      });
      // The shop's grown sales: nothing else refers to them.
      db.exec(`INSERT OR IGNORE INTO ${table} (${names}) SELECT ${values} FROM ${table}
        WHERE ${ids.at(-1)} GLOB '30000000-*'`);
    }
  }
  // The movements are copied with their sales.
  db.exec("DELETE FROM money_to_book WHERE turn <> 'account'; PRAGMA wal_checkpoint(truncate)");
  // The checkpoint has moved the journal into the file itself, which is all that is renamed and
  // copied later.
  db.close();
}

/**
 * The journal files go too: SQLite would otherwise find an old journal beside a new database of
 * the same name. Files that don't exist are passed over.
 */
function removeFile(file: string): void {
  for (const end of ['', '-wal', '-shm']) rmSync(file + end, { force: true });
}

/**
 * Measuring sells, heals and books, which must not change the shop that is kept. A copy left from
 * an earlier run is overwritten.
 */
function copyOf(file: string): string {
  copyFileSync(file, `${file}.used`);
  return `${file}.used`;
}

/**
 * Time and longest statement come from the same try, the fastest one, so the hold is not the worst
 * that was seen.
 */
interface Measured {
  ms: number;
  /** Of its longest statement, which a sale would wait for. */
  holdMs: number;
  /**
   * Its SQL, or the name of the operation where it has none.
   */
  longest: string;
}

/** All that is asked of a till, in a copy of its file. */
async function measureTill(file: string): Promise<[string, Measured][]> {
  const copy = copyOf(file);
  const driver = nodeDriver(copy);
  // Replaced by an empty list before each try. `timed` looks the variable up when it runs, so it
  // adds to the present list.
  let statements: { text: string; ms: number }[] = [];
  const timed = (statement: Statement, began: number) =>
    statements.push({ text: 'sql' in statement ? statement.sql : statement.op, ms: processorMs() - began });
  await switchDatabase({
    ...driver,
    // The driver is passed on as it is, except that the connection it opens gets a `send` with a
    // clock around it.
    async open(onLost) {
      const connection = await driver.open(onLost);
      const send = async (statement: Statement) => {
        const began = processorMs();
        try {
          return await connection.send(statement);
        } finally {
          // In `finally`, so a statement that fails is counted as well, and its error still
          // reaches the caller.
          timed(statement, began);
        }
      };
      return { ...connection, send };
    },
  });
  // Without a network, what is timed is the till's own work.
  resetDevice().setOnline(false);
  resetSession();
  await pretendSignedIn({ userId: DEMO_PEOPLE.abena.id, storeId, role: 'owner' });
  // Done before the clock starts, and in the copy: the kept files need not be made again when an
  // index changes.
  await createLateIndexes(sharedDb);
  await bookCollections();
  // The first one after an update or a download looks at everything.
  await runLocalDataIntegrity({ trigger: 'startup', storeId });

  const found = new Map<string, Measured>();
  for (const [what, ask] of Object.entries(ASKED)) {
    // Tries are not independent: the cash sales are asked for three times, so 15 more sales are in
    // the copy when the later questions come.
    for (let turn = 0; turn < TRIES; turn++) {
      statements = [];
      const began = processorMs();
      await ask();
      const ms = processorMs() - began;
      // There is no starting value, so a question that sends no statement at all would throw here.
      // Whatever joins `ASKED` must reach the database.
      const longest = statements.reduce((most, each) => (each.ms > most.ms ? each : most));
      if (ms < (found.get(what)?.ms ?? Infinity)) found.set(what, { ms, holdMs: longest.ms, longest: longest.text });
    }
  }
  // The till lets go of the copy before it is deleted.
  await switchDatabase();
  removeFile(copy);
  return [...found];
}

/** Other people's work waits for all of an answer. */
async function measureCloud(file: string): Promise<[string, Measured][]> {
  const copy = copyOf(file);
  const cloud = await startTestCloud({ ...UNWATCHED, dataFile: copy });
  // Signing in happens once and outside the clock.
  const till = await cloud.signIn('abena');
  const found: [string, Measured][] = [];
  for (const [what, ask] of Object.entries(ASKED_OF_CLOUD)) {
    let ms = Infinity;
    for (let turn = 0; turn < TRIES; turn++) {
      const began = processorMs();
      await ask(till);
      ms = Math.min(ms, processorMs() - began);
    }
    // Statements are not timed in the cloud. A hold of 0 keeps the report from ever speaking of a
    // waiting sale here.
    found.push([what, { ms, holdMs: 0, longest: '' }]);
  }
  await cloud.close();
  removeFile(copy);
  return found;
}

/** Each figure is the least of two rounds, for in the first one the program warms up. */
async function measure(...shops: string[]): Promise<Map<string, Measured>[]> {
  const found = shops.map(() => new Map<string, Measured>());
  for (let round = 0; round < 2; round++) {
    // The shops take turns within a round, so that warming up does not favour the one that comes
    // later. With three tries in each round, a figure is the least of six.
    for (const [at, shop] of shops.entries()) {
      const [till, cloud] = filesOf(shop);
      for (const [what, figure] of [...(await measureTill(till)), ...(await measureCloud(cloud))])
        if (figure.ms < (found[at]?.get(what)?.ms ?? Infinity)) found[at]?.set(what, figure);
    }
  }
  return found;
}

export async function compareYears(years: number): Promise<void> {
  // Three years are 1095 days, or ten spans of 109. One of them is the young shop itself, so 9
  // copies are made. However few years are asked for, there is at least one copy.
  const copies = Math.max(1, Math.round((years * 365) / YOUNG.days) - 1);
  mkdirSync(SHELF, { recursive: true });
  // The number of copies is part of the name, so shops of different ages are kept side by side.
  const [young, old] = ['young', `old-${copies}`];
  // Kept before the console is silenced, for the report itself is printed with it.
  const log = console.log;
  // The services tell what they heal, line by line.
  Object.assign(console, { log: () => {}, info: () => {}, debug: () => {} });
  const making = async (shop: string, make: (...unfinished: [till: string, cloud: string]) => void | Promise<void>) => {
    const files = filesOf(shop);
    // Both files must be there, or both are made again. Nothing compares them with the code: after
    // a change to `YOUNG`, `sellOnTheRoad` or `COPIED`, the shelf has to be emptied by hand for it
    // to show.
    if (files.every(existsSync)) return;
    log(`Making the ${shop} shop, once`);
    const [till, cloud] = filesOf('unfinished');
    for (const file of [till, cloud]) removeFile(file);
    await make(till, cloud);
    // A shop gets its name when it is complete, so a run that was broken off leaves nothing that
    // the next one would take for finished.
    renameSync(till, files[0]);
    renameSync(cloud, files[1]);
  };
  await making(young, makeYoung);
  // The old shop starts as a copy of the young one, which therefore has to be made first.
  await making(old, (...files) => {
    for (const [at, file] of files.entries()) {
      copyFileSync(filesOf(young)[at] as string, file);
      makeOld(file, copies);
    }
  });

  const [before = new Map(), after = new Map()] = await measure(young, old);
  // For three years, 25,000 sales stand beside 250,000.
  const sales = [YOUNG.sales, YOUNG.sales * (copies + 1)].map((count) => count.toLocaleString('en'));
  log(`\n${''.padEnd(28)}${sales.map((count) => `${count} sales`.padStart(16)).join('')}`);
  for (const [what, { ms }] of before) {
    const then = after.get(what);
    if (!then) continue;
    // From 10 to 16 ms is 1.6 times and 6 ms more, so it is reported. From 2 to 6 ms is three
    // times, but the 4 ms between them are within the margin.
    const grows = then.ms > ms * MAY_GROW && then.ms - ms > CLOSE_MS;
    // Judged in the old shop alone, whether or not the time has grown.
    const holds = then.holdMs > MAY_HOLD_MS;
    const times = [ms, then.ms].map((each) => `${each.toFixed(each < 10 ? 1 : 0)} ms`.padStart(16)).join('');
    const verdict = grows ? `GROWS ${(then.ms / ms).toFixed(1)} times` : '';
    const text = then.longest.replace(/\s+/g, ' ').trim().slice(0, 80);
    const hold = holds ? `A sale waits ${Math.round(then.holdMs)} ms for: ${text}` : '';
    log(`${what.padEnd(28)}${times}   ${[verdict, hold].filter(Boolean).join('. ')}`.trimEnd());
  }
}
