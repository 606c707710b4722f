// @vitest-environment happy-dom
import { act, useState } from 'react';
import { createRoot } from 'react-dom/client';
import { expect, test, vi } from 'vitest';
import { useNextEntry } from './use-next-entry.ts';

vi.stubGlobal('IS_REACT_ACT_ENVIRONMENT', true);

/**
 * Each render of Form writes its latest values here, so the test reads the hook's id and the typed
 * text without any markup.
 */
let form: { id: string; typed: string; list(rows: { id: string }[]): void };
function Form() {
  const [rows, list] = useState<{ id: string }[]>([]);
  const [typed, setTyped] = useState('Kitchen');
  const [id] = useNextEntry(rows, () => setTyped(''));
  form = { id, typed, list };
  return null;
}

test('what the list shows after a lost answer is not renamed by the next entry', () => {
  act(() => createRoot(document.createElement('div')).render(<Form />));
  const { id } = form;
  // A row with another id leaves the entry alone. Only when the form's own id is listed does it
  // draw a new id and empty the text.
  act(() => form.list([{ id: 'of a colleague' }]));
  expect(form).toMatchObject({ id, typed: 'Kitchen' });
  act(() => form.list([{ id }]));
  expect(form.id).not.toBe(id);
  expect(form.typed).toBe('');
});
