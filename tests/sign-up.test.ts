/*
 * Takes new people from a phone number to an open store in a browser page, against a cloud that
 * can be told to lose or refuse its answers. The helpers each play one stretch of the way and
 * start on the screen where the stretch before ended, so their order matters. Between them the
 * tests reload, go back and fail requests, then read the cloud's rows to see that nothing was made
 * twice. The first test also runs a cashier's page beside the owner's, and that page waits on what
 * the owner does.
 */
import type { Locator, Page } from 'playwright-core';
import { expect, test } from 'vitest';
import { addToCart, goTo, payCash, press, sees, typePasscode } from '#tests/steps.ts';
import { useShop } from '#tests/till.ts';

const shop = useShop();

/**
 * All accounts here share it, so `reload` can unlock whichever page it is given and
 * `inviteCashier` can log in as the owner.
 */
const PASSCODE = '135790';
/**
 * The position is what "Detected: Ghana" and the city Accra come from. The width of 390 comes back
 * in `sendPapers`, as the width of a screenshot.
 */
const PHONE_IN_ACCRA = {
  viewport: { width: 390, height: 844 },
  geolocation: { latitude: 5.67, longitude: -0.166 },
  permissions: ['geolocation'],
};

/**
 * Without `exact`, a label that merely contains the name would match too, and two matches make the
 * action fail.
 */
const field = (page: Page, name: string) => page.getByLabel(name, { exact: true });
/**
 * The name may be just a part of the button's, in any case of letters, but one button alone may
 * match.
 */
const choose = (page: Page, name: string) => page.getByRole('button', { name }).click();

async function choosePasscode(page: Page): Promise<void> {
  await field(page, 'Enter passcode').fill(PASSCODE);
  await field(page, 'Confirm passcode').fill(PASSCODE);
  await press(page, 'Save passcode');
  await sees(page, 'Account created');
}

/** From the welcome screen to the choice of a path. `number` is the nine digits after +233. */
async function createAccount(page: Page, name: string, number: string): Promise<void> {
  await choose(page, 'Get Started');
  await press(page, 'Detect from my location');
  await sees(page, 'Detected: Ghana');
  await press(page, 'Continue');
  // Typed key by key, in the local form: 0205550199 here is +233205550199 where the code is looked
  // up below.
  await field(page, 'Mobile number').pressSequentially(`0${number}`);
  await press(page, 'Send code');
  // A wrong code goes first and must leave the field usable. Nothing is pressed after either
  // `fill`, so the sixth digit itself has to send the code.
  await field(page, '6-digit code').fill('000000');
  await sees(page, 'That code is not right.');
  await field(page, '6-digit code').fill(await shop.cloud.lastCode(`+233${number}`));
  // The last name is left out on purpose of the flow: `finishWizard` has to be asked for it later.
  await field(page, 'First name').fill(name);
  await page.keyboard.press('Enter');
  await choosePasscode(page);
}

/**
 * Works once the account has a passcode and the page locks itself. Before that, tests call
 * `page.reload()` directly, as no lock would appear to type into.
 */
async function reload(page: Page): Promise<void> {
  await page.reload();
  await typePasscode(page, PASSCODE);
}

async function pick(page: Page, button: Locator, name: string, mimeType: string, buffer: Buffer): Promise<void> {
  // The wait has to begin before the click. Awaiting the click first could let the file chooser
  // open unheard, and the wait would then time out.
  const [dialog] = await Promise.all([page.waitForEvent('filechooser'), button.click()]);
  await dialog.setFiles({ name, mimeType, buffer });
}

/** On her own phone. The store has lost its contact number, so she gets no further than the waiting room. */
async function inviteCashier(): Promise<Page> {
  const page = await shop.openTill('/', PHONE_IN_ACCRA);
  await createAccount(page, 'Ama', '205550288');
  await choose(page, 'Join a store I was invited to');
  await sees(page, 'Ask your manager to invite you');

  const { succeed, rows } = shop.cloud;
  // The store must be in the cloud by now, or there is no first row to take the id from.
  const storeId = (await rows('stores'))[0].id;
  // This is the owner's number, not Ama's. The invitation goes straight to the cloud under his
  // token, without touching his page.
  const { token } = await succeed('POST', '/auth/login-passcode', {
    phone: '+233205550199',
    passcode: PASSCODE,
    storeId,
  });
  const asOwner = { Authorization: `Bearer ${token}` };
  const userId = (await rows('users', { first_name: 'Ama' }))[0].id;
  await succeed('POST', `/stores/${storeId}/invitations`, { userId, role: 'cashier' }, asOwner);
  // With the number emptied, accepting is not enough to get in, which is what the "Still waiting
  // on" check below relies on.
  await succeed('PUT', `/stores/${storeId}/profile`, { phone: '' }, asOwner);

  // The invitation was made behind this page's back, so the page is loaded again to show it.
  await reload(page);
  await sees(page, 'Kofi Stores has invited you.');
  await press(page, 'Invitations');
  await press(page, 'Accept');
  await press(page, 'Join store');
  await sees(page, 'Still waiting on: store contact phone.');
  return page;
}

/** On the register or in the set-up, from the first field of a new product to its last. */
async function describeProduct(page: Page, name: string, price: string, losesPage = false): Promise<void> {
  await page.getByRole('textbox', { name: 'Product name' }).fill(name);
  await press(page, 'Next: Price');
  await page.getByRole('textbox', { name: 'Selling price' }).fill(price);
  // Gone from the document, not just hidden: the unit has to be settled before the next step is
  // pressed.
  await page.getByText('Choose a unit').waitFor({ state: 'detached' });
  await press(page, 'Next: Ways to sell');
  // Reaching this step is the sign that the save is through. A reload any sooner could lose the
  // product instead of testing that it is kept.
  await page.getByRole('radio', { name: 'One size' }).waitFor();
  // The product is saved by now, and must not have to be typed again.
  if (losesPage) await reload(page);
  await page.getByRole('radio', { name: 'One size' }).click();
  await press(page, 'Continue');
  await page.getByRole('radio', { name: 'Add stock now' }).click();
  await page.getByRole('textbox', { name: 'Quantity in stock' }).fill('20');
  await press(page, 'Save');
}

async function sendPapers(page: Page): Promise<void> {
  await field(page, 'TIN (optional)').waitFor();
  // The reload comes before anything is typed, so it tests that the page itself comes back, not a
  // half-filled form.
  await reload(page);
  await field(page, 'TIN (optional)').fill('P0012345678');
  // A locator looks the button up anew at each click, so it serves both picks even if the page
  // redraws in between.
  const upload = page.getByRole('button', { name: 'Upload' });
  // 2 × 1024 × 1024 is 2,097,152 bytes, twice the limit that the message names.
  await pick(page, upload, 'card.pdf', 'application/pdf', Buffer.alloc(2 * 1024 * 1024));
  await sees(page, 'This file is too large. Maximum allowed is 1MB.');
  // A refused file must not cost her the number already typed.
  expect(await field(page, 'TIN (optional)').inputValue()).toBe('P0012345678');
  await pick(page, upload, 'card.png', 'image/png', await page.screenshot());
  await sees(page, 'Your documents are being reviewed.');
  await press(page, 'Preview document');
  // An image has a natural width of 0 until it has loaded, hence the polling. Reaching 390 shows
  // that the picture itself came through and not just its frame.
  await expect
    .poll(() => page.getByAltText('card.png').evaluate((image: HTMLImageElement) => image.naturalWidth))
    .toBe(390);
  await press(page, 'Close preview');
}

async function chooseIcon(page: Page): Promise<void> {
  const choosePhoto = page.getByRole('button', { name: 'Choose photo' }).first();
  await pick(page, choosePhoto, 'icon.png', 'image/png', await page.screenshot());
  // A local preview with a `data:` or `blob:` source does not match, so saving waits until the
  // icon is shown from an http address.
  await page.locator('img[alt="Store icon"][src^="http"]').waitFor();
  await press(page, 'Save and continue');
}

/** What the sign-up has asked for already does not come again. */
async function finishWizard(page: Page): Promise<void> {
  // One letter is below the minimum of two, so the first Continue must be refused and the step
  // must stay open for the correction.
  await field(page, 'Last name').fill('M');
  await press(page, 'Continue');
  await sees(page, 'Last name must be at least 2 characters.');
  await field(page, 'Last name').fill('Mensah');
  await page.keyboard.press('Enter');
  await press(page, 'Add a product');
  await describeProduct(page, 'Gari 1 kg', '12');
  // The contact phone has been empty since `inviteCashier`, and the cashier's page is held up by
  // exactly that.
  await press(page, 'Use my own number');
  await press(page, 'Continue');
  await press(page, 'Start selling');
}

test('from a phone number to the first sale, through reloads, Back and a lost answer', async () => {
  await shop.cloud.reset({ seed: 'empty' });
  const page = await shop.openTill('/', PHONE_IN_ACCRA);
  await createAccount(page, 'Kofi', '205550199');

  // The cloud has no passcode yet: no lock may stand in the way, and it is asked for again.
  await page.reload();
  await choosePasscode(page);
  await choose(page, 'Create a new store');
  await choose(page, 'Business store');

  await field(page, 'Store name').waitFor();
  await reload(page);
  await field(page, 'Store name').fill('Kofi Stores');
  await press(page, 'Use my location');
  await sees(page, 'Location captured · Ghana');
  // The rule stays in force until `clearRules`, so repeated attempts lose their answer too. The
  // page cannot know whether its store was made.
  await shop.cloud.addRule({ when: { method: 'POST', path: '/stores' }, times: 0, do: { drop: 'after' } });
  await press(page, 'Create store');
  await sees(page, 'Store Creation Failed');
  await shop.cloud.clearRules();
  await press(page, 'OK');
  await press(page, 'Create store');
  await page.waitForURL('/business-verification');

  // `toMatchObject` holds an array to its length, so this also shows that pressing "Create store"
  // twice left one store.
  expect(await shop.cloud.rows('stores')).toMatchObject([{ name: 'Kofi Stores', city: 'Accra' }]);

  // The store is not on the device yet, so Back leads to the business and not into an empty till.
  await page.goBack();
  await page.waitForURL('/merchant');
  await page.goForward();
  await sendPapers(page);
  await press(page, 'Continue setup');
  await page.waitForURL('/store-branding');
  await reload(page);
  await chooseIcon(page);
  await page.getByRole('radio').first().click();
  await press(page, 'Standalone');
  await press(page, 'Save and continue');

  await page.getByLabel('I will remember').check();
  await press(page, 'Go to my business');
  await page.getByRole('button', { name: 'Open outlet Kofi Stores' }).waitFor();
  // Has to come before `inviteCashier`, which adds Ama as a second user.
  expect(await shop.cloud.rows('users')).toHaveLength(1);

  // Placed before `finishWizard`, so that the cashier is already waiting when the owner completes
  // the set-up.
  const cashier = await inviteCashier();
  await choose(page, 'Open outlet Kofi Stores');
  await finishWizard(page);
  await addToCart(page, 'Gari 1 kg');
  await choose(page, 'Open cart');
  await payCash(page);
  // One Gari at 12 is 1200 cents. The sale reaches the cloud some time after the payment, so the
  // rows are polled.
  await expect.poll(() => shop.cloud.rows('transactions')).toMatchObject([{ total_cents: 1200 }]);
  expect(await shop.cloud.rows('merchants')).toMatchObject([{ tin: 'P0012345678', kyc_status: 'pending' }]);

  // Nobody has touched this page since it said it was waiting. It must let her in and show the new
  // product without a reload.
  await cashier.getByRole('button', { name: 'Add Gari 1 kg' }).first().waitFor();
});

test('when the passcode cannot be set up for a new store, only that is tried again', async () => {
  const page = await shop.openTill('/', PHONE_IN_ACCRA);
  await createAccount(page, 'Kofi', '205550199');
  await choose(page, 'Create a new store');
  await choose(page, 'Personal store');
  await field(page, 'Store name').fill('Kofi Stores');
  await press(page, 'Use my location');
  await sees(page, 'Location captured · Ghana');
  // Creating the store still works and just the login calls get a 503, which splits the two halves
  // of "Create store".
  await shop.cloud.addRule({ when: { path: '/auth/login*' }, times: 0, do: { status: 503 } });
  await press(page, 'Create store');
  await sees(page, 'Kofi Stores is created');
  await shop.cloud.clearRules();
  await press(page, 'Try again');
  await page.waitForURL('/business-verification');
  // If "Try again" repeated the creation as well, a second row of that name would be here.
  expect(await shop.cloud.rows('stores', { name: 'Kofi Stores' })).toHaveLength(1);
});

test('a shop at no address that a map knows opens, and sells three goods of its own', async () => {
  await shop.cloud.reset({ seed: 'empty' });
  // Just the viewport is taken over, without position or permission, so the country has to be
  // picked by hand.
  const page = await shop.openTill('/', { viewport: PHONE_IN_ACCRA.viewport });
  await choose(page, 'Get Started');
  await page.getByLabel('Country').click();
  await page.getByRole('option', { name: 'Ghana' }).click();
  await press(page, 'Continue');
  await field(page, 'Mobile number').pressSequentially('0244444440');
  await press(page, 'Send code');
  // The phone drops the page while its owner looks up the code.
  await field(page, '6-digit code').waitFor();
  await page.reload();
  await field(page, '6-digit code').fill(await shop.cloud.lastCode('+233244444440'));
  // The wait proves that the code was accepted before the page is reloaded.
  await field(page, 'First name').waitFor();
  // The code is used up, and the proof of the number outlives the page.
  await page.reload();
  await field(page, 'First name').fill('Aimé');
  await field(page, 'Last name').fill('Koné');
  await page.keyboard.press('Enter');
  await choosePasscode(page);
  await choose(page, 'Create a new store');
  await choose(page, 'Business store');

  // Ends at the press without waiting for an outcome, as its two calls expect different ones: a
  // failure, then a question about the nearest town.
  const fill = async (name: string, town: string) => {
    await field(page, 'Store name').fill(name);
    await field(page, 'Address').fill('Container opposite Total, Old Market');
    await field(page, 'Town/Area').fill(town);
    await press(page, 'Create store');
  };
  await shop.cloud.addRule({ when: { method: 'POST', path: '/stores' }, times: 0, do: { drop: 'after' } });
  await fill('Aime Venture', 'Kasoa');
  await sees(page, 'Store Creation Failed');
  await shop.cloud.clearRules();
  await reload(page);
  // Name and town differ from the attempt whose answer was lost. The check at the end allows one
  // store, under this name.
  await fill('Aimé Ventures', 'Roman Junction');
  await page.getByLabel('Nearest town').click();
  // Kasoa lends its position, latitude 5.53, while the city stays "Roman Junction" as typed.
  await page.getByRole('option', { name: 'Kasoa' }).click();
  await press(page, 'Create store');
  await page.waitForURL('/business-verification');
  await press(page, 'Continue setup');
  await press(page, 'Skip for now');
  await page.getByRole('radio').first().click();
  await press(page, 'Standalone');
  await press(page, 'Save and continue');
  await page.getByLabel('I will remember').check();
  await press(page, 'Start selling');
  for (const [name, price] of [
    ['Gari 1 kg', '12'],
    ['Shito', '25'],
    ['Sobolo', '8'],
  ] as const) {
    await goTo(page, '/store');
    if (name === 'Gari 1 kg') await press(page, 'Add a product');
    else await goTo(page, '/product/create');
    await describeProduct(page, name, price, name === 'Shito');
    // Leaving the form shows that the save is done. Going to `/store` at once could cut it off.
    await page.waitForURL((url) => url.pathname !== '/product/create');
  }
  await goTo(page, '/store');
  for (const name of ['Gari 1 kg', 'Shito', 'Sobolo']) await addToCart(page, name);
  await choose(page, 'Open cart');
  await payCash(page);
  // 1200 + 2500 + 800 = 4500 cents, one of each product.
  await expect.poll(() => shop.cloud.rows('transactions')).toMatchObject([{ total_cents: 4500 }]);

  await goTo(page, '/store-setup');
  await sees(page, 'Add New Store');
  expect(await shop.cloud.rows('stores')).toMatchObject([
    { name: 'Aimé Ventures', city: 'Roman Junction', latitude: 5.53 },
  ]);
});
