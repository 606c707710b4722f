import styles from './map-view.module.css';

/** A stop's number in a list, as its marker shows it. Without a colour, it has no marker. */
export const StopBadge = ({ number, color }: { number: number; color: string | null }) => (
  <span className={styles.badge} style={{ background: color ?? 'var(--neutral-subtle)' }}>
    {number}
  </span>
);
