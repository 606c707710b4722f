/*
 * Passes the status of an ended sync cycle, whatever it is, to the backup.
 */
import { syncCycleEnded } from '#services/sync/signals.ts';

export function wireRescue(): void {
  syncCycleEnded.subscribe(async ({ result }) =>
    (await import('#services/sync/rescue/backup.ts')).followCycleWithBackup(result.status),
  );
}
