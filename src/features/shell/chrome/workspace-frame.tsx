import { type ReactNode, useRef } from 'react';
import { Button, cx } from '#ui/index.ts';
import styles from './workspace-frame.module.css';

export interface WorkspaceFrameProps {
  /** At the side, where there is room for it. */
  menu?: ReactNode;
  /** At the foot, where there is none. */
  bar?: ReactNode;
  className?: string;
  children?: ReactNode;
}

/** A menu, a way past it for the keyboard, and the page. */
export function WorkspaceFrame({ menu, bar, className, children }: WorkspaceFrameProps) {
  const pageStart = useRef<HTMLSpanElement>(null);
  return (
    <div className={cx(styles.frame, className)}>
      {menu && (
        <Button size="sm" title="Skip the menu" className={styles.skip} onPress={() => pageStart.current?.focus()} />
      )}
      {menu}
      <main className={styles.page}>
        <span ref={pageStart} tabIndex={-1} className={styles.start} />
        {children}
      </main>
      {bar}
    </div>
  );
}
