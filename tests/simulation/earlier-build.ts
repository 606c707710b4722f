// Tills of an earlier build sell for a fortnight without a network, and then meet today's cloud: first a told fortnight,
// and then drawn ones. Every other time they are updated before they have sent anything.
import { execSync } from 'node:child_process';
import { mkdtempSync, readFileSync, rmSync, symlinkSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { parseArgs } from 'node:util';
import { reportOf } from '#lib/attempt.ts';
import { createDice } from '#lib/dice.ts';
import { DAY_MS, HOUR_MS, MINUTE_MS, SECOND_MS } from '#lib/time.ts';
import { DEMO_BUSINESS, DEMO_OUTLETS, type DemoPersonKey } from '../../cloud/demo/business.ts';
import { audit, readOpening } from './audit.ts';
import { bundlePage } from './bundle.ts';
import { closeTheDay } from './closing.ts';
import { DEEDS } from './rooms.ts';
import { Shop } from './shop.ts';
import { compileProgram, type Program, type Till } from './till.ts';
import { differences } from './week/compare.ts';
import { Diary } from './week/diary.ts';

const ROOT = join(import.meta.dirname, '../..');
const DAYS = 14;
/**
 * The two dates lie fourteen days apart, as many as DAYS, so the three must change together.
 */
const PERIOD = { storeId: DEMO_OUTLETS.adum.id, from: '2026-03-02', to: '2026-03-16' };

/** A till that has not synced for a day only shows things, and these must go on selling. */
function liftOfflineLimit(folder: string): void {
  const file = join(folder, 'src/services/auth/session/offline-read-only.ts');
  // 1000 hours are more than 41 days, and the fortnight takes 336 hours. Where the pattern finds
  // nothing, the text goes back as it was, without an error.
  writeFileSync(file, readFileSync(file, 'utf8').replace(/(OFFLINE_READONLY_CAP_HOURS =) \d+/, '$1 1000'));
}

async function programOf(commit: string): Promise<Program> {
  const folder = mkdtempSync(join(tmpdir(), 'earlier-build-'));
  try {
    execSync(`git archive ${commit} | tar -x -C ${folder}`, { cwd: ROOT });
    // The archive holds only what git tracks, so the earlier build borrows today's installed
    // packages.
    symlinkSync(join(ROOT, 'node_modules'), join(folder, 'node_modules'));
    liftOfflineLimit(folder);
    // The await stands inside the try, so the folder lasts until the bundle is made.
    return compileProgram(await bundlePage(join(folder, 'tests/simulation/page.ts')));
  } finally {
    rmSync(folder, { recursive: true });
  }
}

/** What people do on one day, and what must be right besides in the end. */
interface Fortnight {
  spendDay(day: number): Promise<unknown>;
  check?(): Promise<string[]>;
}

/** The office has a network all the time, and today's build. */
type Begin = (shop: Shop, office: Till, old: Till[]) => Promise<Fortnight>;

const tell: Begin = async (shop, office, old) => {
  // They come in the order in which play lists them, so this needs Yaw as the third person.
  const [kwabena, akosua, yaw] = old as [Till, Till, Till];
  const diary = new Diary(shop, PERIOD.storeId);
  const read = (till: Till) => diary.wait(till.page.readDeviceReports(PERIOD));
  const readCloud = () => diary.wait(office.page.readCloudReports(DEMO_BUSINESS.id, PERIOD));
  // Read before any goods move. The office's reading later serves as the starting point of every
  // till.
  const [before, inCloud] = [await read(office), await readCloud()];
  await diary.transfer(office, 'warehouse', 'agent_bag', [['NP-124', 2, 'Carton']]);
  const orders: string[] = [];
  // One order for each day, typed while there is a network: on odd days another till than
  // Kwabena's packs it.
  for (let day = 0; day < DAYS; day++)
    orders.push(await diary.sell(kwabena, 'cod', [['NP-147', 4]], { to: 'akua', isForLater: true }));
  // Twice, because a till that synced early in the first round gets only in the second what the
  // later ones sent.
  for (const till of [...old, ...old]) await diary.wait(till.page.triggerForegroundSync());
  // These carry a sale over to later days. The steps that need one are skipped until it has been
  // made.
  let sold = '';
  let hers = '';
  let lent = '';
  let cheque = '';
  return {
    async spendDay(day) {
      const isOdd = day % 2 === 1;
      // Yesterday's sale, so this must come before `sold` is set anew below.
      if (sold) await diary.takeBack(kwabena, sold, ['NP-101', 1], 'cash', isOdd ? 'sellable' : 'damaged');
      // Voids on days 4, 8 and 12 what she sold the day before. On day 0 there is nothing yet.
      if (hers && day % 4 === 0) await diary.voidSale(akosua, hers);
      sold = await diary.sell(kwabena, 'cash', [
        ['NP-101', 3],
        ['NP-117', 2],
      ]);
      hers = await diary.sell(akosua, 'cash', [['NP-113', 1]]);

      const order = orders[day] ?? '';
      const driver = isOdd ? akosua : kwabena;
      await diary.pack(driver, order, day % 3 === 0 ? 1 : 0);
      // Against the drivers' turns of two days, this gives each of them both ways: Kwabena has
      // payment on day 0 and card on day 2, Akosua payment on day 1 and card on day 3.
      await diary.deliver(driver, order, day % 4 < 2 ? 'payment' : 'card');

      // Before the next sale replaces it: what was lent on day 1 is collected on days 2 and 3.
      if (lent) await diary.collect(akosua, lent, 1000);
      if (isOdd) lent = await diary.sell(akosua, 'on_account', [['NP-113', 2]], { to: 'yaa' });
      const kept = { amountReceived: 20_000, changeToCredit: true };
      if (day === 5) await diary.sell(akosua, 'cash', [['NP-102', 1]], { to: 'kofi', cash: kept });
      if (day === 7) await diary.sell(akosua, 'cash', [['NP-113', 1]], { to: 'kofi' });
      if (day === 3) cheque = await diary.sell(kwabena, 'cheque', [['NP-119', 5]], { to: 'canteen' });
      if (day === 6) await diary.followCheque(kwabena, cheque, 'deposited');
      if (day === 9) await diary.followCheque(kwabena, cheque, 'cleared');

      const to = isOdd ? 'suame' : 'bantama';
      await diary.visit(yaw, to);
      await diary.sell(yaw, 'cash', [['NP-124', 1]], { to, isFromVan: true });
      await diary.goHome(yaw);
      if (day % 5 === 4) await diary.count(kwabena, 'floor', 'NP-156', 1);
    },
    async check() {
      const after = new Map([['the cloud', await readCloud()]]);
      for (const till of shop.tills) after.set(till.name, await read(till));
      const were = [...after.keys()].map((name) => [name, name === 'the cloud' ? inCloud : before] as const);
      return differences(diary.ledger.figures(), new Map(were), after);
    },
  };
};

/** Such a till may date all that was typed of a record by the last of it, so nobody can say whose word was the last. */
const DRAWN = [...DEEDS.keys()].filter((deed) => !/^(edit|switch) /.test(deed));

const draw =
  (seed: number): Begin =>
  async (shop) => {
    // All chance comes from the seed, so a fortnight that failed can be played again by its
    // number.
    const dice = createDice(seed);
    return {
      async spendDay() {
        for (let deeds = 0; deeds < 20; deeds++) {
          // Nobody waits for the deed, so deeds overlap, on the office's till too. Each has its
          // own dice, and however many throws it takes, the next picks stay the same.
          void shop.begin(dice.pick(shop.tills), dice.pick(DRAWN), createDice(dice.seed()));
          await shop.time.pass(dice.between(SECOND_MS, 5 * MINUTE_MS));
        }
      },
    };
  };

/** A deed may need a service that the build doesn't have. */
const isLacking = (problem: string) => /page\.\w+ is not a function/.test(problem);

/**
 * Plays one fortnight and returns its problems. It reads `program` and `earlier`, which are set
 * further down, so it can't be called before them.
 */
async function play(seed: number, third: DemoPersonKey, begin: Begin): Promise<string[]> {
  const shop = new Shop();
  const there = { outlet: 'adum', skewMs: 0, hearsEvents: true } as const;
  try {
    await shop.open(program, seed, [
      { ...there, name: 'The office', person: 'abena' },
      { ...there, name: "Kwabena's till", person: 'kwabena', earlier },
      { ...there, name: "Akosua's till", person: 'akosua', earlier },
      { ...there, name: 'The third till', person: third, earlier },
    ]);
    const [office, ...old] = shop.tills as [Till, ...Till[]];
    // Their files have other tables than today's.
    for (const till of old) till.onCycleEnd = undefined;
    // Before `begin`, which may already move goods.
    const opening = readOpening(shop);
    const { spendDay, check } = await begin(shop, office, old);
    for (const till of old) till.setOnline(false);
    for (let day = 0; day < DAYS; day++) {
      // Until nine the next morning: from 17:00 that is 24 + 9 - 17 = 16 hours.
      await shop.closeFor(DAY_MS + 9 * HOUR_MS - (shop.time.now % DAY_MS));
      await shop.everybodyDone();
      for (const till of shop.tills) await shop.time.finish(till.signInIfAsked());
      await spendDay(day);
      // A drawn day returns while its deeds are still under way.
      await shop.everybodyDone();
    }
    // With an even seed the day is closed on the earlier build first. With an odd one the update
    // meets all that the fortnight left unsent.
    if (seed % 2 === 0) await closeTheDay(shop);
    for (const till of old) await shop.reload(till, () => till.update());
    await closeTheDay(shop);
    shop.problems.push(...((await check?.()) ?? []), ...(await audit(shop, opening)));
  } catch (error) {
    // A fortnight that breaks off counts as a problem, and the next ones are still played.
    shop.problems.push(error instanceof Error ? String(error.stack) : reportOf(error));
  } finally {
    await shop.close();
  }
  return shop.problems.filter((problem) => !isLacking(problem));
}

const { positionals, values } = parseArgs({
  allowPositionals: true,
  options: { from: { type: 'string', default: '1' }, count: { type: 'string', default: '4' } },
});
const earlier = await programOf(positionals[0] ?? '');
const program = compileProgram(await bundlePage());
let failed = 0;
/**
 * Prints at most twenty problems, though the number in front counts them all.
 */
async function report(name: string, playing: Promise<string[]>): Promise<void> {
  const problems = await playing;
  if (problems.length > 0) failed++;
  console.log([`${name}: ${problems.length} problems`, ...problems.slice(0, 20)].join('\n  '));
}
// One odd and one even seed, so the told fortnight is updated both ways.
for (const seed of [1, 2]) await report('The told fortnight', play(seed, 'yaw', tell));
const [from, count] = [Number(values.from), Number(values.count)];
for (let seed = from; seed < from + count; seed++) await report(`Fortnight ${seed}`, play(seed, 'abena', draw(seed)));
process.exit(failed > 0 ? 1 : 0);
