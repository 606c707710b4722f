import { type ComponentProps, useEffect, useImperativeHandle, useRef } from 'react';
import { cx } from '../cx.ts';
import styles from './horizontal-strip.module.css';
import { pointerScrollRef } from './pointer-scroll.ts';

/** A line of chips or cards that scrolls sideways by finger, wheel or drag. A drag presses nothing. */
export function HorizontalCarouselScrollView({ ref, className, ...rest }: ComponentProps<'div'>) {
  const strip = useRef<HTMLDivElement>(null);
  useImperativeHandle(ref, () => strip.current as HTMLDivElement, []);
  useEffect(() => pointerScrollRef(strip.current), []);
  return <div {...rest} ref={strip} className={cx(styles.strip, className)} />;
}
