/*
 * Lets a manager change a team member's job and extra packs in a sheet. The editor loads the
 * current choices, overlays the unsaved draft and hands the result to the save routine, while the
 * sheet itself is a plain frame with Cancel and Save. When a member is being made a sales rep, a
 * van inventory can be chosen as well. After a successful save the related team queries are
 * refreshed and the sheet closes.
 */
import { type ReactNode, useState } from 'react';
import { refreshQueries, useCloudQuery } from '#features/shared/use-cloud-query.ts';
import { isSalesRepJob } from '#services/auth/permissions/jobs.ts';
import type { FieldStockChoice } from '#services/auth/staff/invitations.ts';
import type { StaffMember } from '#services/auth/staff/staff-member.ts';
import { type JobAssignment, type OUTLET_JOB_WORDS, saveJobChange } from '#services/merchant/job-change.ts';
import { jobChoicesQuery, merchantTeamQuery, outletMembersQuery } from '#services/merchant/queries.ts';
import { Banner, Button, LoadState, Sheet, Stack, useAction } from '#ui/index.ts';
import { StaffJobPicker, VanInventoryChoice } from './job-picker.tsx';

interface SheetProps {
  visible: boolean;
  onClose(): void;
  /** Without it there is nothing to save yet. */
  onSave?(): void;
  /**
   * Locks Cancel and marks the sheet busy, so it is not dismissed by that button halfway through a
   * save.
   */
  saving?: boolean;
  memberName?: string;
  children: ReactNode;
}

/**
 * The rest props are `visible` and `onClose`, passed straight to the sheet; Cancel uses the same
 * `onClose`.
 */
export function ChangeRoleSheet({ onSave, saving = false, memberName, children, ...sheet }: SheetProps) {
  return (
    <Sheet
      {...sheet}
      title="Change role"
      subtitle={memberName}
      width={400}
      style={{ maxHeight: 'min(88%, 720px)' }}
      busy={saving}
      footer={
        <>
          <Button variant="secondary" title="Cancel" disabled={saving} onPress={sheet.onClose} />
          <Button title="Save" loading={saving} disabled={!onSave} onPress={onSave} />
        </>
      }
    >
      <Stack gap="group">{children}</Stack>
    </Sheet>
  );
}

interface EditorProps {
  member: StaffMember;
  merchantId: string | null;
  words: typeof OUTLET_JOB_WORDS;
  onClose(): void;
}

/** The sheet with its picker, starting from what the member holds in the cloud now. */
export function JobEditor({ member: { memberId, storeId, displayName }, merchantId, words, onClose }: EditorProps) {
  const choices = useCloudQuery(jobChoicesQuery, { merchantId, storeId });
  // Undefined until the first change in the picker, so the values shown follow the loaded member
  // up to then.
  const [draft, setDraft] = useState<JobAssignment>();
  const [van, setVan] = useState<FieldStockChoice | null>(null);
  // Looked up in the loaded choices rather than taken from the prop, which may be older. It is
  // undefined while loading and when the person has left, and Save is disabled in both cases.
  const member = choices.data?.members.find((each) => each.memberId === memberId);
  // Untouched, a member with the role `r` and the packs 1 and 2 gives `{ roleKey: r, packIds: [1,
  // 2] }`. The first change replaces this as a whole, which works because the picker hands back a
  // full assignment.
  const assignment = draft ?? (member && { roleKey: member.role, packIds: member.packs.map(({ id }) => id) });

  const save = useAction(async () => {
    if (!member || !assignment) return;
    // A falsy result keeps the sheet open with the draft intact. If the packs could not be loaded,
    // the member's own stand in for them, so the packs already held can still be resolved.
    if (!(await saveJobChange({ member, assignment, van, packs: choices.data?.packs ?? member.packs }, words))) return;
    // Runs in the background; the sheet closes without waiting for the lists.
    void refreshQueries(jobChoicesQuery, outletMembersQuery, merchantTeamQuery);
    onClose();
  });

  return (
    <ChangeRoleSheet
      visible
      memberName={displayName}
      saving={save.busy}
      onSave={member && (() => void save.run())}
      onClose={onClose}
    >
      <LoadState of={choices} empty="This person is no longer a member." isEmpty={() => !member}>
        {({ personas, packs }) =>
          member &&
          assignment && (
            <>
              <StaffJobPicker
                value={assignment}
                onChange={setDraft}
                personas={personas}
                packs={packs?.map((pack) => ({
                  ...pack,
                  // One that the member has may be unticked, and ticked again.
                  grantable: pack.grantable || member.packs.some(({ id }) => id === pack.id),
                }))}
                disabled={save.busy}
              />
              {!packs && (
                <Banner tone="warning">Role packs could not be loaded. This member keeps the ones they have.</Banner>
              )}
              {isSalesRepJob(assignment.roleKey) && !isSalesRepJob(member.role) && (
                <VanInventoryChoice member={member} value={van} onChange={setVan} disabled={save.busy} />
              )}
            </>
          )
        }
      </LoadState>
    </ChangeRoleSheet>
  );
}
