import { type RefCallback, useCallback, useState } from 'react';

export interface BoxSize {
  width: number;
  height: number;
}

/**
 * Measures the element that gets the ref, in whole pixels; 0 until it is laid out.
 * A hidden screen keeps its last size, so that nothing jumps when it is shown again.
 */
export function useBoxSize<T extends HTMLElement = HTMLElement>(): [RefCallback<T>, BoxSize] {
  const [size, setSize] = useState<BoxSize>({ width: 0, height: 0 });
  const ref = useCallback((element: T | null) => {
    if (!element) return;
    const measure = () => {
      const { offsetWidth: width, offsetHeight: height } = element;
      if (width === 0 && height === 0) return;
      setSize((last) => (last.width === width && last.height === height ? last : { width, height }));
    };
    measure();
    const observer = new ResizeObserver(measure);
    observer.observe(element);
    return () => observer.disconnect();
  }, []);
  return [ref, size];
}
