import { useCallback, useState } from 'react';

const looks = new WeakMap<Element, () => void>();
/** One for all texts: each letter of a search has fifty of them looked at again. */
const observer = new ResizeObserver((entries) => {
  for (const { target } of entries) looks.get(target)?.();
});

/**
 * Whether an element's text is longer than its box shows. Another `text` in a box of the same size is looked at again.
 * `data-cut` says so before the element is drawn.
 */
export function useIsCut(text: string) {
  const [isCut, setIsCut] = useState(false);
  // biome-ignore lint/correctness/useExhaustiveDependencies: what is observed anew reports at once
  const watch = useCallback(
    (box: HTMLElement | null) => {
      if (!box) return;
      looks.set(box, () => {
        const isCut = box.scrollWidth > box.clientWidth || box.scrollHeight > box.clientHeight + 2;
        box.toggleAttribute('data-cut', isCut);
        setIsCut(isCut);
      });
      observer.observe(box);
      return () => observer.unobserve(box);
    },
    [text],
  );
  return [watch, isCut] as const;
}
