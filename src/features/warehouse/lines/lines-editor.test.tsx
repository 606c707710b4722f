// @vitest-environment happy-dom
import { act, useState } from 'react';
import { createRoot } from 'react-dom/client';
import { expect, onTestFinished, test, vi } from 'vitest';
import type { FormProduct } from '#services/warehouse/form-lines.ts';
import type { ReceiveLine } from '#services/warehouse/receive-entry.ts';
import { LinesEditor } from './lines-editor.tsx';

vi.stubGlobal('IS_REACT_ACT_ENVIRONMENT', true);

const RICE = { id: 'rice', name: 'Rice', barcode: '6001234567890' } as FormProduct;
const BLANK = { product: null, qty: '', cost: '', uomId: '', uomList: [] };

const units = Promise.withResolvers<Partial<ReceiveLine>>();
const shown = {} as { line: ReceiveLine; change(fields: Partial<ReceiveLine>): void };

function Form() {
  const [lines, setLines] = useState<ReceiveLine[]>([]);
  return (
    <LinesEditor<ReceiveLine>
      {...{ lines, setLines, captions: [], widths: '', placeholder: '', disabled: false }}
      products={[RICE]}
      blank={BLANK}
      lineOf={() => units.promise}
      notFound={String}
      hintOf={() => null}
      cells={(line, change) => {
        Object.assign(shown, { line, change });
        return <input name="count" />;
      }}
    />
  );
}

test('a scanned line takes the keys at once, and keeps what was typed when its units arrive late', async () => {
  const root = createRoot(document.body.appendChild(document.createElement('div')));
  await act(async () => root.render(<Form />));
  onTestFinished(() => act(async () => root.unmount()));

  const keys = [...'6001234567890', 'Enter'].map((key) =>
    Object.defineProperty(new KeyboardEvent('keydown', { key, bubbles: true }), 'timeStamp', { value: 1000 }),
  );
  await act(async () => {
    for (const key of keys) document.body.dispatchEvent(key);
  });
  expect(document.activeElement?.getAttribute('name')).toBe('count');

  await act(async () => shown.change({ qty: '4', cost: '99.5' }));
  await act(async () => units.resolve({ product: RICE, uomId: 'bag', cost: '80.00' }));
  expect(shown.line).toMatchObject({ product: RICE, qty: '4', cost: '99.5', uomId: 'bag' });
});
