// Invitation links, and the requests of shoppers that wait for a manager.
import * as v from 'valibot';
import { formatStoreDate, parseStoreInstant } from '#lib/calendar/index.ts';
import { readNumber } from '#lib/typed-number.ts';
import { asRecord, dotted } from '#lib/values.ts';
import { apiClient } from '../cloud/api-client.ts';
import { apiPath } from '../cloud/api-request.ts';
import { createOfForm } from '../cloud/once-per-form.ts';
import { checked, dataOf, flag, listOf, numeric, numericOrNull, textOrNull } from '../cloud/reply.ts';

export const INVITE_STATUS_LABELS = {
  active: 'Active',
  disabled: 'Switched off',
  expired: 'Expired',
  used_up: 'Used up',
};

/**
 * Counts that are missing read as 0, so inviteSummary can print and compare them without a check.
 * max_uses and expires_at stay null, which it words as no maximum and no expiry. A status outside
 * the four does not fit the schema.
 */
const PartnerInvite = v.looseObject({
  id: v.string(),
  partner_id: textOrNull,
  status: v.picklist(['active', 'disabled', 'expired', 'used_up']),
  use_count: v.nullish(numeric, 0),
  max_uses: numericOrNull,
  expires_at: textOrNull,
  requires_approval: flag,
  pending_requests: v.nullish(numeric, 0),
  label: textOrNull,
  url: v.string(),
});
export type PartnerInvite = v.InferOutput<typeof PartnerInvite>;

/**
 * The expiry is given in days here, while the invite that comes back carries it as a point in time
 * in expires_at.
 */
interface InviteInput {
  partner_id: string;
  requires_approval: boolean;
  expires_in_days: number | null;
  max_uses: number | null;
  label: string | null;
}

/**
 * Spread into both kinds of request, so a field added here is expected in both.
 */
const shopper = { id: v.string(), shopper_name: textOrNull, shopper_phone: textOrNull };

const AccessRequest = v.looseObject(shopper);
export type AccessRequest = v.InferOutput<typeof AccessRequest>;

const PartnerJoinRequest = v.looseObject({ ...shopper, partner_name: textOrNull, invite_label: textOrNull });

export type Decision = 'approve' | 'reject';

/**
 * The three paths double as prefixes: the calls on one invite or request append its id and the
 * action.
 */
const invites = (storeId: string) => apiPath`/stores/${storeId}/partner-invites`;
const joinRequests = (storeId: string) => apiPath`/stores/${storeId}/partner-join-requests`;
const accessRequests = (storeId: string) => apiPath`/stores/${storeId}/store-access-requests`;

/**
 * Creating and disabling both answer with a single invite inside `data`, which is unwrapped here.
 */
const inviteOf = async (reply: Promise<unknown>) =>
  (await dataOf(v.looseObject({ invite: PartnerInvite }), reply)).invite;

export const listPartnerInvites = async (storeId: string) =>
  (await dataOf(v.looseObject({ invites: listOf(PartnerInvite) }), apiClient.get(invites(storeId)))).invites;

export const createPartnerInvite = (storeId: string, input: InviteInput, formId: string) =>
  inviteOf(createOfForm(invites(storeId), formId, input));

export const disablePartnerInvite = (storeId: string, inviteId: string) =>
  inviteOf(apiClient.post(invites(storeId) + apiPath`/${inviteId}/disable`, {}));

export async function listPartnerJoinRequests(storeId: string) {
  const reply = apiClient.get(joinRequests(storeId));
  return (await dataOf(v.looseObject({ requests: listOf(PartnerJoinRequest) }), reply)).requests;
}

export async function decidePartnerJoinRequest(storeId: string, requestId: string, decision: Decision) {
  const reply = apiClient.post(joinRequests(storeId) + apiPath`/${requestId}/${decision}`, {});
  return (await dataOf(v.looseObject({ request: PartnerJoinRequest }), reply)).request;
}

/**
 * This answer has its requests at the top level and not inside `data`, so dataOf would not fit. A
 * reply without a list gives an empty one, while a list is still checked against AccessRequest.
 */
export async function listAccessRequests(storeId: string): Promise<AccessRequest[]> {
  const { requests } = asRecord(await apiClient.get(accessRequests(storeId)));
  return Array.isArray(requests) ? checked(v.array(AccessRequest), Promise.resolve(requests)) : [];
}

/**
 * The reply is returned without a schema, unlike that of decidePartnerJoinRequest, so nothing here
 * vouches for its shape.
 */
export const decideAccessRequest = (storeId: string, requestId: string, decision: Decision) =>
  apiClient.post(accessRequests(storeId) + apiPath`/${requestId}/${decision}`, {});

/** Null for a blank, which means no limit; undefined for a text that is refused. */
export function parseOptionalWholeNumber(text: string, maximum: number): number | null | undefined {
  const { value, refusal } = readNumber(text);
  // A blank and a refused text both read as null, and only the refusal tells them apart.
  if (value === null) return refusal ? undefined : null;
  // Both ends are included: with a maximum of 30, 1 and 30 are returned, while 0 and 31 give
  // undefined.
  return value >= 1 && value <= maximum ? value : undefined;
}

function expiryText({ expires_at, status }: PartnerInvite): string | null {
  if (!expires_at) return 'no expiry';
  // A date that cannot be parsed gives null, so the raw text is never shown.
  if (!parseStoreInstant(expires_at)) return null;
  // The word follows the status from the cloud and not the device's clock. A leading zero is
  // dropped, so a date that begins '05' begins '5'.
  return `${status === 'expired' ? 'expired' : 'expires'} ${formatStoreDate(expires_at).replace(/^0/, '')}`;
}

/**
 * Three uses of at most ten read '3 of 10 used', and without a maximum '3 used'. The test is for
 * null, so a maximum of 0 is still printed.
 */
export const inviteSummary = (invite: PartnerInvite): string =>
  dotted(
    invite.max_uses === null ? `${invite.use_count} used` : `${invite.use_count} of ${invite.max_uses} used`,
    expiryText(invite),
    invite.requires_approval && 'needs approval',
    invite.pending_requests > 0 && `${invite.pending_requests} waiting`,
  );
