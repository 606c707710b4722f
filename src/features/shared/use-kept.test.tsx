// @vitest-environment happy-dom
import { act, useEffect, useState } from 'react';
import { createRoot } from 'react-dom/client';
import { expect, test, vi } from 'vitest';
import { useAddress } from '#platform/navigation.ts';
import { useAuthStore } from '#state/auth-store.ts';
import { useHeld, useHeldForm, useKept } from './use-kept.ts';

vi.stubGlobal('IS_REACT_ACT_ENVIRONMENT', true);

/**
 * One array for all draws, since `useKept` knows an untouched paper by identity with `initial`,
 * not by content.
 */
const NOTHING: readonly string[] = [];
let type: (line: string) => void;
function Paper() {
  const [lines, setLines] = useKept('receive', NOTHING);
  type = (line) => setLines((lines) => [...lines, line]);
  return lines.join();
}

test('a paper is shown to its owner only, and goes when another tab has saved it', async () => {
  const page = document.createElement('div');
  const signIn = (id: string) =>
    act(() => useAuthStore.setState({ user: { id, username: id }, currentStoreId: 'adum' }));
  signIn('kofi');
  act(() => createRoot(page).render(<Paper />));
  // The storage from before anything was typed, put back later as if another tab had saved it.
  const asOpened = localStorage.getItem('pos-stock-papers');
  // Both lines are typed before the next draw. The second still finds the first, because the
  // updater gets the store's current value and not the drawn one.
  act(() => {
    type('rice');
    type('milk');
  });
  const seen = [page.textContent];
  for (const id of ['ama', 'kofi']) {
    signIn(id);
    seen.push(page.textContent);
  }
  localStorage.setItem('pos-stock-papers', asOpened ?? '{"state":{}}');
  // A browser fires `storage` only in other tabs, so the test sends it by hand to make the store
  // read again.
  await act(async () => void dispatchEvent(new StorageEvent('storage', { key: 'pos-stock-papers' })));
  expect([...seen, page.textContent]).toEqual(['rice,milk', '', 'rice,milk', '']);
});

let form: ReturnType<typeof useHeldForm<{ name: string; phone: string }>>;
function Form() {
  form = useHeldForm('warehouse', { initial: { name: '', phone: '' }, onSubmit() {} });
  return form.values.name;
}

/** As a start that draws the page twice, and at once another one. */
function DrawnTwice() {
  // Counts 2, 1, 0: the form is drawn for the first two and unmounted at the third, without the
  // address changing, so what was kept has to survive.
  const [left, setLeft] = useState(2);
  useEffect(() => setLeft(Math.max(0, left - 1)), [left]);
  return left > 0 && <Form />;
}

test('a half-typed form comes back after a reload, where the page is drawn before its user is known', async () => {
  const open = (page = <Form />) => act(() => createRoot(document.createElement('div')).render(page));
  const signIn = (user: { id: string; username: string } | null) => act(() => useAuthStore.setState({ user }));
  const kofi = { id: 'kofi', username: 'kofi' };
  signIn(kofi);
  open();
  act(() => form.set({ name: 'Kejetia' }));
  // Remembered to prove that the reopened form continues the same entry instead of starting one
  // with equal text.
  const { entryId } = form;

  open(<DrawnTwice />);
  // With no user the key ends in `undefined` and holds nothing. Signing in changes the key, and
  // only then can the form find what Kofi typed.
  signIn(null);
  open();
  signIn(kofi);
  expect([form.values.name, form.entryId, form.dirty]).toEqual(['Kejetia', entryId, true]);
});

let write: (text: string) => void;
function Page() {
  const [text, setText] = useHeld('units', '');
  write = setText;
  return text;
}

test('what was typed on a page outlasts its being drawn anew, and goes when it is left', () => {
  // Each entry is the address after typing. Round 1 moves to `/units`, so its text is dropped;
  // round 2 stays there, so round 3 opens with `half`; round 3 moves to `/catalogue`, so round 4
  // opens empty.
  const seen = ['/units', '/units', '/catalogue', '/units'].map((next) => {
    const page = document.createElement('div');
    const root = createRoot(page);
    act(() => root.render(<Page />));
    const text = page.textContent;
    act(() => write('half'));
    // Set before the unmount, because the cleanup compares this address with the one at mounting
    // to tell leaving from redrawing.
    useAddress.setState({ pathname: next });
    act(() => root.unmount());
    return text;
  });
  expect(seen).toEqual(['', '', 'half', '']);
});
