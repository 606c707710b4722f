/*
 * Turns the sync activity log into a short list of rows. Skipped cycles go first, then cycles that
 * sent nothing unless they head the list, and what is left is cut to eight before it is put into
 * words. Nothing here sorts, so the entries must arrive newest first.
 */
import { formatRecentTime } from '#lib/calendar/index.ts';
import type { SyncActivityEntry } from '#services/sync/health/audit.ts';
import { inDeviceWords } from '#services/sync/health/device-words.ts';
import { countChanges } from '#services/sync/health/queue-kind.ts';
import { EmptyState, ListRow, VirtualList } from '#ui/index.ts';

const SHOWN_CYCLES = 8;

function cycleText({ outcome, succeeded }: SyncActivityEntry): string {
  // A count above zero wins over the outcome: a cycle that sent 3 changes and then failed still
  // reads as 3 sent.
  if (succeeded) return countChanges(succeeded, 'sent');
  return outcome === 'success' ? 'Checked for updates' : 'Could not finish';
}

export function RecentCycles({ activity }: { activity: SyncActivityEntry[] }) {
  // Skipped cycles must go before the index is used below, or a skipped entry at the head would
  // take the place kept for the newest.
  const cycles = activity.filter(({ outcome }) => outcome !== 'skipped');
  // Of the cycles that sent nothing, only the newest is news.
  const worthTelling = cycles.filter(({ succeeded }, index) => succeeded || index === 0).slice(0, SHOWN_CYCLES);
  return (
    <VirtualList
      surface
      label="Recent syncs"
      rows={worthTelling}
      empty={<EmptyState icon="time-outline" title="No sync yet" />}
      renderRow={(cycle) => (
        <ListRow
          title={cycleText(cycle)}
          subtitle={cycle.reason && inDeviceWords(cycle.reason)}
          note={formatRecentTime(cycle.timestamp)}
        />
      )}
    />
  );
}
