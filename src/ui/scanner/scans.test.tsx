// @vitest-environment happy-dom
import { act, useState } from 'react';
import { createRoot } from 'react-dom/client';
import { expect, onTestFinished, test, vi } from 'vitest';
import { answerActionSheet, registerActionSheet } from '#platform/alerts.ts';
import { platformHooks } from '#platform/hooks.ts';
import { useToastStore } from '#platform/toast.ts';
import { PasscodeField } from '../fields/passcode.tsx';
import { SearchField } from '../fields/search-field.tsx';
import { TextField } from '../fields/text-field.tsx';

vi.stubGlobal('IS_REACT_ACT_ENVIRONMENT', true);

/**
 * `Page` writes the passcode here at each render and adds a try at each `onComplete`. Nothing
 * empties it between tests.
 */
const shown = { passcode: '', tries: [] as string[] };

/**
 * The starting texts show whether a scan was taken back, replaced what stood there or was added to
 * it. `data-money` can bring up the question of amount or barcode, `data-wants-codes` keeps a code
 * in the field, and `find` has neither.
 */
function Page() {
  const [texts, setTexts] = useState({ amount: '12', barcode: '1', search: 'rice', find: '' });
  const [passcode, setPasscode] = useState('');
  shown.passcode = passcode;
  const field = (name: keyof typeof texts) => ({
    name,
    value: texts[name],
    onChange: (text: string) => setTexts((all) => ({ ...all, [name]: text })),
  });
  return (
    <>
      <TextField label="Amount" data-money {...field('amount')} />
      <TextField label="Barcode" data-wants-codes {...field('barcode')} />
      <SearchField data-wants-codes {...field('search')} />
      <SearchField {...field('find')} />
      <PasscodeField value={passcode} onChange={setPasscode} onComplete={(digits) => shown.tries.push(digits)} />
    </>
  );
}

/**
 * Time of the next key. All tests share it, as they share the reader, so it must only move
 * forward. The second added before each run is far over the default gap of 80 ms and keeps two
 * runs apart.
 */
let at = 1000;

/** Types as a browser does: what no listener keeps back goes into the field. Answers whether the Enter came through. */
async function type(text: string, gapMs: number, name?: string, ends = ['Enter']): Promise<boolean> {
  // Without a name nothing matches, and the keys go to the body as if no field had the focus.
  const field = document.querySelector<HTMLInputElement>(`[name=${name}]`);
  const setValue = Object.getOwnPropertyDescriptor(HTMLInputElement.prototype, 'value')?.set;
  let passed = false;
  at += 1000;
  for (const key of [...text, ...ends]) {
    const press = new KeyboardEvent('keydown', { key, bubbles: true, cancelable: true });
    // Events have a read-only `timeStamp`, so an own property covers it. Gaps are measured by it,
    // and no test has to wait for them.
    Object.defineProperty(press, 'timeStamp', { value: at });
    at += gapMs;
    await act(async () => {
      passed = (field ?? document.body).dispatchEvent(press);
      if (!passed || !field || key.length > 1) return;
      // Has to come before the value changes: the text to restore after a scan is noted at this
      // event.
      field.dispatchEvent(new Event('beforeinput', { bubbles: true }));
      setValue?.call(field, field.value + key);
      field.dispatchEvent(new Event('input', { bubbles: true }));
    });
  }
  return passed;
}

async function show(): Promise<void> {
  const root = createRoot(document.body.appendChild(document.createElement('div')));
  await act(async () => root.render(<Page />));
  onTestFinished(() => act(async () => root.unmount()));
  useToastStore.getState().hide();
}

// `1234` at 10 ms averages 40 / 4 = 10 ms a key, within the 25 ms of a scanner; at 60 ms it counts
// as typed. The name is long enough for a scan but has no digit. At 150 ms each key starts a new
// run.
test.each([
  ['6030017001466', 10, 'amount', '12', false],
  ['1234', 10, 'amount', '12', false],
  ['1234', 60, 'amount', '121234', true],
  ['Kofi Mensah', 60, 'amount', '12Kofi Mensah', true],
  ['6030017001466', 150, 'amount', '126030017001466', true],
  ['6030017001466', 10, 'barcode', '6030017001466', false],
  ['6030017001466', 10, 'search', '6030017001466', false],
])('%s, a key each %d ms, leaves "%s" at %s', async (text, gapMs, name, left, enterCounts) => {
  await show();
  expect(await type(text, gapMs, name)).toBe(enterCounts);
  expect(document.querySelector<HTMLInputElement>(`[name=${name}]`)?.value).toBe(left);
  expect(useToastStore.getState().visible).toBe(left === '12');
});

test('a scan is no passcode and no try, with or without its Enter; quick fingers are one', async () => {
  await show();
  vi.useFakeTimers();
  onTestFinished(() => void vi.useRealTimers());
  const settle = () => act(async () => vi.advanceTimersByTime(200));
  for (const code of ['6030017001466', '603001', '60300']) {
    await type(code, 10);
    await settle();
    expect([shown.passcode, shown.tries]).toEqual(['', []]);
  }
  // 90 ms is over the 80 ms gap, so no run grows past one key and no digit is held back.
  await type('468024', 90);
  await settle();
  expect(shown.tries).toEqual(['468024']);
});

const OWN_GOODS = new Map([
  ['12345', 'Milk'],
  ['54321', 'Sugar'],
  ['60300177', 'Matches'],
]);
const textIn = (name: string) => document.querySelector<HTMLInputElement>(`[name=${name}]`)?.value;

// Five characters at 45 ms are too few and too slow to be a scan by themselves, but `12345` is the
// code of goods and stands in a money field. So Enter is held back until the question is answered.
test.each([
  ['A barcode', '12'],
  ['An amount', '1212345'],
])("a slow scanner's short code completes nothing: the answer %s leaves %s", async (answer, left) => {
  platformHooks.hang({ goodsWithCode: (code) => OWN_GOODS.get(code) ?? null });
  const asked: string[] = [];
  onTestFinished(
    registerActionSheet((request) => {
      if (!request) return;
      asked.push(request.message);
      answerActionSheet(request.buttons.find(({ text }) => text === answer));
    }),
  );
  await show();
  expect(await type('12345', 45, 'amount')).toBe(false);
  await vi.waitFor(() => act(async () => expect(textIn('amount')).toBe(left)));
  expect(asked).toEqual([expect.stringContaining('Milk')]);
  expect(await type('', 45, 'amount')).toBe(true);
  expect(await type('5000', 45, 'amount')).toBe(true);
});

test("the shop's own short codes are told from amounts and from each other without an end key", async () => {
  platformHooks.hang({ goodsWithCode: (code) => OWN_GOODS.get(code) ?? null });
  await show();
  expect(await type('60300177', 45, 'amount', ['Tab'])).toBe(false);
  expect(textIn('amount')).toBe('12');
  // What was taken for a scan is not asked about by the Enter after it.
  expect(await type('', 45, 'amount')).toBe(true);
  await type('12345', 45, 'find', []);
  // The field holds just the known `12345` when this run starts. Its third key first cuts
  // `1234554` down to `54`, then lands itself, which leads to `54321`.
  await type('54321', 45, 'find', []);
  expect(textIn('find')).toBe('54321');
});
