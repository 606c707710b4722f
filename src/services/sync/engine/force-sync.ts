import { triggerForegroundSync } from '#services/outbox/triggers.ts';
import { syncForUser } from './pull-now.ts';

/** For a user who doubts the connection: it is made anew first. */
export async function forceSync(): Promise<void> {
  await syncForUser(async () => {
    const { socketService } = await import('../socket/socket-service.ts');
    await socketService.reconnect();
    await triggerForegroundSync('manual');
  });
}
