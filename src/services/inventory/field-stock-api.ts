// An outlet's Van Inventories as the cloud keeps them. Nothing here is written to the device.
import * as v from 'valibot';
import { asRecord, firstText } from '#lib/values.ts';
import { requireSignIn } from '#services/auth/staff/invitations.ts';
import { apiClient } from '#services/cloud/api-client.ts';
import { ApiError } from '#services/cloud/api-error.ts';
import { apiPath } from '#services/cloud/api-request.ts';
import { checked, listOf, numeric, textOrNull } from '#services/cloud/reply.ts';

/**
 * Fields that are not named here pass through unchecked, and a count that is missing or null reads
 * as 0.
 */
export const FieldStockRow = v.looseObject({
  id: v.string(),
  name: textOrNull,
  code: textOrNull,
  assigned_user_id: textOrNull,
  assignee_name: textOrNull,
  assignee_role: textOrNull,
  sku_count: v.nullish(numeric, 0),
  unit_count: v.nullish(numeric, 0),
});
export type FieldStockRow = v.InferOutput<typeof FieldStockRow>;

export async function listFieldStock(storeId: string, signal?: AbortSignal): Promise<FieldStockRow[]> {
  await requireSignIn('manage Van Inventory');
  // Not awaited here: the pending reply goes to `checked` together with the schema that it has to
  // fit.
  const reply = apiClient.get(apiPath`/stores/${storeId}/field-stock`, undefined, { signal });
  return (await checked(v.looseObject({ data: listOf(FieldStockRow) }), reply)).data;
}

/**
 * Refusals that become a question to the user. An error with any other code fails
 * `isFieldStockConfirmError`.
 */
const CONFIRM_CODES = ['FIELD_STOCK_IN_USE', 'FIELD_STOCK_TARGET_HAS_BAG', 'FIELD_STOCK_NOT_EMPTY'];

/**
 * An error that is no `ApiError` has no cloud payload to read and gives null, which the check
 * below turns into '' and so finds in no list.
 */
export const fieldStockErrorCode = (error: unknown): string | null =>
  error instanceof ApiError ? firstText(asRecord(error.payload).code) : null;

/** The cloud will do it when asked again with `confirm_in_use`. */
export const isFieldStockConfirmError = (error: unknown): error is ApiError =>
  CONFIRM_CODES.includes(fieldStockErrorCode(error) ?? '');

/** What going on would mean. */
export const fieldStockQuestion = (error: ApiError): string =>
  fieldStockErrorCode(error) === 'FIELD_STOCK_TARGET_HAS_BAG'
    ? `${error.message} If you go on, nobody has the old one any more, nor the goods in it.`
    : error.message;

export function suggestedRepStockName(name?: string | null): string {
  // Only the first word is kept: "North Team" gives "North's stock". A missing name gives the text
  // for unassigned stock.
  const first = firstText(name)?.split(/\s+/)[0];
  return first ? `${first}'s stock` : 'Unassigned stock';
}
