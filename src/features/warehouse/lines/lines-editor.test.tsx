// @vitest-environment happy-dom
import { act, useState } from 'react';
import { createRoot } from 'react-dom/client';
import { expect, onTestFinished, test, vi } from 'vitest';
import type { FormProduct } from '#services/warehouse/form-lines.ts';
import type { ReceiveLine } from '#services/warehouse/receive-entry.ts';
import { LinesEditor } from './lines-editor.tsx';

// React expects this flag where `act` is used and warns without it.
vi.stubGlobal('IS_REACT_ACT_ENVIRONMENT', true);

const RICE = { id: 'rice', name: 'Rice', barcode: '6001234567890' } as FormProduct;
// A scanner may leave out the zero.
const MILK = { id: 'milk', name: 'Milk', barcode: '0036000291452' } as FormProduct;
/**
 * What a new line starts from. The editor also compares with it to tell which fields are still
 * untouched.
 */
const BLANK = { product: null, qty: null, cost: null, uomId: '', uomList: [] };

/**
 * Held open so that a test decides when the units arrive. Both tests share it: once the first has
 * resolved it, a line of the second is given RICE's fields too, yet keeps its own product, because
 * that is no longer blank.
 */
const units = Promise.withResolvers<Partial<ReceiveLine>>();
/**
 * The way from the tests into the form: each rendering of a line puts its latest state and its
 * `change` here.
 */
const shown = {} as { line: ReceiveLine; change(fields: Partial<ReceiveLine>): void };

function Form() {
  const [lines, setLines] = useState<ReceiveLine[]>([]);
  const [waybill, setWaybill] = useState('');
  return (
    <>
      <input name="waybill" data-wants-codes value={waybill} onChange={(event) => setWaybill(event.target.value)} />
      <LinesEditor<ReceiveLine>
        lines={lines}
        setLines={setLines}
        captions={[]}
        widths={''}
        placeholder={''}
        disabled={false}
        products={[RICE, MILK]}
        blank={BLANK}
        lineOf={() => units.promise}
        notFound={String}
        hintOf={() => null}
        cells={(line, change) => {
          Object.assign(shown, { line, change });
          // Stands in for the quantity box; being the line's first input, it is the one that
          // should get the focus.
          return <input name="count" />;
        }}
      />
    </>
  );
}

async function show(): Promise<void> {
  const root = createRoot(document.body.appendChild(document.createElement('div')));
  await act(async () => root.render(<Form />));
  // Clears the form away after each test, so that the next one finds only its own fields in the
  // document.
  onTestFinished(() => act(async () => root.unmount()));
}

/** As the browser does it: what no listener swallows is typed into the field. */
async function scan(code: string, target: HTMLElement = document.body, at = 1000): Promise<void> {
  // React keeps its own setter on the input to track the value. Writing through the prototype's
  // goes past that, so the 'input' event counts as a change and onChange runs.
  const setValue = Object.getOwnPropertyDescriptor(HTMLInputElement.prototype, 'value')?.set;
  for (const key of [...code, 'Enter']) {
    const press = new KeyboardEvent('keydown', { key, bubbles: true, cancelable: true });
    // All keys of one scan bear the same time, as if there were no pause between them, which no
    // hand could type. `timeStamp` is read-only, so it has to be defined anew.
    Object.defineProperty(press, 'timeStamp', { value: at });
    await act(async () => {
      // dispatchEvent returns false once a listener has prevented the default; the key is then not
      // typed, just as in a browser.
      if (!target.dispatchEvent(press) || key === 'Enter' || !(target instanceof HTMLInputElement)) return;
      target.dispatchEvent(new Event('beforeinput', { bubbles: true }));
      setValue?.call(target, target.value + key);
      target.dispatchEvent(new Event('input', { bubbles: true }));
    });
  }
}

test('a scanned line takes the keys at once, and keeps what was typed when its units arrive late', async () => {
  await show();
  await scan('6001234567890');
  // The units are still pending here, so the focus did not wait for them.
  expect(document.activeElement?.getAttribute('name')).toBe('count');

  await act(async () => shown.change({ qty: 4, cost: 9950 }));
  await act(async () => units.resolve({ product: RICE, uomId: 'bag', cost: 8000 }));
  // The late cost of 8000 gives way to the typed 9950, while `uomId` was still blank and takes
  // 'bag'.
  expect(shown.line).toMatchObject({ product: RICE, qty: 4, cost: 9950, uomId: 'bag' });
});

test('goods scanned into the waybill become a line and leave it as it was; its own barcode is typed', async () => {
  await show();
  const waybill = document.querySelector<HTMLInputElement>('[name=waybill]')!;
  await scan('WB-77810042', waybill, 2000);
  // No product bears this code, so it stays in the field and no line appears.
  expect([waybill.value, document.querySelector('[name=count]')]).toEqual(['WB-77810042', null]);
  await scan('036000291452', waybill, 3000);
  // The second code belongs to MILK, so nothing of it may remain behind the first.
  expect(waybill.value).toBe('WB-77810042');
  expect(shown.line.product).toBe(MILK);
});
