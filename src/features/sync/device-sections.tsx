/*
 * Shows how the device keeps its data, in three independent parts: saving and restoring the rescue
 * file, asking the browser to protect the storage, and figures with ways to free space. The parts
 * that show storage read it through a local query and read again after an action that may have
 * changed it. Clearing the history and freeing space go through `askThenAct`, so they ask first
 * and tell their own failures. Who may restore or tidy up is decided by the caller through
 * `canRestore` and `canManage`.
 */
import type { LocalDb } from '#db/types.ts';
// What the status screen says of the device itself: the rescue file, and its storage.
import { useLocalQuery } from '#features/shared/use-local-query.ts';
import { ClearOfflineDataButton } from '#features/support/clear-offline-data-button.tsx';
import { getOrCreateDeviceId } from '#platform/device-identity.ts';
import { isDesktopHost } from '#platform/runtime.ts';
import { isWholeAppSaved } from '#platform/saved-app.ts';
import {
  ensureStoragePersistence,
  getStoragePersistenceSnapshot,
  type StoragePersistenceSnapshot,
} from '#platform/storage-persistence.ts';
import { describeStoragePersistence } from '#platform/storage-texts.ts';
import {
  formatBytes,
  formatCacheUsageLines,
  getDeviceStorageSnapshot,
  getDeviceStorageWarnings,
} from '#services/support/device-storage.ts';
import { clearSyncedQueueNow, freeUpDeviceSpace } from '#services/support/free-space.ts';
import { countChanges } from '#services/sync/health/queue-kind.ts';
import { exportAndShareRescuePack, pickAndImportRescuePack } from '#services/sync/rescue/rescue-file.ts';
import { getDownloadPageUrl } from '#services/updates/channel.ts';
import {
  Banner,
  Button,
  Card,
  CollapsibleSection,
  confirm,
  KeyValueList,
  LoadState,
  Row,
  Section,
  Stack,
  showInfo,
  showInfoToast,
  showSuccessToast,
  Text,
  useAction,
} from '#ui/index.ts';
import { askThenAct } from './decide.ts';

/**
 * There are three endings: a failure, a success with nothing in the queue, and a saved file. The
 * empty case must be tested before the count, or it would be told as a file with no changes.
 */
async function saveRescueFile(): Promise<void> {
  const result = await exportAndShareRescuePack();
  if (!result.ok) showInfo('Could not save the file', result.error);
  else if (result.empty) showInfoToast('Nothing waits to upload, so there is nothing to save.');
  else showSuccessToast(countChanges(result.pack.queue.length, 'saved to a file'));
}

/**
 * A restore can succeed in part: entries that were changed after the file was saved keep their
 * present state and are named to the user. Closing the file picker comes back as the error "No
 * file selected", which is passed over in silence. It is matched by its exact text, so that
 * wording must stay the same on both sides.
 */
async function restoreRescueFile(): Promise<void> {
  const { ok, error, leftOut } = await pickAndImportRescuePack();
  if (ok && leftOut) {
    // Joins the names as English does: Rice, Oil and Salt become "Rice, Oil, and Salt".
    const names = new Intl.ListFormat('en-US').format(leftOut);
    showInfo(
      'Restored, except what was changed since',
      `These were changed after the file was saved, and stay as they are now: ${names}.`,
    );
  } else if (ok) showSuccessToast('Restored. What was missing will upload with the next sync.');
  else if (error !== 'No file selected') showInfo('Could not restore the file', error);
}

export function RescueSection({ canRestore }: { canRestore: boolean }) {
  const save = useAction(saveRescueFile);
  return (
    <Section title="Rescue file">
      <Card>
        <Stack>
          <Text variant="sm" tone="muted">
            A copy of everything that waits to upload. Save one before this device is repaired or replaced.
          </Text>
          <Row wrap>
            <Button
              variant="secondary"
              icon="download-outline"
              title="Save a copy"
              loading={save.busy}
              onPress={save.run}
            />
            {canRestore && <Button variant="ghost" title="Restore from a file" onPress={restoreRescueFile} />}
          </Row>
        </Stack>
      </Card>
    </Section>
  );
}

/**
 * On the desktop host this is false whatever the state says. Elsewhere only a refusal or a browser
 * without support counts, and other states raise no warning.
 */
const isUnprotected = (state: StoragePersistenceSnapshot['state']): boolean =>
  !isDesktopHost() && ['denied', 'unsupported'].includes(state);

/** A browser that has refused may agree once the app is installed. Some ask whoever presses. */
async function askForProtection(): Promise<void> {
  // This asks the browser, while the banner below only reads the present state. That is why it
  // runs on a press and not on showing the screen.
  const { state } = await ensureStoragePersistence();
  if (state === 'persisted') return showSuccessToast(describeStoragePersistence(state));
  const question = 'Install the app on this device, and the browser keeps its data. Show how?';
  if (await confirm('The browser did not agree', question, { confirmText: 'Show me' }))
    window.open(getDownloadPageUrl(), '_blank', 'noopener');
}

/** Before a sale is lost, and where somebody looks whose sales have not gone up. */
export function StorageProtection() {
  // Only looks at the state, so showing the banner does not itself ask for anything.
  const storage = useLocalQuery(() => getStoragePersistenceSnapshot(), []);
  const ask = useAction(async () => {
    await askForProtection();
    // Reads the state again whatever the answer was. Once it is `persisted` the banner disappears
    // by itself.
    storage.reload();
  });
  const state = storage.data?.state;
  // While the state is still being read there is nothing to say, so no warning flashes up before
  // the answer is known.
  if (!state || !isUnprotected(state)) return null;
  return (
    <Banner
      tone="warning"
      action={<Button size="sm" variant="secondary" title="Protect it" loading={ask.busy} onPress={ask.run} />}
    >
      {describeStoragePersistence(state)}
    </Banner>
  );
}

/**
 * Gathers all that the section shows in one object. The reads run one after another, and one that
 * fails rejects the whole, so the section does not appear with some of its figures missing.
 */
const readStorage = async (db?: LocalDb) => ({
  snapshot: await getDeviceStorageSnapshot(db),
  protection: (await getStoragePersistenceSnapshot()).state,
  deviceId: await getOrCreateDeviceId(),
  isAppSaved: await isWholeAppSaved(),
});

/**
 * Asks without the destructive mark, since only the record of finished uploads goes. The number
 * that was cleared becomes the text of the toast.
 */
const clearHistory = () =>
  askThenAct(
    {
      confirmTitle: 'Clear the sent history?',
      confirmBody: 'This removes only the record of changes that are already online.',
      confirmAction: 'Clear history',
    },
    async () => showSuccessToast(countChanges(await clearSyncedQueueNow(), 'cleared from the history')),
  );

/**
 * Like `clearHistory`, it resolves after a no too, and `askThenAct` shows a failure of the work.
 */
const freeSpace = () =>
  askThenAct(
    {
      confirmTitle: 'Free up space?',
      confirmBody:
        'Settled sales older than 180 days and stock movements older than 90 leave this device. They stay online.',
      confirmAction: 'Free up space',
    },
    async () => {
      const { trimmedTransactions, bytesFreed } = await freeUpDeviceSpace();
      // Nothing was done only if both numbers are zero. Removed sales with no bytes won back still
      // count as a result.
      if (trimmedTransactions + bytesFreed === 0) return showInfoToast('There are no old sales to remove.');
      // The second sentence appears only with a gain. For 12 sales and 0 bytes the toast reads
      // "Old sales removed from this device: 12." and stops there.
      const won = bytesFreed > 0 ? ` ${formatBytes(bytesFreed)} are free again.` : '';
      showSuccessToast(`Old sales removed from this device: ${trimmedTransactions}.${won}`);
    },
  );

/**
 * Everyone sees the figures, the warnings and the lines for support, but the buttons that remove
 * data need `canManage`. The text on protection is left out in the unprotected states, which are
 * those `StorageProtection` has a banner for.
 */
export function DeviceStorageSection({ canManage }: { canManage: boolean }) {
  const storage = useLocalQuery(readStorage, [], { once: true });
  // One action serves both tidying buttons and takes the work as its argument, so `busy` is
  // shared: clearing the history also shows as loading on "Free up space".
  const { run, busy } = useAction(async (tidy: () => Promise<void>) => {
    await tidy();
    // Runs after a declined question or a failed cleaning as well, because `askThenAct` resolves
    // in those cases. Reading once more does no harm, and after a real cleaning the figures would
    // otherwise be out of date.
    storage.reload();
  });
  return (
    <Section title="This device">
      <Card>
        <LoadState of={storage}>
          {({ snapshot, protection, deviceId, isAppSaved }) => (
            <Stack>
              <KeyValueList
                items={[
                  { label: 'Without a network', value: isAppSaved ? 'Ready' : 'Not ready: still fetching the app' },
                  { label: 'Offline data', value: formatBytes(snapshot.dbBytesApprox) },
                  { label: 'Products', value: snapshot.productCount },
                  { label: 'Sales', value: snapshot.saleCount },
                ]}
              />
              {!isUnprotected(protection) && (
                <Text variant="sm" tone="muted">
                  {describeStoragePersistence(protection)}
                </Text>
              )}
              {getDeviceStorageWarnings(snapshot).map((warning) => (
                <Banner key={warning} tone="warning">
                  {warning}
                </Banner>
              ))}
              {canManage && (
                <Row wrap>
                  <Button variant="secondary" title="Free up space" loading={busy} onPress={() => run(freeSpace)} />
                  <Button variant="ghost" title="Clear sent history" onPress={() => run(clearHistory)} />
                  <ClearOfflineDataButton />
                </Row>
              )}
              <CollapsibleSection title="For support">
                {[`Device ID: ${deviceId}`, ...formatCacheUsageLines(snapshot)].map((line) => (
                  <Text key={line} variant="sm" tone="muted">
                    {line}
                  </Text>
                ))}
              </CollapsibleSection>
            </Stack>
          )}
        </LoadState>
      </Card>
    </Section>
  );
}
