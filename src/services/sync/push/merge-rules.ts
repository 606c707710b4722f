// How a change is laid over a record that another device has changed meanwhile. Null leaves it to a person.
import { asRecord, firstNumber, firstText, isRecord, type JsonRecord } from '#lib/values.ts';
import { mergeCustomerConflict } from '#services/customers/upload-payloads.ts';
import { stageRankOf, stageTextOf } from '#services/outbox/compaction.ts';
import type { PushConflict } from './types.ts';

type Merge = (local: JsonRecord, conflict: PushConflict) => JsonRecord | null;

export const serverVersionOf = (conflict: PushConflict): number | null =>
  firstNumber(conflict.server_version, asRecord(conflict.server).version);

export const conflictHint = (strategy: string, { server, client, message }: PushConflict) => ({
  strategy,
  server: server ?? null,
  client: client ?? null,
  message: message ?? null,
});

/** The movement is played again on top of the cloud's figure. */
export const mergeInventoryDeltaConflict: Merge = (local, conflict) => {
  const server = asRecord(conflict.server);
  const delta = firstNumber(local.quantity_change ?? local.delta);
  const quantity = firstNumber(
    server.quantity_after ??
      server.quantity_base ??
      server.quantity ??
      server.current_quantity ??
      server.stock_quantity ??
      server.location_quantity ??
      asRecord(server.server_location_balance).quantity_base,
  );
  if (delta === null || quantity === null) return null;
  return {
    ...local,
    quantity_before: quantity,
    quantity_after: quantity + delta,
    version: server.version ?? local.version,
    merged_from_conflict: true,
    conflict_hint: { strategy: 'merge_delta', server, delta, message: conflict.message ?? null },
  };
};

/** The cloud's record, at the further of the two stages. */
export const mergeFulfilmentConflict: Merge = (local, conflict) => {
  const { server } = conflict;
  if (!isRecord(server)) return null;
  return {
    ...local,
    ...server,
    fulfillment_status: stageTextOf(stageRankOf(local) >= stageRankOf(server) ? local : server),
    version: (serverVersionOf(conflict) ?? 0) + 1,
    conflict_resolution: 'client_wins',
    conflict_hint: conflictHint('client_wins', conflict),
  };
};

/** The cloud's sale, unless they disagree on whether it is paid or void: money is never merged away. */
const mergeSaleConflict: Merge = (local, conflict) => {
  const { server } = conflict;
  if (!isRecord(server)) return null;
  const sale = asRecord(local.transaction);
  const ours = firstText(sale.payment_status);
  const theirs = firstText(server.payment_status) ?? 'pending';
  if (ours && ours !== theirs && ours !== 'pending' && theirs !== 'pending') return null;
  const transaction = { ...sale, ...server, payment_status: theirs === 'pending' ? (ours ?? theirs) : theirs };
  return { ...local, transaction, conflict_hint: conflictHint('prefer_server', conflict) };
};

/** The cloud's visit, filled up with what only this device knows. An ended visit never becomes active again. */
const mergeVisitConflict: Merge = (local, conflict) => {
  const { server } = conflict;
  if (!isRecord(server)) return null;
  const known = Object.fromEntries(Object.entries(server).filter(([, value]) => value !== null));
  const status = server.status === 'active' ? local.status : (server.status ?? local.status);
  return { ...local, ...known, status, conflict_hint: conflictHint('prefer_server', conflict) };
};

/** The edit on top of the cloud's product. Stock is never an edit's to set, and a deleted product is not revived. */
const rebaseProductConflict: Merge = (local, conflict) => {
  const { server } = conflict;
  if (!isRecord(server) || (server.deleted_at && !local.deleted_at)) return null;
  return {
    ...server,
    ...local,
    stock_quantity: server.stock_quantity,
    version: (serverVersionOf(conflict) ?? 0) + 1,
    conflict_hint: conflictHint('rebase-product-intent', conflict),
  };
};

export const MERGE_RULES: Partial<Record<string, { strategy: string; merge: Merge }>> = {
  inventory: { strategy: 'merge-inventory', merge: mergeInventoryDeltaConflict },
  customers: { strategy: 'client_wins', merge: mergeCustomerConflict },
  orders: { strategy: 'client_wins', merge: mergeFulfilmentConflict },
  transactions: { strategy: 'prefer_server', merge: mergeSaleConflict },
  agent_visits: { strategy: 'prefer_server', merge: mergeVisitConflict },
  products: { strategy: 'rebase-product-intent', merge: rebaseProductConflict },
};
