import { cx } from '../cx.ts';
import { getAvatarPalette, getInitials } from './initials.ts';
import styles from './initials-disc.module.css';

export interface InitialsDiscProps {
  name: string;
  /** Chooses the colour; the name by default. An id keeps it through a renaming. */
  seed?: string | null;
  size?: number;
  borderRadius?: number;
  className?: string;
}

/** What `Avatar` shows without a picture. The sign-in has this alone, which spares it the code for pictures. */
export function InitialsDisc({ name, seed, size = 36, borderRadius = 999, className }: InitialsDiscProps) {
  const { background, foreground } = getAvatarPalette(seed || name || 'x');
  const fontSize = `calc(${Math.round(size * 0.36)}px * var(--signs))`;
  return (
    <span
      aria-hidden
      className={cx(styles.disc, className)}
      style={{ width: size, height: size, borderRadius, backgroundColor: background, color: foreground, fontSize }}
    >
      {getInitials(name)}
    </span>
  );
}
