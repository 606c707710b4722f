import type { Page } from 'playwright-core';

/** A headless browser shows every tab, so the page is told what a real one would tell it. */
export const setVisible = (tab: Page, visible: boolean): Promise<void> =>
  tab.evaluate(
    (value) => {
      Object.defineProperty(document, 'visibilityState', { value, configurable: true });
      document.dispatchEvent(new Event('visibilitychange'));
    },
    visible ? 'visible' : 'hidden',
  );
