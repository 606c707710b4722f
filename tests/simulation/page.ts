// The program of a simulated till: the app without its screens. Every page load runs a copy of its own.
import { setDatabaseDriver } from '#db/driver/index.ts';
import type { DatabaseDriver } from '#db/driver/protocol.ts';
import { setRandomSource } from '#lib/ids.ts';
import { setClock } from '#lib/time.ts';
import { authHooks } from '#services/auth/hooks.ts';
import { type Fetch, setApiFetch } from '#services/cloud/transport.ts';
import { converge } from '#services/sync/download/convergence.ts';
import { importerOver } from '#services/sync/download/receiving/receive-and-save.ts';
import { setImporter } from '#services/sync/download/worker/importer.ts';
import { wireAllocations } from '../../src/start/allocations.ts';
import { wireApiToSession } from '../../src/start/auth.ts';
import { wireRescue } from '../../src/start/rescue.ts';
import { wireReturns } from '../../src/start/returns.ts';
import { wireSyncEngine } from '../../src/start/sync.ts';

export { sharedDb as db } from '#db/connection.ts';
export { withDbTransaction } from '#db/transaction.ts';
export { noteFirstScreen } from '#platform/first-screen.ts';
export { setNetworkOnline } from '#platform/network.ts';
export { checkAuth } from '#services/auth/session/restore.ts';
export { login, loginWithOfflinePasscode } from '#services/auth/sign-in/login.ts';
export { reconnectOnlineWithPasscode } from '#services/auth/sign-in/reconnect.ts';
export { dispatchLiveCommand } from '#services/bayloft/live-service.ts';
export { loadSnapshot } from '#services/bayloft/snapshot.ts';
export { updateProduct } from '#services/catalog/products/update-product.ts';
export { updateChequeStatus } from '#services/customers/cheques/status.ts';
export { createCustomer, deleteCustomer, updateCustomer } from '#services/customers/customer-records.ts';
export { recordCreditTransaction } from '#services/customers/ledger/ledger.ts';
export { recordVisitActivity } from '#services/field/activities/visit-activities.ts';
export { beginVisit, discardBlankVisit, endVisit, getActiveVisit } from '#services/field/agent-visit-service.ts';
export { checkoutDutySession, findOpenDutySession, startDutySession } from '#services/field/duty-session-service.ts';
export { fetchMyAgentBag } from '#services/field/van/agent-bag.ts';
export { recordInventoryAdjustment } from '#services/inventory/movements.ts';
export { reviewPayout, sendPayout, unansweredPayout } from '#services/marketplace/payouts/pay-out.ts';
export { listOpenQueueItems } from '#services/outbox/queries.ts';
export { syncEvents } from '#services/outbox/sync-events.ts';
export { isSyncInProgress, triggerForegroundSync } from '#services/outbox/triggers.ts';
export { recordCustomerSettlement } from '#services/sales/allocations/customer-payments.ts';
export { listUnpaidCustomerOrders, resolveDefaultAllocationLines } from '#services/sales/allocations/debt-lines.ts';
export { cancelUnpaidOrder } from '#services/sales/cancellation/cancel-order.ts';
export { voidSaleWithAccount } from '#services/sales/cancellation/void-with-account.ts';
export { markOrderDelivered } from '#services/sales/fulfillment/delivery/delivery.ts';
export { settleOutstandingSalePayment } from '#services/sales/fulfillment/settlement.ts';
export { writeSaleTransition } from '#services/sales/fulfillment/stages/transition.ts';
export { commitShortPick } from '#services/sales/fulfillment/stock/short-pick.ts';
export { reconcileEscrowPayoutBatches } from '#services/sales/payments/online/escrow.ts';
export { paymentService } from '#services/sales/payments/payment-service.ts';
export { returnItems } from '#services/sales/returns/return-items.ts';
export { loadReturnableSale } from '#services/sales/returns/returned-so-far.ts';
export { assignTransaction } from '#services/sales/transactions/assign-sale.ts';
export { getTransaction } from '#services/sales/transactions/stored-sale.ts';
export { voidTransaction } from '#services/sales/transactions/void-sale.ts';
export { fixDeviceAndWait } from '#services/support/repair/fix-device.ts';
export { rebuildDatabase, withTillAtRest } from '#services/support/repair/rebuild.ts';
export { downloadAndBootstrapStore } from '#services/sync/download/store/download-store.ts';
export { getLocalStoreStatus } from '#services/sync/download/store/local-status.ts';
export { startSync } from '#services/sync/engine/start-sync.ts';
export { initializeRealtimeSyncHandlers } from '#services/sync/events/handlers.ts';
export { getSyncRecoveryState } from '#services/sync/recovery/recovery-state.ts';
export { resolveReviewKeepServer, sendReviewedAgain } from '#services/sync/review/decisions.ts';
export { socketService } from '#services/sync/socket/socket-service.ts';
export { dropCartIfSold, saleIdOfCart } from '#services/till/checkout/open-sale.ts';
export { useAuthStore } from '#stores/auth-store.ts';
export { liveTillHasWork } from '#stores/cart-store.ts';
export { wireHealers } from '../../src/start/sync.ts';
export * from './week/figures.ts';
export * from './week/register.ts';

/**
 * What a page must not get for itself: time, chance, storage and the network. A day can be played
 * again from its seed only as long as these four come from the simulation.
 */
export interface Surroundings {
  now(): number;
  /**
   * Ids are made from these bytes, so two pages that got the same ones would make the same ids.
   */
  randomBytes(count: number): Uint8Array;
  database: DatabaseDriver;
  /**
   * Line.fetchFor makes one of this type. It is bound to one page by isAlive, so a new page needs
   * a fetch of its own.
   */
  fetch: Fetch;
}

/**
 * Call this in each copy of the program before its exports are used. Functions such as
 * updateProduct take no clock, database or fetch from the caller, so they depend on what is set
 * here. The sources go in first and the wiring after them, so that whatever the wiring starts
 * already finds the simulated ones.
 */
export function wire({ now, randomBytes, database, fetch }: Surroundings): void {
  setClock(now);
  setRandomSource(randomBytes);
  setDatabaseDriver(database);
  setApiFetch(fetch);
  // The importer makes requests too, and gets the same fetch. Otherwise a download of the outlet
  // would go round the faults, delays and breaks that the fetch brings with it. It is built when
  // asked for, not here.
  setImporter(() => importerOver(fetch));
  // From here on the app's own start modules join the services. A connection that is added inside
  // one of these five functions reaches the simulated till by itself; a new function has to be
  // called here too.
  wireApiToSession();
  // wireHealers comes from the same module but is not called here. It is exported above, so that
  // the user of the page settles when it runs.
  wireSyncEngine();
  wireAllocations();
  wireReturns();
  wireRescue();
  // The auth services get converge through their hooks, and this is the one place in the page
  // program that hands it over.
  authHooks.hang({ converge });
}
