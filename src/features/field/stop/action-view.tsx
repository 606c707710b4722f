/*
 * Lays out the screen for one action of a stop: a way back, a title with an optional hint, the
 * action's own content, and at most one main button in a sticky footer.
 */
import type { ReactNode } from 'react';
import { Button, ScreenWrapper, Stack, StickyFooter, Text, useModalDismissControls } from '#ui/index.ts';
import styles from './stop.module.css';

interface ActionViewProps {
  title: string;
  hint?: string;
  /**
   * Called by the back button and by the dismiss controls alike, so both leave the action in the
   * same way.
   */
  onBack(): void;
  /** The one button, at the thumb. */
  next?: { title: string; onPress(): void; disabled?: boolean; loading?: boolean };
  children: ReactNode;
}

/** One action of a stop, in place of its tiles. */
export function ActionView({ title, hint, onBack, next, children }: ActionViewProps) {
  // Registered as visible the whole time, because the view exists only while its action is open.
  useModalDismissControls({ visible: true, onDismiss: onBack });
  return (
    <ScreenWrapper
      scrollable
      className={styles.view}
      footer={
        next && (
          <StickyFooter>
            <Button size="next" fullWidth {...next} />
          </StickyFooter>
        )
      }
    >
      <Stack gap="md" className={styles.form}>
        <Button variant="ghost" icon="arrow-back" title="Dedo zoz" className={styles.back} onPress={onBack} />
        <div>
          <Text as="h2" variant="xl" weight="bold">
            {title}
          </Text>
          {hint && (
            <Text as="p" tone="muted">
              {hint}
            </Text>
          )}
        </div>
        {children}
      </Stack>
    </ScreenWrapper>
  );
}
