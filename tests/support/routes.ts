// Every address of the app, as the files under `app/` give them.
import { globSync } from 'node:fs';
import { barePath } from '#platform/navigation.ts';
import { DEMO_OUTLETS, type TestCloud } from './cloud.ts';

const FILES = globSync('**/*.tsx', { cwd: 'app' })
  .map((file) => file.replaceAll('\\', '/'))
  .filter((file) => !/_layout|\+not-found/.test(file))
  .sort();
const isWayIn = (file: string) => /^(auth|\(auth\))\//.test(file);

/** `file` is the route's own under `app/`. */
const asRoute = (file: string) => ({ file, path: barePath(`/${file.replace(/\/?(index)?\.tsx$/, '')}`) });

/** Those before somebody is signed in. */
export const WAYS_IN = FILES.filter(isWayIn).map(asRoute);
export const ROUTES = FILES.filter((file) => !isWayIn(file)).map(asRoute);

const TABLE_OF_ID: [RegExp, string][] = [
  [/places/, 'inventory_locations'],
  [/units|^\/product/, 'products'],
  [/^\/customer/, 'customers'],
  [/catalogs/, 'catalogs'],
  [/price-books/, 'price_books'],
  [/suppliers/, 'suppliers'],
  [/transfers/, 'transfers'],
  [/partners/, 'partners'],
];
const OTHER_IDS: [RegExp, string][] = [
  [/outlets/, DEMO_OUTLETS.adum.id],
  [/reports/, 'daily_summary'],
  [/sourcing/, 'okaishie'],
];

/** With a record of the demo business for each parameter; where it has none, with one that does not exist. */
export async function withId(path: string, cloud: TestCloud): Promise<string> {
  if (!path.includes('[')) return path;
  const valueFor = (list: [RegExp, string][]) => list.find(([pattern]) => pattern.test(path))?.[1];
  const table = valueFor(TABLE_OF_ID);
  const id = table ? (await cloud.rows(table))[0].id : valueFor(OTHER_IDS);
  return path.replace(/\[\w+\]/, id ?? 'unknown');
}
