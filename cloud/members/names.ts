import type { Cloud } from '../core/cloud.ts';
import { save } from '../core/rows.ts';
import type { Patch } from '../core/tables.ts';
import { tellOf } from '../messages/send.ts';
import { displayName } from './members.ts';

/**
 * What people say of themselves. Reports and messages go by their names, those of earlier days too, so whoever takes
 * another one is read about: it may be a colleague's.
 */
export function saveOwnDetails(cloud: Cloud, userId: string, details: Patch<'users'>): void {
  const before = displayName(cloud, userId);
  save(cloud, 'users', { ...details, id: userId });
  const name = displayName(cloud, userId);
  if (name === before) return;
  // Also where they have worked before: what they did there bears the new name too.
  for (const { store_id } of cloud.db.where('store_members', { user_id: userId, deleted_at: null })) {
    tellOf(cloud, {
      store_id,
      by: userId,
      type: 'other_name',
      subject: `${before} has another name now`,
      body: 'All reports go by the new name, also those of earlier days. Please see whether it is right.',
      line: `${before} is now called ${name}`,
    });
  }
}
