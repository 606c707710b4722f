/*
 * The support screen for the device in hand. It reads the waiting reports and the last ticket for
 * its banners, and its rows lead to the report dialog, the diagnostics, the sync route, Quick Fix
 * and the update check. The dialog and the diagnostics sheet are mounted only while local state
 * asks for them, so closing one means clearing that state. Closing the report dialog also has the
 * banners read again.
 */
import { useState } from 'react';
import { MerchantPage } from '#features/merchant/kit/index.ts';
import { useLocalQuery } from '#features/shared/use-local-query.ts';
import { router } from '#features/shell/navigation.tsx';
import { useSyncQueueIndicator } from '#features/sync/use-sync-queue-indicator.ts';
import { applyUpdateOrTell } from '#features/updates/use-app-update-status.ts';
import { errorMessage } from '#lib/values.ts';
import { shareText } from '#platform/share.ts';
import { getVersionLabel } from '#platform/version.ts';
import { getAuthStoreDiagnosticSummary } from '#services/support/auth-store-diagnosis.ts';
import { getDiagnosticOutboxCount, getLastTicket } from '#services/support/diagnostic-outbox.ts';
import { checkAppUpdateStatus } from '#services/updates/update-status.ts';
import { useAuthStore } from '#state/auth-store.ts';
import { openQuickFixAssistant } from '#state/quick-fix-store.ts';
import {
  Banner,
  Button,
  Card,
  confirm,
  Section,
  Sheet,
  Stack,
  showErrorToast,
  showInfo,
  useAction,
} from '#ui/index.ts';
import { DiagnosticReportDialog } from './diagnostic-report-dialog.tsx';
import styles from './support.module.css';
import { SupportActionRow } from './support-action-row.tsx';

const showFailure = (error: unknown) => showErrorToast(errorMessage(error));

/**
 * Tells the result of a check. Only `update_available` leads to a question, and only a yes to it
 * starts the update; each other status is shown with the title and message that came with it.
 */
async function checkForUpdate(): Promise<void> {
  const { status, title, message } = await checkAppUpdateStatus();
  if (status !== 'update_available') return showInfo(title, message);
  if (await confirm(title, message, { confirmText: 'Update', cancelText: 'Later' })) await applyUpdateOrTell();
}

/**
 * Shows the summary it is given and shares that same text, so what support receives is what the
 * user has read. `visible` is constant here: the screen opens and closes the sheet by mounting and
 * unmounting it.
 */
function DiagnosisSheet({ summary, onClose }: { summary: string; onClose(): void }) {
  // The catch turns a failed share into a toast, so the promise still resolves and the sheet stays
  // open for another try.
  const share = useAction(() => shareText('Tavo POS Diagnostics', summary).catch(showFailure));
  return (
    <Sheet
      visible
      title="Diagnostics"
      width={600}
      onClose={onClose}
      footer={<Button icon="share-outline" title="Share diagnostics" loading={share.busy} onPress={share.run} />}
    >
      <pre className={styles.report}>{summary}</pre>
    </Sheet>
  );
}

/**
 * Both values are read together, so the two banners come from one reading. The ticket belongs to a
 * user, which is why the id is passed in and a change of user needs a new reading.
 */
const readReports = async (userId = '') => ({
  waiting: await getDiagnosticOutboxCount(),
  ticket: getLastTicket(userId),
});

export function DeviceSupportScreen() {
  // The dialog exists only while this is true. It therefore opens empty each time, with no note or
  // outcome left from the last report.
  const [isReporting, setReporting] = useState(false);
  // Undefined until diagnostics have run, and set back to undefined to close the sheet. Running
  // them again puts a fresh summary here.
  const [summary, setSummary] = useState<string>();
  const userId = useAuthStore((state) => state.user?.id);
  const sync = useSyncQueueIndicator();
  // The dependencies are what can change the banners. `isReporting` turns false when the dialog
  // closes, which picks up a report just sent or saved. `sync.summary` changes as the queue moves,
  // and `userId` decides whose ticket is shown.
  const reports = useLocalQuery(() => readReports(userId), [isReporting, sync.summary, userId]).data;
  // Each action has its own `busy`, so a slow update check puts a spinner on its own row and
  // leaves the diagnostics row alone.
  const update = useAction(checkForUpdate);
  const diagnose = useAction(async () => setSummary(await getAuthStoreDiagnosticSummary()));
  return (
    <MerchantPage subtitle="Help for the device in your hand." maxWidth={720}>
      <Stack gap="group">
        {!!reports?.waiting && (
          <Banner icon="cloud-upload-outline">Reports waiting to be sent: {reports.waiting}</Banner>
        )}
        {reports?.ticket && (
          <Banner tone="success">Your last report is with support. Its ticket is {reports.ticket}.</Banner>
        )}
        <Section title="Get help">
          <Card padded={false}>
            <SupportActionRow
              icon="paper-plane-outline"
              title="Send a report"
              description="Support sees how this device stands, and you get a ticket."
              onPress={() => setReporting(true)}
            />
            <SupportActionRow
              icon="pulse-outline"
              title="Run diagnostics"
              description="Checks the sign-in, the outlet and its products."
              busy={diagnose.busy}
              onPress={diagnose.run}
              last
            />
          </Card>
        </Section>
        <Section title="This device">
          <Card padded={false}>
            <SupportActionRow
              icon="sync-outline"
              title="Sync"
              description={sync.headline}
              onPress={() => router.push('/sync')}
            />
            <SupportActionRow
              icon="construct-outline"
              title="Quick Fix"
              description="Finds and repairs what stops this device from syncing."
              onPress={openQuickFixAssistant}
            />
            <SupportActionRow
              icon="cloud-download-outline"
              title="Check for updates"
              description={`Tavo POS ${getVersionLabel()}`}
              busy={update.busy}
              onPress={update.run}
              last
            />
          </Card>
        </Section>
      </Stack>
      {isReporting && <DiagnosticReportDialog onClose={() => setReporting(false)} />}
      {summary && <DiagnosisSheet summary={summary} onClose={() => setSummary(undefined)} />}
    </MerchantPage>
  );
}
