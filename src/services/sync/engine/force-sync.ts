import { triggerForegroundSync } from '#services/outbox/triggers.ts';

/** For a user who doubts the connection: it is made anew first. */
export async function forceSync(): Promise<void> {
  const { socketService } = await import('../socket/socket-service.ts');
  await socketService.reconnect();
  await triggerForegroundSync('manual');
}
