/*
 * Shows one setup task as a wide button and leaves it to the caller where a press leads.
 */
import type { SetupTask } from '#state/attention-store.ts';
import { CountBadge, Icon } from '#ui/index.ts';
import styles from './status.module.css';

export function NavAttentionBanner({ task, onPress }: { task: SetupTask; onPress(): void }) {
  // The aria-label replaces the content as the button's name, so its description and count are not
  // part of it.
  return (
    <button type="button" aria-label={task.label} className={styles.banner} onClick={onPress}>
      <span className={styles.ring}>
        <Icon name="sparkles-outline" size={16} />
      </span>
      <span className={styles.task}>
        <strong>{task.label}</strong>
        <span className="muted">{task.description}</span>
      </span>
      {task.count ? <CountBadge count={task.count} /> : null}
      <Icon name="chevron-forward" size={18} />
    </button>
  );
}
