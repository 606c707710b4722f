// @vitest-environment happy-dom
import { act } from 'react';
import { createRoot } from 'react-dom/client';
import { expect, test, vi } from 'vitest';
import { VirtualList } from './virtual-list.tsx';

vi.stubGlobal('IS_REACT_ACT_ENVIRONMENT', true);

test('more is asked for once for each end, also where another filter brings as many rows', async () => {
  const root = createRoot(document.createElement('div'));
  const loadMore = vi.fn();
  const asked = [];
  // Both four-row lists have the same count, so only the last row's id, d against z, tells their
  // ends apart. The second "ab" is a new array with the same end, and asks for nothing.
  for (const ids of ['', 'ab', 'ab', 'abcd', 'wxyz']) {
    const rows = [...ids].map((id) => ({ id }));
    await act(async () => root.render(<VirtualList rows={rows} renderRow={({ id }) => id} onEndReached={loadMore} />));
    asked.push(loadMore.mock.calls.length);
  }
  expect(asked).toEqual([0, 1, 1, 2, 3]);
});
