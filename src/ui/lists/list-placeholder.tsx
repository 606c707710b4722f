import type { ReactNode } from 'react';
import { Skeleton } from '../controls/progress.tsx';
import { EmptyState } from '../layout/empty-state.tsx';
import { Row, Stack } from '../layout/stack.tsx';
import styles from './virtual-list.module.css';

/** Keeps the room of rows that are loading. It shows only once the wait can be felt. */
export function ListSkeleton() {
  return (
    <div role="status" aria-label="Loading" className={styles.waiting}>
      {['55%', '40%', '62%', '35%'].map((width) => (
        <Row key={width} gap="md" padding={14}>
          <Skeleton width={36} height={36} round />
          <Stack gap="sm" grow>
            <Skeleton width={width} />
            <Skeleton width="25%" height={10} />
          </Stack>
        </Row>
      ))}
    </div>
  );
}

/** What stands in place of rows that aren't there, or not yet. */
export function ListPlaceholder({ loading, empty }: { loading: boolean; empty: ReactNode }) {
  if (loading) return <ListSkeleton />;
  return typeof empty === 'string' ? <EmptyState title={empty} /> : empty;
}
