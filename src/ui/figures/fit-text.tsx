import type { CSSProperties, ReactNode } from 'react';
import { cx } from '../cx.ts';
import { useBoxSize } from '../hooks/use-box-size.ts';
import styles from './fit-text.module.css';

/** `scale` is the share of its natural width that a text has room for: 1 when it fits, give or take a pixel. */
export function useFit() {
  const [boxRef, box] = useBoxSize();
  const [textRef, text] = useBoxSize();
  const scale = box.width > 0 && text.width > box.width + 1 ? box.width / text.width : 1;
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
