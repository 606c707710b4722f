import { useReportableErrorStore } from '#stores/reportable-error-store.ts';
import { Button, Icon, Modal, Pressable, Text, useAction } from '#ui/index.ts';
import styles from './support.module.css';

function ErrorDialog() {
  const { title, hide, ...issue } = useReportableErrorStore();
  const report = useAction(async () => {
    try {
      const { shareIssueReport } = await import('#services/support/issue-report.ts');
      await shareIssueReport(issue);
    } catch (error) {
      console.error('[ReportableErrorModal] Failed to share issue report', error);
    }
  });
  return (
    <Modal
      framed
      visible
      role="alertdialog"
      aria-label={`${title}. ${issue.message}`}
      className={styles.notice}
      onClose={hide}
    >
      <span className={styles.mark} data-tone="danger">
        <Icon name="alert-circle-outline" size={32} />
      </span>
      <Text as="h2" variant="lg" weight="semiBold">
        {title}
      </Text>
      <p className={styles.message}>{issue.message}</p>
      <div className={styles.answers}>
        <Button
          variant="secondary"
          icon="share-outline"
          title="Report issue"
          loading={report.busy}
          onPress={report.run}
        />
        <Button title="OK" onPress={hide} />
      </div>
      <Pressable className="sr" aria-label="Dismiss error" tabIndex={-1} onPress={hide} />
    </Modal>
  );
}

export function ReportableErrorModal() {
  return useReportableErrorStore((state) => state.visible) ? <ErrorDialog /> : null;
}
