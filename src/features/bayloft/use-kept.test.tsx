// @vitest-environment happy-dom
import { act } from 'react';
import { createRoot } from 'react-dom/client';
import { expect, test, vi } from 'vitest';
import { useAuthStore } from '#stores/auth-store.ts';
import { useKept } from './use-kept.ts';

vi.stubGlobal('IS_REACT_ACT_ENVIRONMENT', true);

/**
 * It stands outside the component so that each render passes the same array. While nothing is
 * kept, `useKept` returns `initial` itself, and it tells an emptied paper by identity.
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
  // Taken before a line is typed: the later write puts the storage back to this, as a tab that has
  // saved the paper would.
  const asOpened = localStorage.getItem('pos-stock-papers');
  act(() => {
    type('rice');
    type('milk');
  });
  const seen = [page.textContent];
  for (const id of ['ama', 'kofi']) {
    signIn(id);
    seen.push(page.textContent);
  }
  // A browser sends no `storage` event to the window that did the writing, so the next step
  // dispatches it by hand.
  localStorage.setItem('pos-stock-papers', asOpened ?? '{"state":{}}');
  await act(async () => void dispatchEvent(new StorageEvent('storage', { key: 'pos-stock-papers' })));
  expect([...seen, page.textContent]).toEqual(['rice,milk', '', 'rice,milk', '']);
});
