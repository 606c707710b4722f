/*
 * Lays out the gallery: a titled section for each group of specimens, and two wrappers that
 * arrange what is in them by their CSS class.
 */
import type { ReactNode } from 'react';
import { Text } from '../controls/text.tsx';
import styles from './gallery.module.css';

/**
 * The title is both the heading and the section's accessible name. No paragraph is drawn without
 * `about`.
 */
export function Specimen({ title, about, children }: { title: string; about?: string; children: ReactNode }) {
  return (
    <section className={styles.section} aria-label={title}>
      <div>
        <Text as="h2" variant="xl" weight="bold">
          {title}
        </Text>
        {about && (
          <Text as="p" tone="muted">
            {about}
          </Text>
        )}
      </div>
      {children}
    </section>
  );
}

export const Line = ({ children }: { children: ReactNode }) => <div className={styles.line}>{children}</div>;

export const Columns = ({ children }: { children: ReactNode }) => <div className={styles.columns}>{children}</div>;
