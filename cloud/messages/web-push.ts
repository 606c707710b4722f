// No push service stands behind this cloud: what it would send is kept in `web_pushes`.
import { newSyncUuid } from '#lib/ids.ts';
import type { JsonRecord } from '#lib/values.ts';
import type { Cloud } from '../core/cloud.ts';
import { save } from '../core/rows.ts';
import type { Row } from '../core/tables.ts';

type Member = Row<'store_members'>;

/**
 * Bounds the whole table, not each member or outlet. With a highest rowid of 250, rows up to 150
 * are deleted and 151 to 250 stay.
 */
const KEPT_PUSHES = 100;

/** To the outlet's subscribed devices that this member was the last to use. */
export function pushToMember(cloud: Cloud, { store_id, user_id }: Member, payload: JsonRecord): void {
  for (const { id, device_id } of cloud.db.where('store_devices', { store_id, status: 'active' })) {
    const { push_token, last_used_by } = cloud.db.get('device_details', id) ?? {};
    // A device passes from hand to hand, so what counts is who used it last. One without details
    // falls back to an empty object and is skipped here.
    if (!push_token || last_used_by !== user_id) continue;
    save(cloud, 'web_pushes', { id: newSyncUuid(), device_id, push_token, payload });
    cloud.db.run('DELETE FROM web_pushes WHERE rowid <= (SELECT MAX(rowid) FROM web_pushes) - ?', KEPT_PUSHES);
  }
}

/**
 * Gives null when neither status nor role has changed. A changed status hides a changed role: who
 * is suspended and made a cashier at once is told of the suspension alone.
 */
function describeChange(before: Member, now: Member) {
  if (now.status === before.status) {
    const role = { newRole: now.role, roleVersion: now.role_version };
    return now.role === before.role ? null : { title: 'Role Changed', reason: 'role_changed', ...role };
  }
  if (now.status === 'active') return { title: 'Access Restored', reason: 'unsuspended' };
  if (now.status === 'revoked') return { title: 'Removed from Store', reason: 'removed' };
  // Reached by whatever status is neither active nor revoked.
  return { title: 'Access Suspended', reason: 'suspended', suspensionReason: now.suspension_reason };
}

export function pushMembershipChange(cloud: Cloud, before: Member, now: Member): void {
  const change = describeChange(before, now);
  if (!change) return;
  // The title is for display. What remains, with its reason, goes into `data`.
  const { title, ...details } = change;
  const { store_id, user_id } = now;
  const store_name = cloud.db.get('stores', store_id)?.name;
  const data = { type: 'sync', scope: 'members', store_id, store_name, user_id, ...details };
  pushToMember(cloud, now, { title, body: store_name, tag: 'members', silent: false, data });
}
