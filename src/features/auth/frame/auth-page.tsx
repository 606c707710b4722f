import type { ReactNode } from 'react';
import { cx, IconButton, Pressable, type PressableProps, TavoWordmark, ThemeToggle, useTabTitle } from '#ui/index.ts';
import styles from './auth-page.module.css';
import { LoginHeroBanner } from './hero-banner.tsx';

/** The frame of every screen on the way in: the banner, and one step beside or under it. */
export function AuthPage({ onBack, children }: { onBack?(): void; children: ReactNode }) {
  return (
    <div className={styles.page}>
      <header className={styles.banner}>
        <LoginHeroBanner fill />
        <TavoWordmark appearance="dark" className={styles.wordmark} />
        <div className={styles.corners}>
          {onBack && <IconButton icon="arrow-back" label="Back" className={styles.back} onPress={onBack} />}
          <ThemeToggle onDark />
        </div>
      </header>
      <div className={styles.step}>{children}</div>
    </div>
  );
}

export function StepHeading({ title, centred, children }: { title: string; centred?: boolean; children?: ReactNode }) {
  useTabTitle(title);
  return (
    <div className={cx(centred && styles.centred)}>
      <h1 className={styles.title}>{title}</h1>
      {children && <p className={styles.about}>{children}</p>}
    </div>
  );
}

/** A secondary link under the step's main action. */
export const OtherWay = (props: PressableProps) => <Pressable {...props} className={styles.other} />;
