/*
 * Keeps the open lists and papers of transfers and deliveries up to date by refreshing their
 * queries when the socket reports a change.
 */
import { useEffect } from 'react';
import { refreshQueries } from '#features/shared/use-cloud-query.ts';
import { socketService } from '#services/sync/socket/socket-service.ts';
import {
  consignmentQuery,
  consignmentsQuery,
  receivePreviewQuery,
  transferQuery,
  transfersQuery,
} from '#services/warehouse/queries.ts';

export const refreshTransfers = (): Promise<void> => refreshQueries(transfersQuery, transferQuery, receivePreviewQuery);
export const refreshDeliveries = (): Promise<void> => refreshQueries(consignmentsQuery, consignmentQuery);

/**
 * Also refreshes on 'connected', since updates sent while the connection was down did not arrive.
 * `refresh` must keep its identity between renders: it is a dependency of the effect, and `off`
 * has to name the function that `on` was given.
 */
function useFollowed(event: 'transfer:update' | 'consignment:update', refresh: () => Promise<void>): void {
  useEffect(() => {
    socketService.on(event, refresh).on('connected', refresh);
    return () => void socketService.off(event, refresh).off('connected', refresh);
  }, [event, refresh]);
}

/** The other end ships or receives while this screen is open. */
export const useFollowedTransfers = (): void => useFollowed('transfer:update', refreshTransfers);

/** A colleague posts or cancels an entry. */
export const useFollowedDeliveries = (): void => useFollowed('consignment:update', refreshDeliveries);
