import * as v from 'valibot';
import { requireToken } from '#services/auth/session/require-token.ts';
import { apiClient } from '#services/cloud/api-client.ts';
import { apiPath } from '#services/cloud/api-request.ts';
import { checked, textOrNull } from '#services/cloud/reply.ts';

interface Confirmation {
  typedStoreName: string;
  reason: string;
}

const Reply = v.looseObject({
  closure: v.nullish(v.looseObject({ reason: textOrNull, remove_by: textOrNull, requested_at: textOrNull }), null),
});

const bodyOf = ({ typedStoreName, reason }: Confirmation) => ({ typed_store_name: typedStoreName, reason });

/** `removeBy` is a day, like 2026-01-31. */
export async function requestCloseOutlet(storeId: string, request: Confirmation & { removeBy: string }) {
  await requireToken();
  const body = { ...bodyOf(request), remove_by: `${request.removeBy}T00:00:00.000Z` };
  return checked(Reply, apiClient.post(apiPath`/stores/${storeId}/close`, body));
}

export async function getOutletClosure(storeId: string) {
  await requireToken();
  return checked(Reply, apiClient.get(apiPath`/stores/${storeId}/closure`));
}

export async function cancelCloseOutlet(storeId: string, confirmation: Confirmation) {
  await requireToken();
  return checked(Reply, apiClient.delete(apiPath`/stores/${storeId}/close`, bodyOf(confirmation)));
}
