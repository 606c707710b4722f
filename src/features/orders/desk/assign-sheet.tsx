/*
 * Shows a sheet in which one staff member is picked to take the given orders. The members are
 * fetched and narrowed to those the viewer may assign to, the choice is kept as a user id, and
 * submit hands the matching member to onAssign, which does the assigning. The mode changes only
 * the wording.
 */
import { useState } from 'react';
import type { LocalDb } from '#db/types.ts';
import { useLocalQuery } from '#features/shared/use-local-query.ts';
import { counted } from '#lib/quantity.ts';
import { showWarningToast } from '#platform/toast.ts';
import { staffService } from '#services/auth/staff/staff-service.ts';
import { canAssignOrdersToOtherStaff } from '#services/sales/order-queue-scope.ts';
import { Button, Choices, LoadState, Sheet } from '#ui/index.ts';
import type { OrderViewer } from '../use-order-viewer.ts';
import { type Assignee, type Assignment, assigneeName } from './assigning.ts';

const TITLES = { single: 'Assign', batch: 'Batch & assign', reassign: 'Reassign' };

async function loadAssignees({ storeId, userId, role }: OrderViewer, db?: LocalDb): Promise<Assignee[]> {
  try {
    // A failed server fetch falls back to listMembers, so the toast below comes only when that
    // fails too.
    const members = await staffService
      .fetchMembersFromServer(storeId, undefined, db)
      .catch(() => staffService.listMembers(storeId, db));
    // Whoever may not assign to others is left with their own entry, or with none if it isn't
    // active.
    return members.filter(
      (member) => member.status === 'active' && (canAssignOrdersToOtherStaff(role) || member.userId === userId),
    );
  } catch (error) {
    showWarningToast('Could not load staff list');
    // Thrown on so that a failure isn't taken for an empty list.
    throw error;
  }
}

interface AssignSheetProps extends Pick<Assignment, 'mode'> {
  orders: readonly unknown[];
  viewer: OrderViewer;
  busy: boolean;
  onClose(): void;
  onAssign(member: Assignee): void;
}

export function AssignSheet({ mode, orders, viewer, busy, onClose, onAssign }: AssignSheetProps) {
  const members = useLocalQuery((db) => loadAssignees(viewer, db), [viewer.storeId], { once: true });
  const [chosenId, setChosenId] = useState(viewer.userId);
  // If the chosen id is not in the list, the first member stands in, so the one shown as chosen is
  // the one submitted. An empty list leaves this undefined, which disables the button and makes
  // submit do nothing.
  const chosen = members.data?.find(({ userId }) => userId === chosenId) ?? members.data?.[0];
  return (
    <Sheet
      visible
      title={TITLES[mode]}
      subtitle={counted(orders.length, 'order')}
      busy={busy}
      onClose={onClose}
      onSubmit={() => chosen && onAssign(chosen)}
      footer={
        <Button
          type="submit"
          title={mode === 'reassign' ? 'Reassign' : 'Assign'}
          fullWidth
          loading={busy}
          disabled={!chosen}
        />
      }
    >
      <LoadState of={members} empty="Nobody to assign to">
        {(all) => (
          <Choices
            label="Assign to"
            options={all.map((member) => ({
              id: member.userId,
              label: assigneeName(member),
              meta: member.userId === viewer.userId ? 'You' : undefined,
            }))}
            value={chosen?.userId ?? null}
            onChange={setChosenId}
          />
        )}
      </LoadState>
    </Sheet>
  );
}
