import type { Page } from 'playwright-core';

/**
 * In the page: follows every control from frame to frame, once the page has drawn what it has by itself. Returns those
 * that moved although nobody touched anything.
 */
async function followControls({ quietMs, watchMs }: { quietMs: number; watchMs: number }): Promise<string[]> {
  const nextFrame = () => new Promise((resolve) => requestAnimationFrame(resolve));
  let changedAt = performance.now();
  const observer = new MutationObserver(() => (changedAt = performance.now()));
  observer.observe(document.body, { subtree: true, childList: true });
  while (performance.now() - changedAt < quietMs) await nextFrame();
  observer.disconnect();

  /** One that was only just drawn may still find its place. */
  const DRAWN_MS = 100;
  /** A finger that aims at a control still hits it. */
  const HARMLESS_PX = 12;
  const places = new Map<Element, { x: number; y: number; since: number }>();
  const moved = new Map<Element, string>();
  for (const end = performance.now() + watchMs; performance.now() < end; await nextFrame()) {
    for (const control of document.querySelectorAll('button, a[href], input, select, textarea, [role=tab]')) {
      const { x, y, width } = control.getBoundingClientRect();
      const isSeen = width > 0 && control.checkVisibility({ visibilityProperty: true, opacityProperty: true });
      const before = places.get(control);
      if (!isSeen) places.delete(control);
      else if (!before) places.set(control, { x, y, since: performance.now() });
      else if (Math.abs(before.x - x) + Math.abs(before.y - y) > HARMLESS_PX) {
        const name = control.ariaLabel ?? (control.textContent || control.localName);
        const [right, down] = [x - before.x, y - before.y].map(Math.round);
        if (performance.now() - before.since > DRAWN_MS && !moved.has(control) && before.y < innerHeight)
          moved.set(control, `"${name.trim().slice(0, 40)}" by ${right} and ${down} px`);
        places.set(control, { x, y, since: performance.now() });
      }
    }
  }
  return [...moved.values()];
}

export const findMoves = (page: Page, watchMs = 2000): Promise<string[]> =>
  page.evaluate(followControls, { quietMs: 120, watchMs });
