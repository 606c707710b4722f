import type { Page } from 'playwright-core';
import { expect, test } from 'vitest';
import { loadIntoKit, useKitPage } from '#tests/kit-page.ts';

const kit = useKitPage();

async function open(): Promise<Page> {
  const page = await kit.open('only=none');
  await loadIntoKit(page, 'device-dialogs');
  return page;
}

const press = (page: Page, name: string) => page.getByRole('button', { name }).click();

/** A camera that films a red wall; `streams` keeps every stream that it handed out. */
const CAMERA = `window.streams = [];
  navigator.mediaDevices.getUserMedia = async () => {
    const wall = Object.assign(document.createElement('canvas'), { width: 320, height: 240 });
    const paint = Object.assign(wall.getContext('2d'), { fillStyle: 'red' });
    setInterval(() => paint.fillRect(0, 0, 320, 240), 30);
    streams.push(wall.captureStream());
    return streams.at(-1);
  }; 0`;

test('the camera answers the latest request with a photo, and is off afterwards', async () => {
  const page = await open();
  // The script ends in `; 0` because Playwright calls a function that an evaluated string yields,
  // and the last assignment would yield one.
  await page.evaluate(CAMERA);
  // `void` keeps evaluate from waiting for the photos, which can't come before the button is
  // pressed. The second request replaces the first, which is answered with null.
  await page.evaluate('void (window.photos = Promise.all([app.pickImageFromCamera(), app.pickImageFromCamera()]))');
  await press(page, 'Take photo');
  const [replaced, photo] = await page.evaluate<[null, string]>('photos');
  expect(replaced).toBeNull();
  // Fetching and decoding the address proves that it holds a real picture: 320 is the width of the
  // filmed canvas.
  const taken = await page.evaluate(async (url) => {
    const file = await (await fetch(url)).blob();
    return [file.type, (await createImageBitmap(file)).width];
  }, photo);
  expect(taken).toEqual(['image/jpeg', 320]);
  // Looks at every stream handed out, so one left running by the replaced request would fail the
  // test too.
  await expect.poll(() => page.evaluate('streams.some((stream) => stream.active)')).toBe(false);
});

test('a large cut-out picture becomes a JPEG under the cap, on white', async () => {
  const page = await open();
  // The left half of the canvas stays transparent and the right half is noise, which PNG can
  // hardly shrink, so the original is over 400 KB. 2000 by 1000 must come back as 1200 by 600, the
  // same proportions. The result is drawn over the same canvas, and its corner, transparent
  // before, must read 255: a JPEG has no transparency, and a black ground would give 0.
  const prepared = await page.evaluate<Record<string, unknown>>(`(async () => {
    const canvas = new OffscreenCanvas(2000, 1000);
    const paint = canvas.getContext('2d');
    const noise = paint.createImageData(1000, 1000);
    noise.data.forEach((_, at) => (noise.data[at] = Math.random() * 256));
    paint.putImageData(noise, 1000, 0);
    const original = await canvas.convertToBlob();
    const file = await (await fetch((await app.optimiseImageAsset(URL.createObjectURL(original))).uri)).blob();
    const picture = await createImageBitmap(file);
    paint.drawImage(picture, 0, 0);
    const fits = [original, file].map(({ size }) => size <= 400 * 1024);
    return { fits, type: file.type, shape: [picture.width, picture.height], corner: paint.getImageData(0, 0, 1, 1).data[0] };
  })()`);
  expect(prepared).toEqual({ fits: [false, true], type: 'image/jpeg', shape: [1200, 600], corner: 255 });
});

test('a refused camera says so and offers a picture file', async () => {
  const page = await open();
  await page.evaluate(
    "navigator.mediaDevices.getUserMedia = () => Promise.reject(new DOMException('', 'NotAllowedError')); 0",
  );
  // Not awaited yet, since the answer waits for the file. The text 'rice' is no real picture, so
  // getting it back shows that a chosen file arrives byte for byte.
  const photo = page.evaluate('app.pickImageFromCamera().then(fetch).then((file) => file.text())');
  await page.getByText('Camera access needed').waitFor();
  // Listening starts before the press, or the chooser could open unnoticed.
  const chooser = page.waitForEvent('filechooser');
  await press(page, 'Choose a picture instead');
  await (await chooser).setFiles({ name: 'rice.png', mimeType: 'image/png', buffer: Buffer.from('rice') });
  expect(await photo).toBe('rice');
  expect(await page.locator('input[type=file]').count()).toBe(0);
});

test('the quit dialog tells the host that it is up; Escape stays and only its button quits', async () => {
  const page = await open();
  await page.evaluate(
    'window.told = 0; desktopHostAPI = { isDesktopHost: true, notifyCloseGuardReady: async () => told++ }',
  );
  // Hands back the open promise; awaiting it before the dialog is answered would hang the test.
  const ask = () =>
    page.evaluate(`app.useDesktopHostQuitConfirmStore.getState().open({
      reasons: app.buildQuitConfirmReasons({ salePending: true, waiting: 12, attention: 1 }),
    })`);

  const first = ask();
  await page.getByRole('alertdialog', { name: 'Quit Tavo POS?' }).getByText('12 items waiting to sync').waitFor();
  await page.keyboard.press('Escape');
  expect(await first).toBe(false);
  const second = ask();
  await press(page, 'Quit anyway');
  // Two, as the host is told at each opening, also after an earlier one was dismissed.
  expect([await second, await page.evaluate('told')]).toEqual([true, 2]);
});

test('a tab that does not sync says so until it takes over', async () => {
  const page = await open();
  // Plays the other tab by holding both locks before the app asks for them. The two callbacks
  // share one promise through `??=`, so a single resolve() frees both.
  await page.evaluate(`for (const role of ['visible', 'primary']) {
    navigator.locks.request('vuno-pos-' + role + '-instance', () => (window.otherTab ??= Promise.withResolvers()).promise);
  }; app.initializeSingleInstance()`);
  const notice = page.getByRole('alert').getByText('Tavo POS is open in another tab.');
  await notice.waitFor();
  await page.evaluate('otherTab.resolve()');
  await notice.waitFor({ state: 'detached' });
});
