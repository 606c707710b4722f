import { triggerForegroundSync } from './triggers.ts';

/** For a user who doubts the connection: it is made anew first. */
export async function forceSync(): Promise<void> {
  const { socketService } = await import('#services/cloud/socket/socket-service.ts');
  await socketService.reconnect();
  await triggerForegroundSync('manual');
}
