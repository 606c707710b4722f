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
      {label}
    </span>
  );
}

interface CountBadgeProps {
  count: number;
  max?: number;
  /** Red, on the corner of the control it stands in, and gone at zero. */
  corner?: boolean;
  className?: string;
}

export function CountBadge({ count, max = 99, corner, className }: CountBadgeProps) {
  if (corner && count <= 0) return null;
  return <b className={cx(styles.count, corner && styles.countNew, className)}>{count > max ? `${max}+` : count}</b>;
}
