/*
 * Starts the device's background work without holding up the first screen.
 */
import { cloudKnown } from '#platform/api-base-url.ts';
import { firstScreenStands } from '#platform/first-screen.ts';
import { isDesktopHost } from '#platform/runtime.ts';
import { ensureStoragePersistence } from '#platform/storage-persistence.ts';
import { connectSocketWithSession } from '#services/sync/socket/follow-session.ts';

export function wireDevice(): void {
  void ensureStoragePersistence();
  // Both promises must be fulfilled before the socket connects; their order does not matter.
  void Promise.all([firstScreenStands, cloudKnown]).then(connectSocketWithSession);
  if (isDesktopHost()) void import('#services/desktop/lifecycle.ts').then((host) => host.installDesktopHostLifecycle());
}
