/*
 * Draws the signs of waiting and progress: a spinner, a placeholder, a bar and a ring. The bar and
 * the ring turn `value` and `max` into a percentage by the same helper and take their colour from
 * the `--tone` property, which is set inline for the stylesheet. Only the bar can show progress of
 * unknown extent.
 */
import type { CSSProperties, ReactNode } from 'react';
import { clamp } from '#lib/values.ts';
import { cx } from '../cx.ts';
import { type Tone, toneColor } from '../theme/tones.ts';
import styles from './progress.module.css';

/** Give it a `label` where nothing beside it says what is awaited. */
export function Spinner({ size = 18, label, className }: { size?: number; label?: string; className?: string }) {
  // Without a label the spinner is hidden from screen readers; with one it is a status that they
  // can announce.
  const meaning = label ? { role: 'status', 'aria-label': label } : { 'aria-hidden': true };
  return <span {...meaning} className={cx(styles.spinner, className)} style={{ width: size, height: size }} />;
}

interface SkeletonProps {
  width?: number | string;
  height?: number | string;
  round?: boolean;
  className?: string;
}

/** Keeps the room of what is loading. */
export function Skeleton({ width = '100%', height = 12, round, className }: SkeletonProps) {
  const style = { width, height, borderRadius: round ? '50%' : undefined };
  return <span aria-hidden className={cx(styles.skeleton, className)} style={style} />;
}

interface ProgressProps {
  value: number;
  max?: number;
  label: string;
  tone?: Tone;
  className?: string;
}

/**
 * Stays within 0 to 100: 3 of 4 gives 75, 5 of 4 gives 100. A `max` of 0 or less gives 0, and `||
 * 0` does the same for a NaN.
 */
const percentOf = (value: number, max: number) => (max > 0 ? clamp((value / max) * 100, 0, 100) || 0 : 0);
/**
 * An undefined `color` falls back to that of the tone, so callers can pass theirs on unchecked.
 */
const tinted = (tone: Tone, color = toneColor(tone)) => ({ '--tone': color }) as CSSProperties;

/** `value` of `max` (1 by default); null while nobody knows how far it is. */
export function ProgressBar(props: Omit<ProgressProps, 'value'> & { value: number | null; color?: string }) {
  const { value, max = 1, label, tone = 'primary', color, className } = props;
  // Undefined, unlike 0, leaves out both `aria-valuenow` and the width, which marks the progress
  // as unknown.
  const percent = value === null ? undefined : percentOf(value, max);
  return (
    <div
      role="progressbar"
      aria-label={label}
      aria-valuenow={percent && Math.round(percent)}
      className={cx(styles.progress, value === null && styles.progressUnknown, className)}
      style={tinted(tone, color)}
    >
      <i style={percent === undefined ? undefined : { width: `${percent}%` }} />
    </div>
  );
}

export function ProgressRing(props: ProgressProps & { size?: number; thickness?: number; children?: ReactNode }) {
  const { value, max = 1, label, tone = 'primary', size = 56, thickness = 5, className, children } = props;
  const percent = percentOf(value, max);
  // A stroke lies half on either side of its circle, so the radius gives up half the thickness:
  // (56 - 5) / 2 = 25.5, and the outer edge falls at 28, just inside the box.
  const circle = { cx: size / 2, cy: size / 2, r: (size - thickness) / 2, strokeWidth: thickness };
  // With `pathLength` 100 the dash counts in percent whatever the size: at 30 the offset is 70,
  // which leaves 30 of the ring drawn. At 0 the second circle is left out.
  return (
    <span
      role="progressbar"
      aria-label={label}
      aria-valuenow={Math.round(percent)}
      className={cx(styles.ring, className)}
      style={tinted(tone)}
    >
      <svg width={size} height={size} aria-hidden="true">
        <circle {...circle} />
        {percent > 0 && <circle {...circle} pathLength={100} strokeDasharray={100} strokeDashoffset={100 - percent} />}
      </svg>
      <span>{children}</span>
    </span>
  );
}
