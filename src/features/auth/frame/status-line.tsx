import { cx, Spinner } from '#ui/index.ts';
import styles from './auth-page.module.css';

interface StatusLineProps {
  error?: string | null;
  /** What is under way. */
  working?: string | null;
  hint?: string;
}

/** Keeps its height when empty, so the keys never move under a thumb. */
export function StatusLine({ error, working, hint }: StatusLineProps) {
  return (
    <p role="status" className={cx(styles.status, error && !working && 'bad')}>
      {working && <Spinner size={16} />}
      {working || error || hint}
    </p>
  );
}
