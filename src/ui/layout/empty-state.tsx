import type { ReactNode } from 'react';
import { Button } from '../controls/button.tsx';
import { Icon, type IconName } from '../controls/icon.tsx';
import { cx } from '../cx.ts';
import styles from './empty-state.module.css';

interface EmptyStateProps {
  icon?: IconName;
  title: string;
  /** Left out on a phone where the button says enough. */
  description?: string;
  actionLabel?: string;
  onAction?: () => void;
  children?: ReactNode;
  className?: string;
}

/** Nothing here yet. */
export function EmptyState(props: EmptyStateProps) {
  const { icon = 'file-tray-outline', title, description, actionLabel, onAction, children, className } = props;
  const hasButton = actionLabel && onAction;
  return (
    <div data-nothing className={cx(styles.empty, className)}>
      <span className={styles.icon}>
        <Icon name={icon} size={28} />
      </span>
      <p className={styles.title}>{title}</p>
      {description && <p className={cx(styles.text, hasButton && 'wide-only')}>{description}</p>}
      {hasButton && <Button size="sm" title={actionLabel} onPress={onAction} />}
      {children}
    </div>
  );
}

/** Something stands in the way. Unlike a description, its reason is shown on a phone too. */
export function Obstacle({ reason, children, ...rest }: Omit<EmptyStateProps, 'description'> & { reason: string }) {
  return (
    <EmptyState {...rest}>
      <p className={styles.text}>{reason}</p>
      {children}
    </EmptyState>
  );
}

/** There is something, but the search or the filters hide it. */
export function NoResults({ onClear, ...rest }: Partial<EmptyStateProps> & { onClear?: () => void }) {
  return (
    <div role="status">
      <EmptyState
        icon="search-outline"
        title="Nothing found"
        actionLabel="Clear filters"
        onAction={onClear}
        {...rest}
      />
    </div>
  );
}
