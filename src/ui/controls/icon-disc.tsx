import type { CSSProperties } from 'react';
import { cx } from '../cx.ts';
import type { Tone } from '../theme/tones.ts';
import { Icon, type IconName } from './icon.tsx';
import styles from './icon-disc.module.css';

interface IconDiscProps {
  icon: IconName;
  /** That of the disc: the icon takes half of it. */
  size?: number;
  tone?: Tone;
  className?: string;
  style?: CSSProperties;
}

/** Heads a short dialog, or stands in a list where another row has a picture. */
export const IconDisc = ({ icon, size = 36, tone, className, style }: IconDiscProps) => (
  <span data-tone={tone} className={cx(styles.disc, className)} style={{ width: size, height: size, ...style }}>
    <Icon name={icon} size={size / 2} />
  </span>
);
