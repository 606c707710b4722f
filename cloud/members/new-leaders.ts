/*
 * Turns changes in store_members into messages. A member who runs the outlet after a change but
 * did not before is announced to its other leaders, along with whoever gave them the job.
 */
import { jobOf, RUNS_OUTLET } from '#lib/trade/people/rights.ts';
import { firstText, type JsonRecord } from '#lib/values.ts';
import type { RowChange } from '../core/change-log.ts';
import type { Cloud } from '../core/cloud.ts';
import { tellOf } from '../messages/send.ts';
import { displayName, leadersOf } from './members.ts';

const runsOutlet = (member: JsonRecord | undefined): boolean =>
  member?.status === 'active' && RUNS_OUTLET.includes(String(member.role));

/** Call after each request. Whoever finds the till of somebody who runs the outlet open could give themselves that job. */
export function tellOfNewLeaders(cloud: Cloud): void {
  cloud.logChanges();
  // A missing `before` counts as not running the outlet, so a new row is told of like a promotion.
  // So is a leader whose status becomes active again.
  const isNew = ({ table, row, before }: RowChange) =>
    table === 'store_members' && runsOutlet(row) && !runsOutlet(before);
  for (const { row, by = null } of cloud.changes.filter(isNew)) {
    const store_id = String(row.store_id);
    // Who was invited has added themselves.
    const chosenBy = by === row.user_id ? firstText(row.invited_by) : by;
    const deed = {
      store_id,
      by: chosenBy,
      type: 'new_leaders',
      subject: 'More people run the outlet',
      body: `${displayName(cloud, chosenBy)} has given them this job. Please see whether that was meant to be.`,
      at: cloud.nowIso(),
      line: `${displayName(cloud, String(row.user_id))}, ${jobOf(String(row.role))?.title}`,
    };
    // Read after the change, so the new leader can be among them and is taken out by member id.
    const readers = leadersOf(cloud, store_id);
    tellOf(
      cloud,
      deed,
      readers.filter(({ id }) => id !== row.id),
    );
  }
}
