// Opens every route as everybody, with a network and without, and fails on what no screen may do.
// For a part of it: TOUR_AS=yaw TOUR_AT=/merchant npm run tour
import axe from 'axe-core';
import type { Page } from 'playwright-core';
import { expect, test } from 'vitest';
import { rightOfPath } from '#features/shell/routing/pages.ts';
import { roleCan } from '#services/auth/permissions/role-table.ts';
import { watchActivity } from '#tests/activity.ts';
import { HANG_MS, PATIENCE_MS } from '#tests/patience.ts';
import { ROUTES, WAYS_IN, withId } from '#tests/routes.ts';
import { goTo } from '#tests/steps.ts';
import { cutOff, useShop } from '#tests/till.ts';

const { TOUR_AS: AS = '', TOUR_AT: AT = '' } = process.env;

const shop = useShop({ abena: 'adum', akosua: 'adum', kwabena: 'adum', yaw: 'adum' });

const pathsOf = (routes: { path: string }[]) => routes.map(({ path }) => path).filter((path) => path.startsWith(AT));
const PATHS = pathsOf(ROUTES);
const PATHS_IN = pathsOf(WAYS_IN);

const JOBS = { abena: 'owner', kwabena: 'manager', akosua: 'cashier', yaw: 'agent' };

const pagesLike = (paths: string) => new RegExp(`^/(${paths.trim().split(/\s+/).join('|')})`);

/** What all of them work with, whatever the table of pages says. */
const OPEN_TO_ALL = pagesLike('cart checkout customer inventory$ orders$ packing/ products$ sales$ serve store$');

/** A page that asks for a right is refused as the table of pages says. */
const isClosedByRight = (person: Visitor, path: string): boolean =>
  !OPEN_TO_ALL.test(path) &&
  rightOfPath(path)?.allows((resource, action) => roleCan(JOBS[person], resource, action)) === false;

/** What each person must be refused apart from that, or is stated once more as it matters. */
const FOR_MANAGERS = `
  agent-map bayloft(?!/low-stock) categories day-close debtors-report escrow-
  field-(agent|merchandising-report|stock-count|target|visit) inventory-(adjust|isolation|valuation) legacy-sales-records
  low-stock orders-simple partners payment-(issues|mix) performance product/(create|first|[^/]+/units) promotions reports
  returns-discounts sales-by- single-fulfillment slow-stock stock-on-hand store/ top-customers users walk-up-sale
  warehouse(?!/suppliers)`;
const CLOSED_TO = {
  abena: null,
  kwabena: pagesLike('merchant/(outlets|warehouses)/create store/branding'),
  akosua: pagesLike(`${FOR_MANAGERS} merchant/(?!device-support) field- stop-hub`),
  yaw: pagesLike(`${FOR_MANAGERS} merchant/(?!device-support)`),
};
type Visitor = keyof typeof CLOSED_TO;

/** In the page: what somebody sees there. */
function look() {
  const seen = (selector: string, within: ParentNode = document) =>
    [...within.querySelectorAll<HTMLElement>(selector)].filter((element) => element.checkVisibility());
  const screen = seen('[class*=_screen_]').at(-1);
  const dialogs = seen('[role=dialog], [role=alertdialog]');
  const buttons = seen('button, a').map((button) => button.ariaLabel ?? button.textContent);
  const work = 'table, li, [role=row], input:not([readonly]), textarea, select';
  return {
    // biome-ignore lint/performance/useDomNodeTextContent: only what can be read on the screen
    text: [screen, ...dialogs].map((part) => part?.innerText.trim()).join('\n'),
    isNamed: seen('h1, h2, [role=status], [role=dialog]').length > 0,
    hasWayOut: seen('nav').length > 0 || buttons.some((name) => /back|close|exit|cancel|menu|sign out/i.test(name)),
    hasWork: screen !== undefined && seen(work, screen).length > 0,
    hasDialog: dialogs.length > 0,
  };
}
type View = ReturnType<typeof look>;
type Judge = (view: View, landed: string) => (string | false | undefined)[];

const judgeAnyScreen: Judge = (view) => [
  !view.isNamed && 'is blank',
  /Failed to fetch|NetworkError|\bundefined\b|\bNaN\b|\[object /.test(view.text) && 'shows what only a developer reads',
];

const judgeAs =
  (person: Visitor): Judge =>
  (view, landed) => {
    const isClosed = isClosedByRight(person, landed) || CLOSED_TO[person]?.test(landed);
    const isRefused = /permission|No access|Owner access required/.test(view.text) && !view.hasWork;
    return [
      ...judgeAnyScreen(view, landed),
      !view.hasWayOut && 'has no way back',
      isClosed && !isRefused && 'is not refused',
      !isClosed && /^No access/m.test(view.text) && 'is refused',
    ];
  };

async function seriousFindings(page: Page): Promise<string[]> {
  if (!(await page.evaluate('"axe" in window'))) await page.evaluate(axe.source);
  // Contrast is held for the kit's parts; here axe can't see through their gradients.
  const rules = { 'color-contrast': { enabled: false }, 'label-content-name-mismatch': { enabled: false } };
  const settings = { runOnly: ['wcag2a', 'wcag2aa'], rules, iframes: false, resultTypes: ['violations'] };
  // Every tab that was visited is still in the document, hidden, and would be looked through each time.
  const parts = `[...document.querySelectorAll('[class*=_screen_], nav, [role=dialog], [role=alertdialog]')]
    .filter((part) => part.checkVisibility() && !part.querySelector('[class*=_screen_]'))`;
  const run = `axe.run({ include: ${parts} }, ${JSON.stringify(settings)})`;
  const { violations } = await page.evaluate<axe.AxeResults>(run);
  return violations
    .filter(({ impact }) => impact === 'serious' || impact === 'critical')
    .map(({ id, nodes }) => `${id}: ${nodes[0]?.html.slice(0, 160)}`);
}

/** Notes down in `faults` what is wrong on the routes that it opens, one after another on one page. */
function guide(page: Page, faults: string[]) {
  const comesToRest = watchActivity(page);
  const errors: string[] = [];
  page.on('console', (message) => {
    // The app's and the browser's own lines for a refused or failed request; the screen must tell of those.
    const isOfRequest = /^(Failed to load resource|WebSocket connection|\[ApiClient\]|\[API Request\]|\[SyncMetrics\])/;
    if (message.type() === 'error' && !isOfRequest.test(message.text())) errors.push(message.text().slice(0, 200));
  });

  return async (who: string, route: string, judge: Judge, withAxe = false): Promise<View> => {
    await goTo(page, await withId(route, shop.cloud));
    // A redirect or a late answer may first show what would be a fault if it stayed.
    for (const end = Date.now() + PATIENCE_MS; ; ) {
      const rests = await comesToRest();
      const view = await page.evaluate(look);
      const found = [!rests && 'never stops loading', ...judge(view, new URL(page.url()).pathname)].filter(Boolean);
      if (found.length > 0 && Date.now() < end) continue;
      if (withAxe) found.push(...(await seriousFindings(page)));
      const text = view.text.replace(/\s+/g, ' ').slice(0, 160);
      faults.push(...[...found, ...errors.splice(0)].map((fault) => `${who}, ${route}: ${fault} (${text})`));
      if (view.hasDialog) await page.keyboard.press('Escape');
      return view;
    }
  };
}

/** What a screen says there is none of. */
const nothings = ({ text }: View) => text.match(/^(No|Nothing) (?!access).*$/gm) ?? [];

/** What its own syncs have done is true offline too, and there is more of it at each look. */
const OWN_HISTORY = '/notifications';

async function tourAs(person: Visitor, faults: string[]): Promise<void> {
  const page = await shop.openAs(person);
  const open = guide(page, faults);
  const judge = judgeAs(person);
  await open(person, '/home', judge);

  // Offline first, while the page holds no answers of the cloud.
  const reconnect = await cutOff(page);
  const missing = new Map<string, string[]>();
  for (const route of PATHS) {
    const view = await open(`${person} offline`, route, judge);
    if (route !== OWN_HISTORY && !/offline|connect/i.test(view.text)) missing.set(route, nothings(view));
  }
  await reconnect();
  for (const route of PATHS) {
    const { text } = await open(person, route, judge, person === 'abena' || person === 'yaw');
    const untrue = missing.get(route)?.filter((nothing) => !text.includes(nothing)) ?? [];
    faults.push(...untrue.map((nothing) => `${person} offline, ${route}: says "${nothing}", which is not so`));
  }
  for (const route of PATHS_IN.filter((path) => path.startsWith('/auth'))) {
    await open(person, route, (_, landed) => [landed.startsWith('/auth') && 'asks a signed-in user to sign in']);
  }
}

async function tourAsStranger(faults: string[]): Promise<void> {
  const open = guide(await shop.openTill('/auth/login'), faults);
  for (const route of PATHS_IN) await open('a stranger', route, judgeAnyScreen, true);
  for (const route of PATHS) {
    await open('a stranger', route, (_, landed) => [!/^\/auth\/(welcome|login)$/.test(landed) && 'is open']);
  }
}

test(
  'every route opens for those who may see it, and says why where it does not',
  async () => {
    const faults: string[] = [];
    const people = (Object.keys(CLOSED_TO) as Visitor[]).filter((person) => person.startsWith(AS));
    await Promise.all([...people.map((person) => tourAs(person, faults)), !AS && tourAsStranger(faults)]);
    expect(faults).toEqual([]);
  },
  3 * HANG_MS,
);
