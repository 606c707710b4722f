/*
 * Centres its content on a page, and builds on that a loading page with a spinner and, if given, a
 * message.
 */
import type { ReactNode } from 'react';
import { Spinner, Text } from '#ui/index.ts';
import styles from './waiting-page.module.css';

export function CentredPage({ children }: { children: ReactNode }) {
  return <div className={styles.page}>{children}</div>;
}

export function WaitingPage({ message }: { message?: string }) {
  return (
    <CentredPage>
      <Spinner size={36} label="Loading" />
      {message && <Text>{message}</Text>}
    </CentredPage>
  );
}
