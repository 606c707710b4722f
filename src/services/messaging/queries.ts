/*
 * Loads a store's mailbox and the statistics of one message through messageService, passing the
 * query's signal on to each request.
 */
import { cloudQuery } from '#services/cloud/query.ts';
import { messageService } from './message-service.ts';

export const mailboxQuery = cloudQuery({
  name: 'messaging/mailbox',
  async fetch({ storeId, withSent }: { storeId: string; withSent: boolean }, signal) {
    // Both lists load at once, and a failure of either fails the whole mailbox.
    const [received, sent] = await Promise.all([
      messageService.getInbox(storeId, { includeDismissed: true }, signal),
      withSent ? messageService.getSentMessages(storeId, signal) : [],
    ]);
    return { received, sent };
  },
});

export const messageStatsQuery = cloudQuery({
  name: 'messaging/stats',
  fetch: ({ messageId }: { messageId: string }, signal) => messageService.getMessageStats(messageId, signal),
});
