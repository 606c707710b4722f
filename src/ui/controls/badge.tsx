import type { CSSProperties } from 'react';
import { cx } from '../cx.ts';
import type { Tone } from '../theme/tones.ts';
import styles from './badge.module.css';
import { Icon, type IconName } from './icon.tsx';

const TONES = {
  neutral: undefined,
  primary: styles.badgePrimary,
  success: styles.badgeSuccess,
  warning: styles.badgeWarning,
  danger: styles.badgeDanger,
};

export interface StatusBadgeProps {
  label: string;
  tone?: Tone;
  showDot?: boolean;
  icon?: IconName;
  className?: string;
  style?: CSSProperties;
}

export function StatusBadge({ label, tone = 'neutral', showDot, icon, className, style }: StatusBadgeProps) {
  return (
    <span className={cx(styles.badge, TONES[tone], showDot && styles.badgeDot, className)} style={style}>
      {icon && <Icon name={icon} size={15} />}
      <span>{label}</span>
    </span>
  );
}

interface CountBadgeProps {
  /** Null keeps its room while it is being counted. */
  count: number | null;
  max?: number;
  /** On the corner of the control it stands in, and gone at zero: red for what is new, else calm. */
  corner?: boolean | 'calm';
  className?: string;
}

export function CountBadge({ count, max = 99, corner, className }: CountBadgeProps) {
  if (corner && !count) return null;
  return (
    <b
      className={cx(styles.count, corner && styles.countCorner, corner === true && styles.countNew, className)}
      style={{ visibility: count === null ? 'hidden' : undefined }}
    >
      {(count ?? 0) > max ? `${max}+` : (count ?? 0)}
    </b>
  );
}
