/*
 * Holds the state of a move of customers and carries the move out. The roster supplies the reps
 * and counts; together with the source and the settings it yields the possible destinations, the
 * valid target and the summary line. The action checks the connection and the target, applies a
 * cover or a transfer to the ticked customers, reports the outcome and then clears the selection.
 * The views receive all this as one object and change it through the functions in it.
 */
import { useState } from 'react';
import type { LocalDb } from '#db/types.ts';
import { useLocalQuery } from '#features/shared/use-local-query.ts';
import { firstText } from '#lib/values.ts';
import { isOnline } from '#platform/network.ts';
import {
  applyAssignmentCovers,
  applyAssignmentTransfers,
  countAssignmentCustomers,
  destDisplayName,
  listAssignmentReps,
} from '#services/customers/books/assignment.ts';
import { type BookRow, countUnownedBookCustomers, type OwnerFilter } from '#services/customers/books/rows.ts';
import { confirm, showErrorToast, showInfo, showSuccessToast, useAction } from '#ui/index.ts';
import {
  type AssignmentMode,
  assignmentSummaryLine,
  composeCoverReason,
  type DurationKey,
  destinationOptions,
  selectedCountLabel,
  sourceDisplayName,
  sourceFromOwnerId,
  summaryTypeLabel,
} from './assignment-labels.ts';

/**
 * None of the three reads needs the result of another, so they run side by side. If one fails, the
 * whole roster fails.
 */
async function loadRoster(storeId: string, db?: LocalDb) {
  const [reps, poolCount, totalCount] = await Promise.all([
    listAssignmentReps(storeId, db),
    countUnownedBookCustomers(storeId, db),
    countAssignmentCustomers(storeId, { kind: 'all' }, db),
  ]);
  return { reps, poolCount, totalCount };
}

export type Roster = Awaited<ReturnType<typeof loadRoster>>;

/** The move that is being put together: whose customers, which of them, to whom and why. */
export function useAssignment(storeId: string, initialMode: AssignmentMode, initialCustomer: BookRow | null) {
  const roster = useLocalQuery((db) => loadRoster(storeId, db), [storeId]);
  // A customer handed in seeds four states: their owner becomes the source, they are the one tick,
  // their name fills the search, and the settings start open. Without one, the search covers all
  // sources with nothing ticked.
  const [source, setSource] = useState<OwnerFilter>(
    initialCustomer ? sourceFromOwnerId(initialCustomer.ownerUserId) : { kind: 'all' },
  );
  const [selectedIds, setSelectedIds] = useState<ReadonlySet<string>>(
    new Set(initialCustomer ? [initialCustomer.id] : []),
  );
  const [settings, setSettings] = useState({ mode: initialMode, destId: '', reason: '', duration: '7' as DurationKey });
  const [search, setSearch] = useState(initialCustomer?.name ?? '');
  const [isSettingsOpen, setSettingsOpen] = useState(initialCustomer !== null);
  const [doneCount, setDoneCount] = useState<number | null>(null);

  const { mode, reason, duration } = settings;
  const reps = roster.data?.reps ?? [];
  const destinations = destinationOptions(reps, source, mode);
  // The rep who was picked may have become the source since, or have left. Empty is the pool.
  const destId = destinations.some(({ userId }) => userId === settings.destId) ? settings.destId : '';
  const isCover = mode === 'temp';
  // An empty target depends on the mode: for a cover it is a choice still to be made, for a
  // transfer it is the pool.
  const targetName = isCover && !destId ? 'no rep yet' : destDisplayName(destId, reps);
  const count = selectedIds.size;
  const summary = assignmentSummaryLine({
    count,
    sourceName: sourceDisplayName(source, reps),
    targetName,
    mode,
    duration,
  });

  // The checks come before any state is changed, so leaving early keeps the ticks and settings.
  // Only a transfer asks for confirmation. With 3 done and 2 failed, the user gets a toast about
  // the 3 and a dialog about the 2.
  const execute = useAction(async () => {
    if (count === 0) return;
    if (!(await isOnline()))
      return showErrorToast(isCover ? 'Connect to start a cover.' : 'Connect to transfer ownership.');
    if (isCover && !destId) return showErrorToast('Pick a Sales Rep to cover.');
    if (!isCover && !(await confirm(summaryTypeLabel(mode), summary, { confirmText: 'Transfer' }))) return;

    // From here the count is no longer null, which makes the fields inert and the button show
    // loading. The batch then raises it through onProgress.
    setDoneCount(0);
    const batch = { storeId, customerIds: [...selectedIds], onProgress: setDoneCount };
    // A cover can't have an empty destId here, as that was turned away above; a transfer turns it
    // into null for the pool. The duration is passed on only as part of the reason text.
    const { ok, failed, lastError } = await (isCover
      ? applyAssignmentCovers({ ...batch, repUserId: destId, reason: composeCoverReason(reason, duration) || null })
      : applyAssignmentTransfers({ ...batch, toOwnerId: destId || null, reason: firstText(reason) }));
    if (ok > 0) {
      showSuccessToast(
        isCover
          ? `Temporary cover started for ${selectedCountLabel(ok)} with ${targetName}`
          : `Permanently transferred ${selectedCountLabel(ok)} to ${targetName}`,
      );
    }
    // A dialog: a second toast would take the place of the first.
    if (failed > 0)
      showInfo(`Could not ${isCover ? 'cover' : 'transfer'} ${selectedCountLabel(failed)}.`, lastError ?? '');
    setDoneCount(null);
    setSelectedIds(new Set());
    setSearch('');
    setSettingsOpen(false);
  });

  // The order counts: the spread brings the destId as it was picked, and the checked destId
  // further down must replace it.
  return {
    ...settings,
    roster,
    source,
    selectedIds,
    search,
    setSearch,
    destinations,
    destId,
    summary,
    /** Null while no batch runs. */
    doneCount,
    /** On a phone, where the settings lie over the list. */
    isSettingsOpen,
    setSettingsOpen,
    execute,
    // Merges into the latest settings, so two changes in a row don't undo each other.
    change: (changes: Partial<typeof settings>) => setSettings((last) => ({ ...last, ...changes })),
    chooseSource(next: OwnerFilter) {
      // Nobody covers for those who don't come back.
      if (next.kind === 'owner' && reps.some(({ userId, hasLeft }) => hasLeft && userId === next.ownerUserId))
        setSettings((last) => ({ ...last, mode: 'perm' }));
      // Ticks and search belong to the former source. If the ticks stayed, customers of that
      // source could be moved along with the new ones.
      setSource(next);
      setSelectedIds(new Set());
      setSearch('');
    },
    // Serves a single row as well as many. The set is copied because React needs a new object to
    // notice the change, and ticking an id twice has no further effect.
    tick(ids: readonly string[], ticked: boolean) {
      if (execute.busy) return;
      const next = new Set(selectedIds);
      for (const id of ids) ticked ? next.add(id) : next.delete(id);
      setSelectedIds(next);
    },
  };
}

export type Assignment = ReturnType<typeof useAssignment>;
