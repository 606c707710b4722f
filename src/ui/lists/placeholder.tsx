/*
 * Draws skeletons while content loads and, for a list that turns out empty, what is to stand there
 * instead. A string of shape names is split at its spaces; each name picks a drawing function from
 * one table, and the parts follow in the order given. The type of the names comes from that same
 * table, so an entry added there is at once a valid shape.
 */
import type { ReactNode } from 'react';
import { Skeleton } from '../controls/progress.tsx';
import { StatsSkeleton } from '../figures/page-stats.tsx';
import { EmptyState } from '../layout/empty-state.tsx';
import styles from './placeholder.module.css';

/**
 * They are React keys as well as widths, so no two may be equal.
 */
const WIDTHS = ['55%', '40%', '62%', '35%'];

const SHAPES = {
  /** Rows that begin with a face or a sign. */
  list: () => (
    <div>
      {WIDTHS.map((width) => (
        <div key={width} className={styles.row}>
          <Skeleton width={36} height={36} round />
          <div className={styles.lines}>
            <Skeleton width={width} />
            <Skeleton width="25%" height={10} />
          </div>
        </div>
      ))}
    </div>
  ),
  // The extra width makes five lines here; it must differ from the other four, being a key too.
  table: () => (
    <div className={styles.table}>
      {['20%', ...WIDTHS].map((width) => (
        <div key={width} className={styles.row}>
          <div className={styles.lines}>
            <Skeleton width={width} />
          </div>
          <Skeleton width="12%" className={styles.beside} />
          <Skeleton width="12%" className={styles.beside} />
          <Skeleton width={64} />
        </div>
      ))}
    </div>
  ),
  form: () => (
    <div className={styles.form}>
      {WIDTHS.map((width) => (
        <div key={width} className={styles.field}>
          <Skeleton width={width} height={10} />
          <Skeleton height={48} className={styles.box} />
        </div>
      ))}
    </div>
  ),
  figures: () => <StatsSkeleton />,
  cards: () => (
    <div className={styles.cards}>
      {WIDTHS.map((width) => (
        <Skeleton key={width} height={132} className={styles.box} />
      ))}
    </div>
  ),
  chart: () => <Skeleton height={220} className={styles.box} />,
};

type Shape = keyof typeof SHAPES;

export interface PlaceholderProps {
  /** What comes, from top to bottom: `figures table`. */
  of?: Shape | `${Shape} ${Shape}` | `${Shape} ${Shape} ${Shape}`;
}

/** Stands where something is loading, in the shape of what comes. */
export function Placeholder({ of = 'list' }: PlaceholderProps) {
  return (
    <div role="status" aria-label="Loading" className={styles.waiting}>
      {(of.split(' ') as Shape[]).map((shape) => {
        // JSX takes a name for a component only if it starts with a capital.
        const Part = SHAPES[shape];
        // The shape is the key, so `of` should name each shape once.
        return <Part key={shape} />;
      })}
    </div>
  );
}

interface ListPlaceholderProps {
  loading: boolean;
  shape?: Shape;
  empty: ReactNode;
}

/** What stands in place of rows that aren't there, or not yet. */
export function ListPlaceholder({ loading, shape, empty }: ListPlaceholderProps) {
  // Without a shape, `undefined` lets the default of `Placeholder` apply: rows of a list.
  if (loading) return <Placeholder of={shape} />;
  // Only plain text is wrapped; a node is shown as it is, and null shows nothing.
  return typeof empty === 'string' ? <EmptyState title={empty} /> : empty;
}
