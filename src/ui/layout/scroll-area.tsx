import type { ComponentProps } from 'react';
import { Icon } from '../controls/icon.tsx';
import { Spinner } from '../controls/progress.tsx';
import { cx } from '../cx.ts';
import styles from './scroll-area.module.css';
import { PULL_TO_REFRESH_PX, usePullToRefresh } from './use-pull-to-refresh.ts';

export interface ScrollAreaProps extends ComponentProps<'div'> {
  /** Pull to refresh; a spinner shows until what it returns has settled. */
  onRefresh?: () => unknown;
}

/** Takes the free height of a column and scrolls what doesn't fit. */
export function ScrollArea({ onRefresh, className, children, ...rest }: ScrollAreaProps) {
  const { handlers, pulled, refreshing } = usePullToRefresh(onRefresh);
  const share = refreshing ? 1 : pulled / PULL_TO_REFRESH_PX;
  return (
    <div {...rest} {...handlers} className={cx(styles.area, className)}>
      {share > 0 && (
        <span className={styles.pull} style={{ opacity: share, translate: `0 ${share * PULL_TO_REFRESH_PX}px` }}>
          {refreshing ? <Spinner label="Refreshing" /> : <Icon name="refresh" style={{ rotate: `${share}turn` }} />}
        </span>
      )}
      {children}
    </div>
  );
}
