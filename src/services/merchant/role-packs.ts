// The business's jobs and micro-roles, and the packs of micro-roles that are stacked on a member's job.
import * as v from 'valibot';
import { newSyncUuid } from '#lib/ids.ts';
import { editSince, isEqual } from '#lib/values.ts';
import { apiClient } from '#services/cloud/api-client.ts';
import { apiPath } from '#services/cloud/api-request.ts';
import { createOfForm } from '#services/cloud/once-per-form.ts';
import { checked, listOf, numeric, textOrNull } from '#services/cloud/reply.ts';

/** False when it would give rights that the signed-in user does not hold. The cloud refuses those. */
const grantable = v.optional(v.boolean(), true);
export const BEYOND_OWN_RIGHTS = 'You can only give rights that you hold yourself.';

/** What a capability lets somebody do, by its key. */
export const CAPABILITIES: Partial<Record<string, string>> = {
  settings_editor:
    'Changes outlet settings: payment methods, taxes, delivery, storefront, and the account that payouts go to.',
  payout_officer: 'Pays out the money that is held for the business.',
  report_reader: 'Reads and exports the reports on sales, stock and money.',
  stock_counter: 'Counts and corrects stock.',
  warehouse_builder: 'Adds warehouses.',
};

const MerchantRole = v.looseObject({
  id: v.string(),
  role_key: v.string(),
  display_name: textOrNull,
  role_kind: textOrNull,
  sort_order: v.nullish(numeric, 0),
  grantable,
});
export type MerchantRole = v.InferOutput<typeof MerchantRole>;

const RolePack = v.looseObject({
  id: v.string(),
  name: v.string(),
  description: textOrNull,
  grantable,
  items: listOf(v.looseObject({ role_id: v.string(), role_key: textOrNull, display_name: textOrNull })),
});
export type RolePack = v.InferOutput<typeof RolePack>;

const packs = (merchantId: string) => apiPath`/merchants/${merchantId}/role-packs`;
const one = (merchantId: string, packId: string) => packs(merchantId) + apiPath`/${packId}`;
const packOf = async (reply: Promise<unknown>) => (await checked(v.looseObject({ pack: RolePack }), reply)).pack;

export const rolePackService = {
  async listRoles(merchantId: string): Promise<MerchantRole[]> {
    const reply = apiClient.get(apiPath`/merchants/${merchantId}/roles`);
    return (await checked(v.looseObject({ roles: listOf(MerchantRole) }), reply)).roles;
  },

  listPacks: async (merchantId: string): Promise<RolePack[]> =>
    (await checked(v.looseObject({ packs: listOf(RolePack) }), apiClient.get(packs(merchantId)))).packs,

  createPack: (
    merchantId: string,
    body: { name: string; description?: string | null; role_ids: string[] },
    formId = newSyncUuid(),
  ) => packOf(createOfForm(packs(merchantId), formId, body)),

  updatePack: (
    merchantId: string,
    packId: string,
    changes: { name?: string; description?: string | null; loaded?: object },
  ) => packOf(apiClient.patch(one(merchantId, packId), changes)),

  /** With `loaded`, those that the form was opened with, the others stay as a colleague may have saved them since. */
  setPackItems: (merchantId: string, packId: string, role_ids: string[], loaded?: string[]) =>
    packOf(apiClient.put(`${one(merchantId, packId)}/items`, { role_ids, loaded: loaded && { role_ids: loaded } })),

  async deletePack(merchantId: string, packId: string): Promise<void> {
    await apiClient.delete(one(merchantId, packId));
  },
};

export interface PackDraft {
  name: string;
  description: string;
  roleIds: string[];
}

const packText = ({ name, description }: PackDraft) => ({ name: name.trim(), description: description.trim() || null });

export const createRolePack = (merchantId: string, draft: PackDraft, formId?: string): Promise<RolePack> => {
  const body = { ...packText(draft), role_ids: draft.roleIds };
  return rolePackService.createPack(merchantId, body, formId);
};

/** Saves what was changed since `loaded`: a right that a colleague has taken away meanwhile must not come back. */
export async function saveRolePack(merchantId: string, id: string, loaded: PackDraft, draft: PackDraft): Promise<void> {
  const texts = editSince(packText(loaded), packText(draft));
  if (Object.keys(texts.loaded).length > 0) await rolePackService.updatePack(merchantId, id, texts);
  if (!isEqual(loaded.roleIds, draft.roleIds))
    await rolePackService.setPackItems(merchantId, id, draft.roleIds, loaded.roleIds);
}
