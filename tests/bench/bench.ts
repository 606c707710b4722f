// `npm run bench`: how fast a large shop's till is on this machine. It reports, and never fails a build.
// For a quick look at a smaller shop: npm run bench -- --products 2000 --sales 5000 --customers 1000 --backlog 100
// A browser collects its garbage late where memory is plenty. With --low-end it behaves as on a cheap laptop.
import { availableParallelism, loadavg } from 'node:os';
import { resolve } from 'node:path';
import { parseArgs } from 'node:util';
import { errorMessage } from '#lib/values.ts';
import { deskSteps } from './desk.ts';
import { quietCycles } from './healing.ts';
import { customerList, openingLists, productList, stockLists } from './lists.ts';
import { memory, withPeakMemory } from './memory.ts';
import { printFigure } from './report.ts';
import { reports, salesHistory } from './reports.ts';
import { buildSite, setUp } from './rig.ts';
import { slowestScreens } from './rooms.ts';
import { cashSales, scrolling, searching, tapping } from './selling.ts';
import { slowFirstSale } from './slow-line.ts';
import { firstDownload, nextMorning, signInPage } from './starting.ts';
import { feedPage, pushing } from './syncing.ts';

/** One till's day: each step goes on where the last one ended. */
const STEPS = [
  signInPage,
  withPeakMemory('Peak memory, download and register', 400, firstDownload),
  memory,
  nextMorning,
  searching,
  scrolling,
  tapping,
  cashSales,
  quietCycles,
  feedPage,
  memory,
  pushing,
  openingLists,
  productList,
  customerList,
  reports,
  salesHistory,
  deskSteps,
  stockLists,
  slowestScreens,
  slowFirstSale,
];

const SITE = resolve('.cache/bench-pages');

const option = (count: number) => ({ type: 'string', default: String(count) }) as const;
const { values } = parseArgs({
  options: {
    products: option(20_000),
    sales: option(50_000),
    customers: option(10_000),
    backlog: option(1000),
    'low-end': { type: 'boolean' },
  },
});
const size = {
  products: Number(values.products),
  sales: Number(values.sales),
  customers: Number(values.customers),
  backlog: Number(values.backlog),
};

const load = () => `load ${loadavg()[0]?.toFixed(1)} on ${availableParallelism()} cores`;

await buildSite(SITE);
const rig = await setUp(SITE, size, { lowEnd: values['low-end'] });
const held = (['products', 'sales', 'customers'] as const).map((kind) => `${size[kind].toLocaleString('en')} ${kind}`);
console.log(`\n${held.join(', ')}; ${load()}\n`);
try {
  for (const step of STEPS) (await step(rig)).forEach(printFigure);
  console.log(`\nAt the end: ${load()}`);
} catch (error) {
  console.log(`\nThe rest could not be measured (${load()}): ${errorMessage(error)}`);
} finally {
  await rig.close();
}
