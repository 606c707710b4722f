import type { CSSProperties, HTMLAttributes } from 'react';
import type { TypeRole } from '#lib/text-size.ts';
import { cx } from '../cx.ts';
import type { Tone } from '../theme/tones.ts';
import styles from './text.module.css';

export interface TextProps extends HTMLAttributes<HTMLElement> {
  as?: 'span' | 'p' | 'div' | 'h1' | 'h2' | 'h3' | 'h4' | 'dt' | 'dd' | 'li' | 'output';
  /** Size, weight and tone are inherited unless given. */
  variant?: TypeRole | 'xs';
  weight?: 'regular' | 'medium' | 'semiBold' | 'bold';
  tone?: Tone | 'strong' | 'muted';
  uppercase?: boolean;
  /** Tabular figures: for money, quantities and times. */
  numeric?: boolean;
  mono?: boolean;
  /** Ends with an ellipsis after so many lines. */
  lines?: number;
  align?: CSSProperties['textAlign'];
}

export function Text(props: TextProps) {
  const { as: Tag = 'span', variant, weight, tone, uppercase, numeric, mono, lines, align, ...rest } = props;
  const clamped = lines !== undefined && lines > 1;
  return (
    <Tag
      {...rest}
      className={cx(
        variant && styles[variant],
        weight && styles[weight],
        tone && styles[tone],
        uppercase && styles.upper,
        numeric && 'num',
        mono && styles.mono,
        lines === 1 && styles.line,
        clamped && styles.clamp,
        rest.className,
      )}
      style={{ WebkitLineClamp: clamped ? lines : undefined, textAlign: align, ...rest.style }}
    />
  );
}

/** Says what one can do here, such as "Tap a row to open it". The largest text leaves it out, for the list needs the room. */
export const HelperText = (props: TextProps) => (
  <Text variant="sm" tone="muted" {...props} className={cx(styles.helper, props.className)} />
);
