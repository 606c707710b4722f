/**
 * Viewing takes an active store; managing storage or the queue takes either permission, whatever
 * the store.
 */
export function syncDetailsAccess(user: { merchantHome: boolean; settingsRead: boolean; hasActiveStore: boolean }) {
  const manages = user.merchantHome || user.settingsRead;
  return { canView: user.hasActiveStore, canManageStorage: manages, canManageQueue: manages };
}
