/*
 * Binds the warehouse reads to `cloudQuery`, each under a name of its own. A fetch takes its
 * parameters, a store or the id of one record, and passes the abort signal on to the function that
 * makes the request.
 */
import { cloudQuery } from '../cloud/query.ts';
import { getConsignment, getConsignments } from './consignments.ts';
import { getIsolationBalances } from './isolation.ts';
import { getSuppliers } from './suppliers.ts';
import { getTransfer, getTransfers, previewReceiveTransfer } from './transfers.ts';
import { getBusinessOutlets } from './warehouses.ts';

export const isolationQuery = cloudQuery({
  name: 'warehouse/isolation',
  fetch: ({ storeId }: { storeId: string }, signal) => getIsolationBalances(storeId, signal),
});

export const outletSuppliersQuery = cloudQuery({
  name: 'warehouse/outlet-suppliers',
  // The list is asked for without a store, so `storeId` does not reach the request; the parameter
  // only settles what a caller has to pass.
  fetch: (_: { storeId: string }, signal) => getSuppliers(signal),
});

export const businessOutletsQuery = cloudQuery({
  name: 'warehouse/outlets',
  fetch: (_: { storeId: string }, signal) => getBusinessOutlets(signal),
});

export const consignmentsQuery = cloudQuery({
  name: 'warehouse/consignments',
  fetch: ({ storeId }: { storeId: string }, signal) => getConsignments(storeId, signal),
});

export const consignmentQuery = cloudQuery({
  name: 'warehouse/consignment',
  fetch: ({ id }: { id: string }, signal) => getConsignment(id, signal),
});

export const transfersQuery = cloudQuery({
  name: 'warehouse/transfers',
  // The empty object holds the place of the filter, which comes before the signal: no type and no
  // status is asked for.
  fetch: ({ storeId }: { storeId: string }, signal) => getTransfers(storeId, {}, signal),
});

export const transferQuery = cloudQuery({
  name: 'warehouse/transfer',
  fetch: ({ id }: { id: string }, signal) => getTransfer(id, signal),
});

export const receivePreviewQuery = cloudQuery({
  name: 'warehouse/receive-preview',
  fetch: ({ id }: { id: string }, signal) => previewReceiveTransfer(id, signal),
});
