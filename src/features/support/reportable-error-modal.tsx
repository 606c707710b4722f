/*
 * Shows the error held in the store as an alert, and lets the user share a report of it or dismiss
 * it. The code for reports is loaded when the dialog mounts, and the press uses it from there.
 */
import { useEffect } from 'react';
import { attempt } from '#lib/attempt.ts';
import { useReportableErrorStore } from '#state/reportable-error-store.ts';
import { Button, IconDisc, Modal, Pressable, useAction } from '#ui/index.ts';

const TAG = '[ReportableErrorModal]';
const loadReport = () => import('#services/support/issue-report.ts');

function ErrorDialog() {
  // What is left after `title` and `hide` is what gets shared, so a field added to the store goes
  // into the report too.
  const { title, hide, ...issue } = useReportableErrorStore();
  // Loaded ahead, since some browsers copy only in the press itself.
  useEffect(() => void attempt(TAG, loadReport), []);
  // Importing again costs nothing once the module is loaded, and still gives the press a way to
  // get it if the early load has not ended.
  const report = useAction(() => attempt(TAG, async () => (await loadReport()).shareIssueReport(issue)));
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

/**
 * The dialog is mounted only while visible, so the report code is not loaded before there is an
 * error.
 */
export const ReportableErrorModal = ({ visible }: { visible: boolean }) => visible && <ErrorDialog />;
