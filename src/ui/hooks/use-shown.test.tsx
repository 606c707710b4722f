// @vitest-environment happy-dom
import { Activity, act, StrictMode } from 'react';
import { createRoot } from 'react-dom/client';
import { expect, test, vi } from 'vitest';
import { useOnShownAgain, usePageActive } from './use-shown.ts';

// Tells React that `act` is in use here; without it React warns about the environment.
vi.stubGlobal('IS_REACT_ACT_ENVIRONMENT', true);

const cameBack = vi.fn();
function Screen() {
  useOnShownAgain(() => cameBack());
  return <p>{String(usePageActive())}</p>;
}

test('a screen learns that one came back to it, and is not active in between', async () => {
  const page = document.createElement('div');
  const root = createRoot(page);
  const seen = [];
  // The second 'visible' is a mere redraw and must not count as coming back. Nor may the first
  // showing, although StrictMode runs its effects twice.
  for (const mode of ['visible', 'visible', 'hidden', 'visible', 'hidden', 'visible'] as const) {
    await act(async () =>
      root.render(
        <StrictMode>
          <Activity mode={mode}>
            <Screen />
          </Activity>
        </StrictMode>,
      ),
    );
    // The hidden screen stays in the page, so its text can still be read as "false".
    seen.push(`${page.textContent} ${cameBack.mock.calls.length}`);
  }
  expect(seen).toEqual(['true 0', 'true 0', 'false 0', 'true 1', 'false 1', 'true 2']);
});
