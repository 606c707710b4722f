// The rescue pack as a file that a person keeps, and brings back.
import { errorMessage } from '#lib/values.ts';
import { pickFile, readDocumentPickerText } from '#platform/capabilities/pickers.ts';
import { downloadTextFileInBrowser } from '#platform/download.ts';
import { requireStoreId } from '#services/auth/store-context.ts';
import { publishQueueSummaryToEvents } from '#services/outbox/summary.ts';
import { requestSync } from '#services/outbox/triggers.ts';
import { backupPendingUploadsBeforeUpdate } from './backup.ts';
import { importRescuePack } from './import-pack.ts';
import { buildRescuePack, type ImportCounts, NOTHING_IMPORTED, parseRescuePack, type RescuePack } from './pack.ts';
import { restoreIntoNewDatabase } from './restore.ts';

/**
 * An empty queue is a success of its own kind: there is a pack, but no file has been saved.
 */
type ExportResult = { ok: true; pack: RescuePack; empty: boolean } | { ok: false; error: string };

interface ImportResult extends ImportCounts {
  ok: boolean;
  error?: string;
}

export async function exportAndShareRescuePack({ storeId }: { storeId?: string } = {}): Promise<ExportResult> {
  try {
    // Comes before the pack is built, so that work which this brings back into the queue is in the
    // file as well.
    await restoreIntoNewDatabase();
    const pack = await buildRescuePack(storeId ?? (await requireStoreId()));
    // Returns before the silent backup and the download, so an empty pack makes no file.
    if (pack.queue.length === 0) return { ok: true, pack, empty: true };
    const backup = await backupPendingUploadsBeforeUpdate();
    // Only a warning, since the person still gets the file, which does not depend on the silent
    // copy.
    if (!backup.ok) console.warn('[EmergencyRescue] Silent backup failed during export:', backup.error);
    // The first 19 characters of an ISO time end with the seconds, so a time of 14:05:09.123 goes
    // into the name as 14-05-09. Windows allows no colon in a file name.
    const name = `tavo-pos-pending-uploads-${pack.exportedAt.slice(0, 19).replaceAll(':', '-')}.json`;
    downloadTextFileInBrowser(name, JSON.stringify(pack), 'application/json');
    return { ok: true, pack, empty: false };
  } catch (error) {
    return { ok: false, error: errorMessage(error, 'Could not export backup') };
  }
}

export async function pickAndImportRescuePack({ storeId }: { storeId?: string } = {}): Promise<ImportResult> {
  try {
    // Settled before the picker opens, so without a store nobody is asked for a file.
    const target = storeId ?? (await requireStoreId());
    const file = await pickFile('application/json,text/plain,*/*');
    if (!file) return { ok: false, error: 'No file selected', ...NOTHING_IMPORTED };
    const pack = parseRescuePack(await readDocumentPickerText({ file }));
    // A file that a person picks is taken without comparing its checksum; parseRescuePack has
    // checked its outer form by now.
    const counts = await importRescuePack(pack, target, { skipChecksum: true });
    // Not awaited: the rows are in by then, and a summary that fails must not turn the import into
    // a failure.
    void publishQueueSummaryToEvents().catch((error) => console.warn('[EmergencyRescue] No new summary:', error));
    requestSync();
    return { ok: true, ...counts };
  } catch (error) {
    // Whatever throws above ends as a result with a message and counts of zero, so callers need no
    // catch of their own.
    return { ok: false, error: errorMessage(error, 'Could not restore rescue pack'), ...NOTHING_IMPORTED };
  }
}
