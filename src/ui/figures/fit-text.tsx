import { type CSSProperties, type ReactNode, useCallback, useRef, useState } from 'react';
import { flushSync } from 'react-dom';
import { cx } from '../cx.ts';
import styles from './fit-text.module.css';

const fits = new WeakMap<Element, () => (() => void) | undefined>();
let resizes: ResizeObserver | undefined;

/** One for all, after the layout and before the frame: a long list would else be laid out again for each of its figures. */
function refit(entries: ResizeObserverEntry[]): void {
  const changes = [...new Set(entries.map(({ target }) => fits.get(target)))].flatMap((measure) => measure?.() ?? []);
  if (changes.length > 0) flushSync(() => changes.forEach((change) => void change()));
}

/** `scale` is the share of its natural width that a text has room for: 1 when it fits, give or take a pixel. */
export function useFit() {
  const [scale, setScale] = useState(1);
  const last = useRef(1);
  const textRef = useRef<HTMLElement>(null);
  const boxRef = useCallback((box: HTMLElement | null) => {
    const text = textRef.current;
    if (!box || !text) return;
    const measure = () => {
      const [room, width] = [box.offsetWidth, text.offsetWidth];
      // A hidden screen keeps what it had.
      if (room === 0) return;
      const next = width > room + 1 ? room / width : 1;
      if (next === last.current) return;
      last.current = next;
      return () => setScale(next);
    };
    resizes ??= new ResizeObserver(refit);
    for (const part of [box, text]) {
      fits.set(part, measure);
      resizes.observe(part);
    }
    return () => {
      for (const part of [box, text]) resizes?.unobserve(part);
    };
  }, []);
  return { boxRef, textRef, scale };
}

interface FitTextProps {
  children: ReactNode;
  /** Past this it ends with an ellipsis. */
  minScale?: number;
  className?: string;
  style?: CSSProperties;
}

/** One line that shrinks to fit. It is scaled and not set smaller, so it keeps its height and grows back with the room. */
export function FitText({ children, minScale = 0.7, className, style }: FitTextProps) {
  const { boxRef, textRef, scale } = useFit();
  return (
    <span ref={boxRef} className={cx(styles.box, className)} style={style}>
      <span ref={textRef} className={cx(styles.text, 'clip')} style={{ scale, maxWidth: `${100 / minScale}%` }}>
        {children}
      </span>
    </span>
  );
}
