import { useReportableErrorStore } from '#stores/reportable-error-store.ts';
import { Button, IconDisc, Modal, Pressable, useAction } from '#ui/index.ts';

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
    <Modal framed visible role="alertdialog" aria-label={`${title}. ${issue.message}`} onClose={hide}>
      <IconDisc icon="alert-circle-outline" size={64} tone="danger" />
      <h2>{title}</h2>
      <p>{issue.message}</p>
      <footer>
        <Button
          variant="secondary"
          icon="share-outline"
          title="Report issue"
          loading={report.busy}
          onPress={report.run}
        />
        <Button title="OK" onPress={hide} />
      </footer>
      <Pressable className="sr" aria-label="Dismiss error" tabIndex={-1} onPress={hide} />
    </Modal>
  );
}

export function ReportableErrorModal() {
  return useReportableErrorStore((state) => state.visible) ? <ErrorDialog /> : null;
}
