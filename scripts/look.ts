// Pictures of screens as a demo person sees them, for looking at one's work.
import { mkdirSync, writeFileSync } from 'node:fs';
import { parseArgs } from 'node:util';
import type { Browser, Page } from 'playwright-core';
import { watchActivity } from '#tests/activity.ts';
import { launchBrowser } from '#tests/browser.ts';
import { buildPagesInto } from '#tests/build-pages.ts';
import { chooseLook, LOOKS, type Look } from '#tests/looks.ts';
import { findMisfits } from '#tests/misfits.ts';
import { ROUTES, WAYS_IN, withId } from '#tests/routes.ts';
import { enterAs } from '#tests/signed-in.ts';
import { goTo } from '#tests/steps.ts';
import { goOffline, goOnline, startShop } from '#tests/till.ts';
import { DEMO_OUTLETS, DEMO_PEOPLE, type DemoOutletKey, type DemoPersonKey } from '../cloud/demo/business.ts';

const HELP = `npm run look -- [options] /route ...

Writes one sheet a route to .cache/look/: 1366, 820 and 390 pixels wide, light, dark and in the largest text. Prints
the page's errors, what is cut off, covered, too small or out of sight, and where two buttons claim to be the next step.
"/merchant/*" stands for every route that begins so.
A route may go on with things to press, by their name: "/store > Choose a customer > New customer".
"Label=text" fills a field instead. All is pressed and filled once for each look.

  --as WHO        owner (default), manager, cashier, agent, a demo first name, or nobody
  --outlet WHICH  adum (default), tafo, or none for the owner outside any outlet
  --offline       without a network
  --fail PATH     the cloud answers 503 to this path, such as "/merchants/*"
  --only LOOK     light, dark or largest
  --height N      of the window, to see a long screen whole
  --separate      a picture for each width and look instead of the sheet, as they come
  --no-trade      the few sales that tests start with, instead of two months of trade
  --long-names    every second customer, product, supplier and place has sixty letters without a space
  --first-day     outlets and staff, but no goods, customers or sales yet
  --no-build      the pages of the last run`;

const PAGES = '.cache/look-pages';
const OUT = '.cache/look';
const WIDTHS = { computer: 1366, tablet: 820, phone: 390 };
/** The narrowest window with a menu beside the page, and one with room to spare: looked through without a picture. */
const OTHER_WIDTHS = [1024, 1440];
const PATIENCE_MS = 8000;

const { values: options, positionals } = parseArgs({
  allowPositionals: true,
  allowNegative: true,
  options: {
    as: { type: 'string', default: 'owner' },
    outlet: { type: 'string', default: 'adum' },
    offline: { type: 'boolean' },
    fail: { type: 'string' },
    only: { type: 'string' },
    height: { type: 'string', default: '768' },
    separate: { type: 'boolean' },
    trade: { type: 'boolean', default: true },
    'long-names': { type: 'boolean' },
    'first-day': { type: 'boolean' },
    build: { type: 'boolean', default: true },
    help: { type: 'boolean' },
  },
});
/**
 * A role gives the first demo person who has it. Without a match this is undefined, which the
 * check below lets through only for "nobody"; signing in is then skipped.
 */
const person = Object.values(DEMO_PEOPLE).find(({ key, role }) => [key, role].includes(options.as));
/**
 * Null stands for "none" and for an unknown name alike, so the check below looks at the option
 * itself to tell them apart.
 */
const outlet = options.outlet in DEMO_OUTLETS ? (options.outlet as DemoOutletKey) : null;
if (
  options.help ||
  !positionals.length ||
  (!person && options.as !== 'nobody') ||
  (!outlet && options.outlet !== 'none')
) {
  console.log(HELP);
  process.exit(options.help ? 0 : 1);
}

const looks = (Object.keys(LOOKS) as Look[]).filter((look) => !options.only || look === options.only);

const withAllBelow = (route: string): string[] => {
  if (!route.endsWith('*')) return [route];
  return (person ? ROUTES : WAYS_IN).map(({ path }) => path).filter((path) => path.startsWith(route.slice(0, -1)));
};

/**
 * Does one step of a route: "Name=Ama" fills the field labelled Name with Ama, while a step
 * without an equals sign is something to press.
 */
async function act(page: Page, step: string): Promise<void> {
  const [name = '', text] = step.split('=');
  if (text !== undefined) return page.getByLabel(name).filter({ visible: true }).last().fill(text);
  const roles = ['button', 'tab', 'link', 'menuitem', 'option', 'radio', 'checkbox', 'switch'] as const;
  const control = roles.map((role) => page.getByRole(role, { name })).reduce((all, each) => all.or(each));
  // Counting does not wait, so a control must be there already or the step falls back to visible
  // text of that name. That is why the page has to settle between steps.
  await ((await control.count()) ? control : page.getByText(name).filter({ visible: true })).first().click();
}

/**
 * Writes straight into the database, before any page is opened. The rowid at the end keeps the
 * names apart: row 4 gets the long name with a 4 after it, and row 5 keeps its own.
 */
function giveLongNames(db: { run(sql: string): unknown }): void {
  const name = 'Abenanomntwitwiwankwaamarketcooperativesocietyofkumasicentra';
  // e.g. table = 'products'
  for (const table of ['customers', 'products', 'suppliers', 'catalogs', 'inventory_locations'])
    db.run(`UPDATE ${table} SET name = '${name}' || rowid WHERE rowid % 2 = 0`);
}

type Shot = [name: string, picture: Buffer];

/**
 * Takes the pictures from wide to narrow, in the order of WIDTHS, which the columns of the sheet
 * rely on. The other widths are checked for misfits but add no picture.
 */
async function shoot(page: Page, look: Look, settle: () => Promise<void>): Promise<Shot[]> {
  const shots: Shot[] = [];
  for (const width of [...Object.values(WIDTHS), ...OTHER_WIDTHS]) {
    await resize(page, width);
    await settle();
    // What the pointer rests on would stand out.
    await page.mouse.move(0, 0);
    if (!OTHER_WIDTHS.includes(width))
      shots.push([`${width}-${look}`, await page.screenshot({ animations: 'disabled' })]);
    // In the dark everything stands where it does in the light.
    if (look !== 'dark') for (const misfit of await page.evaluate(findMisfits)) console.log(`  ${width}: ${misfit}`);
  }
  return shots;
}

const resize = (page: Page, width: number) => page.setViewportSize({ width, height: Number(options.height) });

/**
 * Lays the pictures out in as many columns as there are widths. As each look adds its three
 * pictures together, each look becomes a row. The page made for this is closed even if its
 * screenshot fails.
 */
async function contactSheet(browser: Browser, shots: Shot[]): Promise<Buffer> {
  const sheet = await browser.newPage();
  const images = shots.map(([, picture]) => `<img src="data:image/png;base64,${picture.toString('base64')}">`);
  const columns = Object.keys(WIDTHS).length;
  const grid = `display:inline-grid;grid:auto-flow/repeat(${columns},auto);gap:12px;margin:0;background:#888`;
  await sheet.setContent(`<!doctype html><body style="${grid}">${images.join('')}`);
  return sheet
    .locator('body')
    .screenshot()
    .finally(() => sheet.close());
}

/**
 * "/store > Choose a customer > New customer" opens /store and then does two steps. Nothing
 * carries over from the look before, as the route is opened anew each time.
 */
async function lookAt(page: Page, route: string, look: Look, settle: () => Promise<void>) {
  const [path = '', ...steps] = route.split(/\s+>\s+/);
  console.log(`${route}, ${look}`);
  await resize(page, WIDTHS.computer);
  await goTo(page, path);
  await settle();
  const landed = new URL(page.url()).pathname;
  // The query is cut off before comparing, as a pathname has none: "/orders?open=1" counts as
  // arrived at "/orders".
  if (landed !== path.split('?')[0]) console.log(`  led to ${landed}`);
  try {
    // One step at a time, each settled before the next. The first that fails ends the rest, but
    // pictures are still taken of how far it got, and the run ends with exit code 1.
    for (const step of steps) await act(page, step).then(settle);
  } catch (error) {
    console.log(`  ${String(error).split('\n').slice(0, 3).join(' ').slice(0, 200)}`);
    process.exitCode = 1;
  }
  const shots = await shoot(page, look, settle);
  // What the steps opened would cover the next route.
  for (const _ of steps) await page.keyboard.press('Escape');
  return shots;
}

async function save(browser: Browser, route: string, shots: Shot[]): Promise<void> {
  const { offline, fail, 'first-day': isNew, 'long-names': isLong } = options;
  const words = [
    options.as,
    route,
    isNew && 'first day',
    isLong && 'long names',
    offline && 'offline',
    fail && 'failing',
  ].filter(Boolean);
  const name = words.join(' ').toLowerCase().match(/\w+/g)?.join('-').slice(0, 120);
  // Offline, the owner's "/merchant/orders" is saved as owner-merchant-orders-offline.png.
  // Separate pictures add their width and look, such as -1366-light; the sheet has an empty suffix
  // and so no dash after its name.
  for (const [suffix, picture] of options.separate ? shots : [['', await contactSheet(browser, shots)] as const]) {
    const file = `${OUT}/${name}${suffix && `-${suffix}`}.png`;
    writeFileSync(file, picture);
    if (!options.separate) console.log(file);
  }
}

if (options.build) buildPagesInto(PAGES);
mkdirSync(OUT, { recursive: true });
/**
 * --first-day wins over the choice of trade, so together with --no-trade it still starts without
 * sales.
 */
const [browser, { cloud, url }] = await Promise.all([
  launchBrowser(),
  startShop(PAGES, { seed: options['first-day'] ? 'opened' : options.trade ? 'trading' : 'demo' }),
]);
try {
  if (options['long-names']) giveLongNames(cloud.cloud.db);
  const page = await browser.newPage({ baseURL: url, reducedMotion: 'reduce' });
  const comesToRest = watchActivity(page, PATIENCE_MS);
  // A page that does not come to rest is only reported, and the run goes on with it as it is.
  const settle = async () => void ((await comesToRest()) || console.log('  still loading'));
  page.on('pageerror', (error) => {
    console.log(`  uncaught: ${error.stack ?? error.message}`);
    process.exitCode = 1;
  });
  // Errors in the console are printed but, unlike uncaught ones, leave the exit code alone. Being
  // without a network is no news here, and a failed load does not name its address in the text, so
  // that comes from the location.
  page.on('console', (message) => {
    if (message.type() !== 'error' || message.text().includes('ERR_INTERNET_DISCONNECTED')) return;
    const source = message.text().startsWith('Failed to load resource') ? message.location().url : '';
    // The cloud's way of asking a member of two outlets which one they mean.
    if (source.endsWith('/auth/login-passcode')) return;
    console.log(`  error: ${message.text().slice(0, 400)} ${source.replace(url, '')}`);
  });
  await page.goto('/auth/login');
  // Signing in comes before the network is cut or a path made to fail, as it needs the cloud to
  // answer.
  if (person) await enterAs(page, person.key as DemoPersonKey, outlet);
  await settle();
  page.setDefaultTimeout(PATIENCE_MS * 2);
  const routes = await Promise.all(positionals.flatMap(withAllBelow).map((route) => withId(route, cloud)));
  // Keyed by route, so one that is asked for twice, or by name and by a star, is looked at once.
  // The map also keeps the order of asking.
  const shots = new Map<string, Shot[]>(routes.map((route) => [route, []]));
  for (const look of looks) {
    // The look is chosen while the cloud can still be reached. The faults follow, and are taken
    // back after the routes so that the next look starts without them.
    await chooseLook(page, look, person?.key as DemoPersonKey | undefined);
    await settle();
    if (options.offline) await goOffline(page);
    if (options.fail) await cloud.addRule({ when: { path: options.fail }, times: 0, do: { status: 503 } });
    for (const [route, taken] of shots) {
      const shotsOfLook = await lookAt(page, route, look, settle);
      // Separate pictures are written after each route, so those already made outlast a later
      // failure. For a sheet they wait until all looks are in; the lists stay empty otherwise, and
      // the last loop passes over them.
      if (options.separate) await save(browser, route, shotsOfLook);
      else taken.push(...shotsOfLook);
    }
    await goOnline(page);
    await cloud.clearRules();
  }
  for (const [route, taken] of shots) if (taken.length > 0) await save(browser, route, taken);
} finally {
  await browser.close();
  await cloud.close();
}
