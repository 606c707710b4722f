/*
 * Keeps transfer data current while a screen is mounted, by refreshing the list, the single
 * transfer and the receive preview when the socket reports a transfer update.
 */
import { useEffect } from 'react';
import { refreshQueries } from '#features/shared/use-cloud-query.ts';
import { socketService } from '#services/sync/socket/socket-service.ts';
import { receivePreviewQuery, transferQuery, transfersQuery } from '#services/warehouse/queries.ts';

export const refreshTransfers = (): Promise<void> => refreshQueries(transfersQuery, transferQuery, receivePreviewQuery);

/** The other end ships or receives while this screen is open. */
export function useFollowedTransfers(): void {
  // The same module-level function goes to both calls, so the cleanup removes exactly the listener
  // that was added. The empty dependency list subscribes once per mount.
  useEffect(() => {
    socketService.on('transfer:update', refreshTransfers);
    return () => void socketService.off('transfer:update', refreshTransfers);
  }, []);
}
