import type { Page, Request } from 'playwright-core';
import { withTimeoutOr } from '#lib/async.ts';
import { DEMO_OUTLETS, DEMO_PEOPLE, type DemoOutletKey, type DemoPersonKey } from '../../cloud/demo/business.ts';

export const sees = (page: Page, text: string | RegExp): Promise<void> => page.getByText(text).first().waitFor();

/** On whichever passcode pad is shown, once it takes keys. */
export async function typePasscode(page: Page, passcode: string): Promise<void> {
  await page.getByRole('img', { name: '0 of 6 digits' }).waitFor();
  await page.getByRole('button', { name: '0', exact: true, disabled: false }).waitFor();
  await page.keyboard.type(passcode);
}

/** The dialog that asks a signed-in person for their passcode. */
export const lockOf = (page: Page, person: DemoPersonKey = 'akosua') =>
  page.getByRole('dialog', { name: DEMO_PEOPLE[person].name });

export async function unlockAs(page: Page, person: DemoPersonKey, passcode = DEMO_PEOPLE[person].passcode) {
  await lockOf(page, person).waitFor();
  await typePasscode(page, passcode);
  await lockOf(page, person).waitFor({ state: 'detached' });
}

/** Akosua's lock, as after a reload. */
export const unlock = (page: Page, passcode?: string): Promise<void> => unlockAs(page, 'akosua', passcode);

/** Inside the running app, as a link would. `page.goto` loads it again, and it comes back locked. */
export const goTo = (page: Page, path: string): Promise<void> =>
  page.evaluate((path) => {
    history.pushState({ depth: (history.state?.depth ?? 0) + 1 }, '', path);
    dispatchEvent(new PopStateEvent('popstate'));
  }, path);

/** Goes as far as the passcode pad. */
export async function enterPhone(page: Page, person: DemoPersonKey): Promise<void> {
  if (!page.url().endsWith('/auth/login')) await page.goto(new URL('/auth/login', page.url()).href);
  await page.getByRole('textbox', { name: 'Mobile number' }).fill(DEMO_PEOPLE[person].phone);
  await page.keyboard.press('Enter');
}

/** Ends on the first screen of work: the outlet for its staff, the business's home for the owner. */
export async function signIn(
  page: Page,
  person: DemoPersonKey = 'akosua',
  { outlet = 'adum' as DemoOutletKey, passcode = DEMO_PEOPLE[person].passcode } = {},
): Promise<void> {
  await enterPhone(page, person);
  await typePasscode(page, passcode);
  await page.waitForURL((url) => url.pathname !== '/auth/login');
  if (page.url().includes('/store-selection')) await chooseOutlet(page, outlet);
}

/** On the business's home. */
export const openOutletFromHome = (page: Page, outlet: DemoOutletKey): Promise<void> =>
  page.getByRole('button', { name: `Open outlet ${DEMO_OUTLETS[outlet].name}` }).click();

/** On the list of outlets. One that this device does not hold yet is downloaded. */
export async function chooseOutlet(page: Page, outlet: DemoOutletKey): Promise<void> {
  const list = new URL(page.url()).pathname;
  const card = page.getByRole('button', { name: `Open ${DEMO_OUTLETS[outlet].name}` });
  const isSaved = (await card.getByText(/Offline ready|Online only/).innerText()) === 'Offline ready';
  await card.click();
  if (!isSaved) await page.getByRole('button', { name: 'Download', exact: true }).click();
  await page.waitForURL((url) => url.pathname !== list);
}

/** By the register's search: one of the first product found. */
export async function addToCart(page: Page, name: string): Promise<void> {
  const search = page.getByRole('searchbox', { name: 'Search products' });
  await search.fill(name);
  await page
    .getByRole('button', { name: `Add ${name}` })
    .first()
    .waitFor();
  await search.press('Enter');
  await search.blur();
}

const NAMED_KEYS = {
  Enter: { key: 'Enter', text: '\r', code: 'Enter', windowsVirtualKeyCode: 13 },
  Tab: { key: 'Tab', code: 'Tab', windowsVirtualKeyCode: 9 },
};

const isNamed = (key: string): key is keyof typeof NAMED_KEYS => Object.hasOwn(NAMED_KEYS, key);

/** Sends the keys at once, with times that lie `gapMs` apart: whoever presses them does not wait for the page. */
export async function typeUnwaited(page: Page, keys: readonly string[], gapMs: number): Promise<void> {
  const device = await page.context().newCDPSession(page);
  const beganAt = Date.now() / 1000;
  const presses = keys.flatMap((key, place) => {
    const code = /\d/.test(key) ? `Digit${key}` : /[a-z]/i.test(key) ? `Key${key.toUpperCase()}` : '';
    const press = {
      ...(isNamed(key) ? NAMED_KEYS[key] : { key, text: key, code }),
      timestamp: beganAt + (place * gapMs) / 1000,
    };
    return (['keyDown', 'keyUp'] as const).map((type) => device.send('Input.dispatchKeyEvent', { ...press, type }));
  });
  await Promise.all(presses);
  await device.detach();
  // An Enter that comes sooner is taken for the scanner's own.
  await page.waitForTimeout(100);
}

/** As a USB scanner types it: at its own pace, however long the page takes over each key. */
export const scan = (page: Page, code: string, ends: readonly (keyof typeof NAMED_KEYS)[] = ['Enter']): Promise<void> =>
  typeUnwaited(page, [...code, ...ends], 0);

/** For the sale on the register. */
export async function chooseCustomer(page: Page, name: string): Promise<void> {
  await page.getByRole('button', { name: 'Choose a customer' }).click();
  await pickCustomer(page, name);
}

/** Where the till has asked for one. */
export async function pickCustomer(page: Page, name: string): Promise<void> {
  const picker = page.getByRole('dialog', { name: 'Select Customer' });
  await picker.getByRole('searchbox').fill(name);
  await picker.getByRole('button', { name }).click();
  await picker.waitFor({ state: 'detached' });
}

/** Ends on the cash step. `next` is what the cart's button says. */
export async function openPayment(page: Page, next = 'Take payment'): Promise<void> {
  await page.getByRole('button', { name: next }).click();
  await page.getByRole('textbox', { name: 'Amount received' }).waitFor();
}

/** In the payment sheet's list, by how its name begins. */
export const chooseTender = (page: Page, name: string): Promise<void> =>
  page
    .getByRole('dialog', { name: 'Payment' })
    .getByRole('button', { name: new RegExp(`^${name}`) })
    .click();

/** Waits for the receipt and puts it away. */
export const finishSale = (page: Page): Promise<void> => page.getByRole('button', { name: 'Done' }).click();

/** From a filled cart to the next customer. Without `received`, such as "50", the exact amount. */
export async function payCash(page: Page, received?: string, next?: string): Promise<void> {
  await openPayment(page, next);
  if (received) await page.getByRole('textbox', { name: 'Amount received' }).fill(received);
  await page.getByRole('button', { name: 'Complete sale' }).click();
  await finishSale(page);
}

export const press = (page: Page, name: string): Promise<void> =>
  page.getByRole('button', { name, exact: true }).click();

/** Answers the pull that follows. A press that meets a running cycle only joins it, so the key is pressed again. */
export async function syncByKey(page: Page): Promise<Request> {
  const pull = page.waitForRequest('**/sync/pull');
  for (;;) {
    await page.keyboard.press('Control+Shift+S');
    const request = await withTimeoutOr(pull, 2000, null);
    if (request) return request;
  }
}

/** From its next load on, the page has no clock to sync by. */
export const syncForEventsOnly = (page: Page) =>
  page.addInitScript(() => {
    const repeat = window.setInterval;
    window.setInterval = ((tick: () => void, ms: number) => (ms < 30_000 ? repeat(tick, ms) : 0)) as typeof repeat;
  });

/** To the sign-in, whose button is named otherwise on a first visit. */
export const leaveWelcome = (page: Page): Promise<void> =>
  page.getByRole('button', { name: /^(Log In|I have an account)/ }).click();
