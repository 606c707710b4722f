/*
 * Draws the two views of an outlet being opened: progress while it downloads, then a notice with a
 * button into the store. Both take their content from the opening state held by the selection
 * hook.
 */
import { router } from '#platform/navigation.ts';
import type { OutletEntryProgress } from '#services/outlets/entry/enter-outlet.ts';
import { DOWNLOAD_STAGE_LABELS } from '#services/sync/download/store/progress.ts';
import { useAuthStore } from '#state/auth-store.ts';
import { Banner, Button, Icon, keepLatePresses, ProgressBar, Text } from '#ui/index.ts';
import styles from './store-selection.module.css';
import type { Opening } from './use-store-selection.ts';

interface ProgressPanelProps {
  name: string;
  progress: OutletEntryProgress;
  onCancel(): void;
}

export function ProgressPanel({ name, progress: { stage, message, fraction }, onCancel }: ProgressPanelProps) {
  // For the device stage the message is itself the label, so the detail line, which is the message
  // with the label cut out, comes out empty.
  const label = stage === 'device' ? message : DOWNLOAD_STAGE_LABELS[stage];
  // The bar is full at 'completed' whatever the fraction; before that a missing fraction becomes
  // null, while 0 stays 0. Cancel is enabled only while fetching or importing.
  return (
    <section className={styles.panel}>
      <Icon name="cloud-download-outline" size={44} color="var(--primary-ink)" />
      <Text as="h2" variant="lg" weight="bold">
        {name}
      </Text>
      <p role="status">{label}</p>
      <ProgressBar label={label} value={stage === 'completed' ? 1 : (fraction ?? null)} className={styles.bar} />
      <p className={styles.detail}>{message.replace(label, '')}</p>
      <Button
        ref={keepLatePresses}
        variant="ghost"
        title="Cancel"
        disabled={stage !== 'fetching' && stage !== 'importing'}
        onPress={onCancel}
      />
    </section>
  );
}

/**
 * Takes the finished part of an Opening as its props. The button goes to the same href as the
 * timer in useStoreOpening, so pressing it only skips the wait.
 */
export function NoticePanel({ notice, href }: NonNullable<Opening['done']>) {
  const warning = useAuthStore((state) => state.criticalConvergenceWarning);
  return (
    <section className={styles.panel}>
      <Icon name="checkmark-circle" size={44} color="var(--success)" />
      <Text as="h2" variant="lg" weight="bold">
        {notice.title}
      </Text>
      <p role="status">{notice.message}</p>
      {warning && <Banner>{warning}</Banner>}
      <Button
        ref={keepLatePresses}
        autoFocus
        fullWidth
        size="lg"
        title="Enter Store"
        onPress={() => router.replace(href)}
      />
      <p className={styles.detail}>It opens by itself.</p>
    </section>
  );
}
