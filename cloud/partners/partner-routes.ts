/*
 * Serves the partners of a business, their switch at each outlet and their members. Handlers that
 * name a partner resolve it first through `partnerOf`, which treats another business's partner as
 * missing, and most answer with `partnerRecord`, whose counts are read afresh. Partners belong to
 * the business, while the switch belongs to one outlet. Deleting needs an order: members and
 * sub-partners must be gone first, then what points to the partner is freed or removed, and the
 * partner goes last.
 */
import { wordsOf } from '#db/schema/index.ts';
import { firstText, isFlagOn } from '#lib/values.ts';
import { type Call, described, oncePerForm } from '../core/call.ts';
import type { Cloud } from '../core/cloud.ts';
import { pickTyped, requireOneOf, requireText } from '../core/input.ts';
import { conflict, found, invalid } from '../core/refusal.ts';
import { create, remove, save, survivorId } from '../core/rows.ts';
import { enteredColumns, type Row } from '../core/tables.ts';
import { atOutlet } from '../members/entries.ts';
import { partnerCalls } from './calls.ts';
import {
  joinPartner,
  ofBusiness,
  outletSwitchOf,
  partnerOf,
  partnerRecord,
  requireWhole,
  type Store,
} from './partners.ts';

const KINDS = wordsOf('partners', 'kind');

/** The fields that the body carries, checked. */
function readPartner({ cloud, body }: Call, store: Store) {
  // The typed columns are copied first, then the fields with stricter rules overwrite their
  // copies. Each check runs only if the body has the field, so a PATCH leaves the others as they
  // are.
  const patch = pickTyped(body, enteredColumns('partners'));
  if ('name' in body) patch.name = requireText(body, 'name', 1, 120);
  if ('kind' in body) patch.kind = requireOneOf(body, 'kind', KINDS);
  if ('minimum_order_cents' in body) patch.minimum_order_cents = requireWhole(body, 'minimum_order_cents', 0);
  // A book must belong to the same business. Null skips the check, which lets a partner give up
  // its own book.
  if (patch.price_book_id) ofBusiness(cloud, store, 'price_books', patch.price_book_id);
  return patch;
}

/** The member's card at this outlet where they have one, else the one that they joined with. */
function memberRecord(cloud: Cloud, store: Store, { id, customer_id, profile_id }: Row<'partner_members'>) {
  // A profile can have cards at several outlets. The one here is preferred, so that staff see the
  // name and phone kept at their own outlet; a member without a profile has just the card they
  // joined with.
  const here = profile_id ? cloud.db.find('customers', { profile_id, store_id: store.id, deleted_at: null }) : null;
  const card = here ?? cloud.db.get('customers', survivorId(cloud, 'customers', customer_id));
  const outlet = cloud.db.get('stores', card?.store_id);
  return {
    id,
    profile_id,
    customer_id: card?.id,
    name: card?.name,
    phone: card?.phone,
    store_id: outlet?.id,
    store_name: outlet?.name,
  };
}

/**
 * If both ids are sent, `customer_id` wins.
 */
function customerToAdd({ cloud, body }: Call, store: Store) {
  const [id, profile_id] = [firstText(body.customer_id), firstText(body.profile_id)];
  if (!id && !profile_id) throw invalid('customer_id', 'Choose a customer.');
  const card = id
    ? cloud.db.get('customers', survivorId(cloud, 'customers', id))
    : cloud.db.find('customers', { profile_id: survivorId(cloud, 'customers', profile_id), deleted_at: null });
  // The business is checked through the card's outlet, so a card from a sister outlet is accepted.
  // If no card was found, the comparison fails and the customer counts as missing.
  return found(cloud.db.get('stores', card?.store_id)?.merchant_id === store.merchant_id && card, 'Customer');
}

export const partnerRoutes = described(partnerCalls, {
  'GET /stores/:storeId/partners': atOutlet('partners:read', (call) => {
    const { store } = call.actor;
    const { parent_id, include_inactive } = call.query;
    // A `parent_id` of root lists the partners without a parent, another value lists the
    // sub-partners of that one, and leaving it out lists both levels.
    const partners = call.cloud.db.where('partners', {
      merchant_id: store.merchant_id,
      deleted_at: null,
      ...(parent_id && { parent_partner_id: parent_id === 'root' ? null : parent_id }),
      ...(!isFlagOn(include_inactive) && { is_active: 1 }),
    });
    return { data: { partners: partners.map((partner) => partnerRecord(call.cloud, store, partner)) } };
  }),

  'POST /stores/:storeId/partners': atOutlet('partners:create', (call) => {
    const { cloud, body } = call;
    const { store } = call.actor;
    const parent = body.parent_partner_id ? ofBusiness(cloud, store, 'partners', body.parent_partner_id) : null;
    // Tills look one level up for a book and for terms, no further.
    if (parent?.parent_partner_id) throw invalid('parent_partner_id', 'A sub-partner cannot have sub-partners.');
    const { merchant_id } = store;
    // The business and the parent stand after the spread, so the checked values win over whatever
    // the body brought for them.
    const form = { ...readPartner(call, store), merchant_id, parent_partner_id: parent?.id };
    return oncePerForm(call, 'partners', { merchant_id }, (id) => ({
      data: partnerRecord(cloud, store, create(cloud, 'partners', { ...form, id })),
    }));
  }),

  'GET /stores/:storeId/partners/:partnerId': atOutlet('partners:read', (call) => {
    const { store, partner } = partnerOf(call);
    return { data: partnerRecord(call.cloud, store, partner) };
  }),

  'PATCH /stores/:storeId/partners/:partnerId': atOutlet('partners:update', (call) => {
    const { store, partner } = partnerOf(call);
    // The id comes last, so the path decides which partner is saved, not the body.
    const saved = save(call.cloud, 'partners', { ...readPartner(call, store), id: partner.id });
    return { data: partnerRecord(call.cloud, store, saved) };
  }),

  'DELETE /stores/:storeId/partners/:partnerId': atOutlet('partners:delete', (call) => {
    const { cloud } = call;
    const { store, partner } = partnerOf(call);
    const { id: partner_id, member_count, sub_partner_count } = partnerRecord(cloud, store, partner);
    if (member_count + sub_partner_count > 0) {
      throw conflict('This partner still has members or sub-partners. Remove them first, or archive the partner.');
    }
    // Coupons outlive the partner. They are only released, and can then be attached to another
    // one.
    for (const { id } of cloud.db.where('coupons', { partner_id })) save(cloud, 'coupons', { id, partner_id: null });
    // Requests know their invitation but not the partner, so they have to be removed while the
    // invitations can still be listed.
    for (const { id } of cloud.db.where('partner_invites', { partner_id })) {
      remove(cloud, 'shopper_requests', { invite_id: id });
    }
    remove(cloud, 'partner_invites', { partner_id });
    remove(cloud, 'partner_outlets', { partner_id });
    remove(cloud, 'partners', { id: partner_id });
    return { data: { id: partner_id } };
  }),

  'PUT /stores/:storeId/partners/:partnerId/outlet': atOutlet('partners:update', (call) => {
    const { cloud, body } = call;
    const { store, partner } = partnerOf(call);
    // The id of an existing switch is passed on, so that a partner keeps one row per outlet.
    // Without a row the partner counts as active here, so the first switching off has to create
    // one.
    const id = outletSwitchOf(cloud, partner.id, store.id)?.id;
    const is_active = isFlagOn(body.is_active);
    create(cloud, 'partner_outlets', { id, partner_id: partner.id, store_id: store.id, is_active });
    return { data: partnerRecord(cloud, store, partner) };
  }),

  'GET /stores/:storeId/partners/:partnerId/members': atOutlet('partners:read', (call) => {
    const { store, partner } = partnerOf(call);
    // The filter runs after the mapping because it needs the outlet of the card that
    // `memberRecord` chose. A member who joined elsewhere but has a card here is therefore kept.
    const members = call.cloud.db
      .where('partner_members', { partner_id: partner.id, deleted_at: null })
      .map((member) => memberRecord(call.cloud, store, member))
      .filter(({ store_id }) => !isFlagOn(call.query.this_outlet) || store_id === store.id);
    return { data: { members } };
  }),

  'POST /stores/:storeId/partners/:partnerId/members': atOutlet('partners:update', (call) => {
    const { store, partner } = partnerOf(call);
    // Only a literal `true` moves a customer away from another partner. Anything else leads to a
    // conflict that names the present one.
    const member = joinPartner(call.cloud, store, partner, customerToAdd(call, store), call.body.move === true);
    return { data: memberRecord(call.cloud, store, member) };
  }),

  'DELETE /stores/:storeId/partners/:partnerId/members/:memberId': atOutlet('partners:update', (call) => {
    const { partner } = partnerOf(call);
    const member = call.cloud.db.get('partner_members', call.params.memberId);
    // A member of another partner counts as missing, even if the id exists.
    const { id } = found(member?.partner_id === partner.id && member, 'Member');
    remove(call.cloud, 'partner_members', { id });
    return { data: { id } };
  }),
});
