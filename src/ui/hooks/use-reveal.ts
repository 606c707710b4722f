import { type RefObject, useLayoutEffect, useRef } from 'react';

/** As long as what folds out may still grow: it slides open, or its content is read. */
const GROWS_FOR_MS = 1500;
const USES = ['pointerdown', 'wheel', 'keydown'] as const;

/** Brings into view what opened in answer to a press, as a ref of what is drawn only then. It is left alone once used. */
export function reveal(element: HTMLElement | null): void {
  if (!element) return;
  const growth = new ResizeObserver(() => element.scrollIntoView({ block: 'nearest' }));
  growth.observe(element);
  function stop(): void {
    growth.disconnect();
    for (const use of USES) removeEventListener(use, stop, true);
  }
  for (const use of USES) addEventListener(use, stop, true);
  setTimeout(stop, GROWS_FOR_MS);
}

/** For what folds out and in, with its head. What is open from the start stays where it is. */
export function useReveal<Part extends HTMLElement>(isOpen: boolean): RefObject<Part | null> {
  const part = useRef<Part>(null);
  const wasOpen = useRef(isOpen);
  useLayoutEffect(() => {
    if (isOpen && !wasOpen.current) reveal(part.current);
    wasOpen.current = isOpen;
  }, [isOpen]);
  return part;
}
