import type { ComponentProps, CSSProperties } from 'react';
import { cx } from '../cx.ts';
import styles from './stack.module.css';

/** A name follows the text size; `group` is the 24 between groups; a number is pixels. */
export type Gap = 'xs' | 'sm' | 'md' | 'lg' | 'group' | number;

interface BoxProps extends ComponentProps<'div'> {
  gap?: Gap;
  align?: CSSProperties['alignItems'];
  justify?: CSSProperties['justifyContent'];
  /** Takes the free room of the stack or row that it stands in. */
  grow?: boolean;
  padding?: Gap;
}

function space(gap: Gap | undefined) {
  if (gap === 'group') return 24;
  return typeof gap === 'string' ? `var(--space-${gap})` : gap;
}

function Box({ gap = 'md', align, justify, grow, padding, className, style, ...rest }: BoxProps) {
  return (
    <div
      {...rest}
      className={cx(className, grow && styles.grow)}
      style={{ gap: space(gap), padding: space(padding), alignItems: align, justifyContent: justify, ...style }}
    />
  );
}

export const Stack = (props: BoxProps) => <Box {...props} className={cx(styles.stack, props.className)} />;

export function Row({ wrap, ...rest }: BoxProps & { wrap?: boolean }) {
  return <Box gap="sm" {...rest} className={cx(styles.row, wrap && styles.wrap, rest.className)} />;
}

/** As many equal columns as fit, each at least `min` wide at the standard text size. */
export function Grid({ min = 220, ...rest }: BoxProps & { min?: number }) {
  const gridTemplateColumns = `repeat(auto-fit, minmax(min(100%, ${min}px * var(--text-scale)), 1fr))`;
  return <Box {...rest} style={{ display: 'grid', gridTemplateColumns, ...rest.style }} />;
}

export const Divider = () => <hr className={styles.divider} />;
