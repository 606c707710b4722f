// Invitation links, and what shoppers ask of an outlet.

import { randomHex } from '#lib/ids.ts';
import { DAY_MS, toIso } from '#lib/time.ts';
import { RUNS_OUTLET } from '#lib/trade/people/rights.ts';
import { firstText, isFlagOn } from '#lib/values.ts';
import { described, oncePerForm } from '../core/call.ts';
import type { Cloud } from '../core/cloud.ts';
import { requireOneOf } from '../core/input.ts';
import { conflict, found } from '../core/refusal.ts';
import { create, save } from '../core/rows.ts';
import type { Row } from '../core/tables.ts';
import { wire } from '../core/wire.ts';
import { settleProfile } from '../customers/customers.ts';
import { atOutlet, type WorkCall } from '../members/entries.ts';
import { partnerInviteCalls } from './calls.ts';
import { joinPartner, ofBusiness, requireWhole, type Store } from './partners.ts';

type Request = Row<'shopper_requests'>;

const JOIN_PAGE = 'https://shop.tavo.example/join/';

/**
 * The first match wins, so a disabled link that has also expired reads as disabled. A link whose
 * end equals the present moment has expired already. With `max_uses` at 5, the fifth use turns it
 * to used_up; null sets no limit.
 */
function statusOf(cloud: Cloud, { is_disabled, expires_at, use_count, max_uses }: Row<'partner_invites'>) {
  if (is_disabled) return 'disabled';
  if (expires_at && expires_at <= cloud.nowIso()) return 'expired';
  return max_uses !== null && use_count >= max_uses ? 'used_up' : 'active';
}

/**
 * Status and the count of pending requests are worked out at each reading, so they follow the
 * clock and the requests without anything being saved on the invitation.
 */
const inviteRecord = (cloud: Cloud, invite: Row<'partner_invites'>) => ({
  ...wire(cloud.db, 'partner_invites', invite),
  status: statusOf(cloud, invite),
  pending_requests: cloud.db.where('shopper_requests', { invite_id: invite.id, status: 'pending' }).length,
  url: JOIN_PAGE + invite.token,
});

/**
 * One table holds both kinds of request. Those with an `invite_id` ask to join a partner, those
 * without ask for access to the outlet, and `toJoin` picks between them.
 */
const pendingRequests = (call: WorkCall, toJoin: boolean) =>
  call.cloud.db
    .where('shopper_requests', { store_id: call.actor.store.id, status: 'pending' })
    .filter(({ invite_id }) => Boolean(invite_id) === toJoin);

/**
 * The partner's name and the label stay undefined where the invitation or its partner is not
 * found; the request itself is still listed.
 */
function joinRequestRecord(cloud: Cloud, request: Request) {
  const invite = cloud.db.get('partner_invites', request.invite_id);
  return { ...request, partner_name: cloud.db.get('partners', invite?.partner_id)?.name, invite_label: invite?.label };
}

/** The shopper becomes a customer of the outlet unless they are one, and joins unless another partner holds them. */
function admit(cloud: Cloud, store: Store, { invite_id, shopper_name, shopper_phone: phone }: Request): void {
  const invite = found(cloud.db.get('partner_invites', invite_id), 'Invitation');
  const card = { store_id: store.id, name: shopper_name ?? 'Shopper', phone };
  // The phone is the one thing that ties a request to an existing card. Without a phone nothing is
  // looked up, and a new card is made.
  const known = phone ? cloud.db.find('customers', { store_id: store.id, phone, deleted_at: null }) : undefined;
  const customer =
    known ?? create(cloud, 'customers', { ...card, profile_id: settleProfile(cloud, store.merchant_id, card, card) });
  // The `false` means that a customer is not moved: if another partner holds them, `joinPartner`
  // throws a conflict that names that partner.
  joinPartner(cloud, store, ofBusiness(cloud, store, 'partners', invite.partner_id), customer, false);
}

/**
 * Deciding the same way twice is harmless: a second reject returns the stored request unchanged. A
 * reject followed by an approve is a conflict, because only a pending request can change.
 */
function decide(call: WorkCall, toJoin: boolean): Request {
  const { cloud, params } = call;
  const store = call.actor.store;
  const status = requireOneOf(params, 'decision', ['approve', 'reject']) === 'approve' ? 'approved' : 'rejected';
  const stored = cloud.db.get('shopper_requests', params.requestId);
  // The request must belong to this outlet and be of the kind that the route serves. An access
  // request sent to the join route therefore counts as missing, and is not approved without its
  // invitation.
  const request = found(stored?.store_id === store.id && Boolean(stored.invite_id) === toJoin && stored, 'Request');
  if (request.status === status) return request;
  if (request.status !== 'pending') throw conflict(`This request was already ${request.status}.`);
  // Admitting comes before saving, so that a refusal in `admit` stops the request from being
  // marked approved while nobody has joined. A rejection touches no customer.
  if (toJoin && status === 'approved') admit(cloud, store, request);
  return save(cloud, 'shopper_requests', { id: request.id, status });
}

export const partnerInviteRoutes = described(partnerInviteCalls, {
  'GET /stores/:storeId/partner-invites': atOutlet('partners:read', (call) => {
    const invites = call.cloud.db.where('partner_invites', { store_id: call.actor.store.id });
    return { data: { invites: invites.reverse().map((invite) => inviteRecord(call.cloud, invite)) } };
  }),

  'POST /stores/:storeId/partner-invites': atOutlet('partners:update', (call) => {
    const { cloud, body } = call;
    const { store } = call.actor;
    // No value, or null, means a link without an end. Zero is refused, since the least is 1, so
    // `days &&` below passes on either null or a real number of days.
    const days = body.expires_in_days == null ? null : requireWhole(body, 'expires_in_days', 1, 365);
    const form = {
      store_id: store.id,
      partner_id: ofBusiness(cloud, store, 'partners', body.partner_id).id,
      label: firstText(body.label),
      requires_approval: isFlagOn(body.requires_approval),
      max_uses: body.max_uses == null ? null : requireWhole(body, 'max_uses', 1, 100_000),
      expires_at: days && toIso(Date.parse(cloud.nowIso()) + days * DAY_MS),
    };
    return oncePerForm(call, 'partner_invites', { store_id: store.id }, (id, first) => {
      // A token that `first` already carries is used again, so that sending the form once more
      // does not change a link that may have been shared. Without one, a new token is drawn.
      const token = first?.token ?? randomHex(16);
      return { data: { invite: inviteRecord(cloud, create(cloud, 'partner_invites', { ...form, id, token })) } };
    });
  }),

  'POST /stores/:storeId/partner-invites/:inviteId/disable': atOutlet('partners:update', (call) => {
    const { cloud, params } = call;
    const store_id = call.actor.store.id;
    // Looking up by outlet as well as by id makes another outlet's invitation count as missing.
    // Disabling sets just the flag: the requests that came in by the link stay pending and can
    // still be decided.
    const { id } = found(cloud.db.find('partner_invites', { id: params.inviteId, store_id }), 'Invitation');
    return { data: { invite: inviteRecord(cloud, save(cloud, 'partner_invites', { id, is_disabled: true })) } };
  }),

  'GET /stores/:storeId/partner-join-requests': atOutlet(RUNS_OUTLET, (call) => ({
    data: { requests: pendingRequests(call, true).map((request) => joinRequestRecord(call.cloud, request)) },
  })),

  'POST /stores/:storeId/partner-join-requests/:requestId/:decision': atOutlet(RUNS_OUTLET, (call) => ({
    data: { request: joinRequestRecord(call.cloud, decide(call, true)) },
  })),

  'GET /stores/:storeId/store-access-requests': atOutlet(RUNS_OUTLET, (call) => ({
    requests: pendingRequests(call, false),
  })),

  'POST /stores/:storeId/store-access-requests/:requestId/:decision': atOutlet(RUNS_OUTLET, (call) => ({
    request: decide(call, false),
  })),
});
