import { jobLabel } from '#services/auth/permissions/jobs.ts';

/** Says that data of one scope has changed in the cloud, or that a membership has. */
export interface SyncPushMessage {
  type: 'sync';
  scope: string;
  reason?: string;
  store_id?: string;
  storeId?: string;
  store_name?: string;
  storeName?: string;
  /** Whose membership it is. Without it, that of whoever is signed in. */
  user_id?: string;
  silent?: boolean;
  newRole?: string;
  roleVersion?: number;
  suspensionReason?: string;
}

export interface PushContext {
  source: 'receive' | 'tap';
}

export const storeIdOfPush = (message: SyncPushMessage): string | undefined => message.store_id || message.storeId;

export function describePush({ reason, scope, newRole, suspensionReason }: SyncPushMessage) {
  switch (reason) {
    case 'role_changed': {
      const body = newRole ? `Your role has been changed to ${jobLabel(newRole)}` : 'Your role has been updated';
      return { title: 'Role Changed', body };
    }
    case 'suspended':
      return { title: 'Access Suspended', body: suspensionReason || 'Your access has been temporarily suspended' };
    case 'unsuspended':
      return { title: 'Access Restored', body: 'Your access has been restored' };
    case 'removed':
      return { title: 'Removed from Store', body: 'You have been removed from this store' };
    default:
      return { title: `Sync: ${scope}`, body: `Data sync triggered for ${scope}` };
  }
}
