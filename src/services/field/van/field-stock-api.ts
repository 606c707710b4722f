// The outlet's vans as a manager keeps them. All of it needs a network, and nothing is written on the device.
import * as v from 'valibot';
import { type Path, pathOf } from '#platform/navigation.ts';
import { requireSignIn } from '#services/auth/staff/invitations.ts';
import type { StaffMember } from '#services/auth/staff/staff-member.ts';
import { staffService } from '#services/auth/staff/staff-service.ts';
import { apiClient } from '#services/cloud/api-client.ts';
import { apiPath } from '#services/cloud/api-request.ts';
import { createOfForm } from '#services/cloud/once-per-form.ts';
import { checked } from '#services/cloud/reply.ts';
import { FieldStockRow } from '#services/inventory/field-stock-api.ts';

/** Sent with the second try, after the manager has agreed to a confirmation error's message. */
interface Confirmed {
  /**
   * Left out on the first try, so the cloud can answer with the error whose message the manager is
   * shown.
   */
  confirm_in_use?: boolean;
}

const all = (storeId: string) => apiPath`/stores/${storeId}/field-stock`;
const one = (storeId: string, id: string) => apiPath`/stores/${storeId}/field-stock/${id}`;

/**
 * The request comes as a function because it must not start before `requireSignIn` has passed: a
 * promise made by the caller would already be under way. The caller gets the reply's `data` once
 * it has met the given schema, and an error from any step goes through to the caller.
 */
async function ask<Data extends v.GenericSchema>(
  data: Data,
  send: () => Promise<unknown>,
): Promise<v.InferOutput<Data>> {
  await requireSignIn('manage Van Inventory');
  const reply = await checked(v.looseObject({ data: data as v.GenericSchema }), send());
  return reply.data;
}

/**
 * `formId` travels beside the body, not in it. This is the one call here that goes through
 * `createOfForm`; the others act on a van that already has an id.
 */
export const createFieldStock = (
  storeId: string,
  body: { name: string; assigned_user_id?: string | null } & Confirmed,
  formId: string,
) => ask(FieldStockRow, () => createOfForm(all(storeId), formId, body));

export const assignFieldStock = (storeId: string, id: string, body: { assigned_user_id: string } & Confirmed) =>
  ask(FieldStockRow, () => apiClient.post(`${one(storeId, id)}/assign`, body));

/**
 * The body defaults to an empty object, so a plain first try carries no confirmation.
 */
export const unassignFieldStock = (storeId: string, id: string, body: Confirmed = {}) =>
  ask(FieldStockRow, () => apiClient.post(`${one(storeId, id)}/unassign`, body));

export const renameFieldStock = (storeId: string, id: string, body: { name: string }) =>
  ask(FieldStockRow, () => apiClient.patch(one(storeId, id), body));

/**
 * The reply need only hold an id, as the row itself is not asked for.
 */
export const deleteFieldStock = (storeId: string, id: string) =>
  ask(v.looseObject({ id: v.string() }), () => apiClient.delete(one(storeId, id)));

export const fieldStockAssigneeCandidates = (members: readonly StaffMember[], storeId: string): StaffMember[] =>
  members.filter((member) => member.storeId === storeId && member.status === 'active' && member.role === 'agent');

export async function listFieldStockAssignees(storeId: string): Promise<StaffMember[]> {
  // Any failure of the cloud's list, being offline included, falls back on `listMembers`. Both
  // lists then go through the same filter, so the fallback can't offer somebody whom the cloud's
  // list would have left out by role, status or outlet.
  const members = await staffService
    .fetchMembersFromServer(storeId, { refreshLocal: false })
    .catch(() => staffService.listMembers(storeId));
  return fieldStockAssigneeCandidates(members, storeId);
}

/** The transfer screen, set for stocking a van up from the floor or for the way back. */
export function fieldStockTransferHref(move: {
  kind: 'stock-up' | 'return';
  fieldStockLocationId: string;
  floorLocationId?: string | null;
}): Path {
  const [van, floor] = [move.fieldStockLocationId, move.floorLocationId || undefined];
  // For van V and floor F, 'stock-up' gives from F to V and 'return' gives from V to F. With a
  // null or empty floor that end is undefined, while the van's end is still set.
  const [fromPlaceId, toPlaceId] = move.kind === 'stock-up' ? [floor, van] : [van, floor];
  return pathOf({ pathname: '/(tabs)/bayloft/transfer', params: { fromPlaceId, toPlaceId } });
}
