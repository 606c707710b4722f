const SMALLEST_KEYBOARD = 100;

/**
 * A ref for what is fixed to the whole window. A phone's keyboard lies over the page without making it shorter, and
 * would cover the buttons at its bottom.
 */
export function keepClearOfKeyboard(stage: HTMLElement | null): (() => void) | undefined {
  const view = window.visualViewport;
  if (!view || !stage) return;
  const makeRoom = () => {
    const isCovered = view.scale < 1.01 && innerHeight - view.height > SMALLEST_KEYBOARD;
    stage.style.top = isCovered ? `${view.offsetTop}px` : '';
    stage.style.height = isCovered ? `${view.height}px` : '';
    if (isCovered && stage.contains(document.activeElement))
      document.activeElement?.scrollIntoView({ block: 'nearest' });
  };
  const closing = new AbortController();
  view.addEventListener('resize', makeRoom, closing);
  view.addEventListener('scroll', makeRoom, closing);
  makeRoom();
  return () => closing.abort();
}
