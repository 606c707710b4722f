// `npm run bench`: how fast a large shop's till is on this machine. It reports, and never fails a build.
// Some steps only, in a minute:     npm run bench -- --only searching,cashSales
// Certain screens only:             npm run bench -- --screens /merchant/gallery,/product/[id]
// As on an old PC or a cheap phone: npm run bench -- --brake 6
// A smaller shop:                   npm run bench -- --products 2000 --sales 5000 --customers 1000 --backlog 100
// 50,000 sales in the last month:   npm run bench -- --sales 100000 --days 61 --only reports,salesHistory
// What grows with the years, in a minute: npm run bench -- --years 3
// What a push costs the cloud, beside another commit: npm run bench -- --beside ../its-worktree
// A browser collects its garbage late where memory is plenty. With --low-end it behaves as on a cheap laptop.
import { availableParallelism, loadavg } from 'node:os';
import { resolve } from 'node:path';
import { parseArgs } from 'node:util';
import { reportOf } from '#lib/attempt.ts';
import { deskSteps } from './desk.ts';
import { quietCycles } from './healing.ts';
import { customerList, openingLists, productList, stockLists } from './lists.ts';
import { memory, withPeakMemory } from './memory.ts';
import { printFigure } from './report.ts';
import { becomeManager, reports, salesHistory } from './reports.ts';
import { buildSite, type Rig, setUp } from './rig.ts';
import { slowestScreens } from './rooms.ts';
import { cashSales, scrolling, searching, tapping } from './selling.ts';
import { slowFirstSale } from './slow-line.ts';
import { firstDownload, nextMorning, signInPage } from './starting.ts';
import { feedPage, pushing } from './syncing.ts';

/** One till's day: each step goes on where the last one ended. */
const STEPS = {
  slowFirstSale,
  signInPage,
  firstDownload: withPeakMemory('Peak memory, download and register', 371, firstDownload),
  memory,
  nextMorning,
  searching,
  scrolling,
  tapping,
  cashSales,
  quietCycles,
  feedPage,
  memoryAfterWork: memory,
  pushing,
  openingLists,
  productList,
  customerList,
  becomeManager,
  reports,
  salesHistory,
  deskSteps,
  stockLists,
  slowestScreens: (rig: Rig) => slowestScreens(rig, values.screens?.split(',')),
};
type Step = keyof typeof STEPS;

/** Without these, those that come after them can't run. */
const PREPARING: Step[] = ['signInPage', 'firstDownload', 'nextMorning', 'becomeManager'];

const SITE = resolve('.cache/bench-pages');

const option = (count: number) => ({ type: 'string', default: String(count) }) as const;
const { values } = parseArgs({
  options: {
    products: option(20_000),
    sales: option(50_000),
    customers: option(10_000),
    backlog: option(1000),
    days: option(170),
    'low-end': { type: 'boolean' },
    brake: option(1),
    only: { type: 'string' },
    screens: { type: 'string' },
    years: { type: 'string' },
    beside: { type: 'string' },
  },
});
if (values.years) {
  await (await import('./old-shop.ts')).compareYears(Number(values.years));
  process.exit();
}
if (values.beside) {
  await (await import('./beside.ts')).comparePushes(values.beside);
  process.exit();
}
const size = {
  products: Number(values.products),
  sales: Number(values.sales),
  customers: Number(values.customers),
  backlog: Number(values.backlog),
  days: Number(values.days),
};

const brake = Number(values.brake);
const names = Object.keys(STEPS) as Step[];
const chosen = (values.only?.split(',') ?? (values.screens ? ['slowestScreens'] : names)) as Step[];
const unknown = chosen.filter((name) => !names.includes(name));
if (unknown.length > 0) throw new Error(`No such step: ${unknown}. There are ${names.join(', ')}`);
const last = Math.max(...chosen.map((name) => names.indexOf(name)));

const load = () => `load ${loadavg()[0]?.toFixed(1)} on ${availableParallelism()} cores`;

await buildSite(SITE);
const rig = await setUp(SITE, size, { lowEnd: values['low-end'] });
const held = (['products', 'sales', 'customers'] as const).map((kind) => `${size[kind].toLocaleString('en')} ${kind}`);
console.log(`\n${held.join(', ')}; ${load()}${brake > 1 ? `; the page ${brake} times slower` : ''}\n`);
try {
  for (const name of names.slice(0, last + 1)) {
    const isChosen = chosen.includes(name);
    if (!isChosen && !(PREPARING.includes(name) && last > 0)) continue;
    await rig.brake(isChosen ? brake : 1);
    const figures = await STEPS[name](rig);
    if (isChosen) for (const figure of figures) printFigure(figure, brake > 1);
  }
  console.log(`\nAt the end: ${load()}`);
} catch (error) {
  const shown = await rig.page.innerText('body').catch(reportOf);
  console.log(`\nThe rest could not be measured (${load()}): ${reportOf(error)}\nThe page shows: ${shown}`);
} finally {
  await rig.close();
}
