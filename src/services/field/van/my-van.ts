import type { LocalDb } from '#db/types.ts';
// The signed-in rep's van: the cloud says which one it is where it can, and the device's copy says what is in it.
import { firstText, sumBy } from '#lib/values.ts';
import { type BagStockLine, getLocalAgentBagLocation, listLocalBagStock } from '#services/inventory/van-stock.ts';
import { evaluateFieldSellGate, type FieldSellGate } from '#services/till/checkout/field-sell-gate.ts';
import { fetchMyAgentBag } from './agent-bag.ts';

/** Null: the cloud knows no van for the rep. Undefined: it has not said. */
export type RemoteVan = { id: string; name: string | null } | null | undefined;

export interface MyVan {
  name: string | null;
  lines: BagStockLine[];
  unitCount: number;
  gate: FieldSellGate;
}

/** Also brings the device's copy up to date. Never fails. */
export async function askForMyVan(
  storeId: string,
  options?: { suppressPermissionDenied: boolean },
): Promise<RemoteVan> {
  try {
    return (await fetchMyAgentBag(storeId, options))?.bag;
  } catch (error) {
    console.warn('[FieldStock] remote refresh failed', error);
    return undefined;
  }
}

export const resolveAssignedFieldStockId = (ids: { remoteBagId?: string | null; localBagId?: string | null }) =>
  firstText(ids.remoteBagId === undefined ? ids.localBagId : ids.remoteBagId);

export async function readMyVan(storeId: string, userId: string, remote?: RemoteVan, db?: LocalDb): Promise<MyVan> {
  const [local, stock] = await Promise.all([
    getLocalAgentBagLocation(storeId, userId, db),
    listLocalBagStock(storeId, userId, db),
  ]);
  const lines = remote === null ? [] : stock;
  const unitCount = Number(sumBy(lines, (line) => line.quantity_base).toFixed(4));
  const assignedLocationId = resolveAssignedFieldStockId({
    remoteBagId: remote ? remote.id : remote,
    localBagId: local?.id,
  });
  const gate = evaluateFieldSellGate({ assignedLocationId, unitCount });
  return { name: firstText(remote?.name, local?.name), lines, unitCount, gate };
}
