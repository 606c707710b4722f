/*
 * Describes as plain data the calls on partners, their sales, coupons, invitations and price
 * books. Each key is a method with its path, and its value gives the query or body, the reply and
 * the refusals; the work itself is done by handlers elsewhere, as the coupon routes do with
 * `couponCalls`. Record shapes start from the columns of a table and add what is worked out for
 * the reply. `satisfies CallShapes` checks the form but keeps the exact keys and fields in the
 * type. The shared shapes are evaluated on loading, so they have to stand above the calls that use
 * them.
 */
import { wordsOf } from '#db/schema/index.ts';
import { columnsOf, row, typedColumnsOf } from '../contract/rows.ts';
import {
  asOpened,
  type CallShapes,
  cents,
  date,
  flag,
  integer,
  leftAlone,
  maybe,
  note,
  number,
  oneOf,
  orMore,
  orNull,
  record,
  refusal,
  text,
  time,
} from '../contract/words.ts';

/**
 * The allowed kinds come from the database schema, so the two lists can't drift apart.
 */
const KIND = oneOf(...wordsOf('partners', 'kind'));

/**
 * What follows the spread wins over a column of the same name, so `kind` has to stay below it.
 * Some fields depend on the path or on the parent: the same partner may be active at one outlet
 * and not at another, and a sub-partner without a book of its own has its parent's as the
 * effective one while that parent is active, else null.
 */
const partner = record('Partner', {
  ...columnsOf('partners'),
  kind: KIND,
  active_at_outlet: note(flag, 'whether it counts at the outlet in the path'),
  member_count: integer,
  sub_partner_count: integer,
  parent_name: orNull(text),
  parent_is_active: orNull(flag),
  uses_parent_book: flag,
  effective_price_book_id: note(orNull(text), "its own, else an active parent's"),
});

/**
 * Spread first in the bodies that create and change a partner. Creation then replaces `id`, `name`
 * and `parent_partner_id` with its own rules, which would be lost if the spread came after them.
 */
const PARTNER = typedColumnsOf('partners');

/**
 * `customer_id` depends on the outlet in the path, so it is no lasting key for a member: the same
 * one may show another customer id elsewhere. Removal goes by the member id in the path.
 */
const member = record('PartnerMember', {
  id: text,
  customer_id: note(maybe(text), 'the customer at the outlet in the path, else where they joined'),
  profile_id: orNull(text),
  name: maybe(text),
  phone: maybe(text),
  store_id: maybe(text),
  store_name: maybe(text),
});

/**
 * Partners are two levels deep at most, since a parent may not have a parent itself. A partner
 * must be without members and sub-partners before it can be deleted. Adding somebody who belongs
 * to another partner is refused with that partner's id and name, so that a client can ask the user
 * and send the same again with `move`. Switching a partner at an outlet has a call of its own,
 * apart from the changes to the partner's record.
 */
export const partnerCalls = {
  'GET /stores/:storeId/partners': {
    query: {
      include_inactive: note(maybe(integer), '1 gives archived ones too'),
      parent_id: note(maybe(text), '"root", or whose sub-partners are asked for'),
    },
    reply: { data: { partners: [partner] } },
  },
  'POST /stores/:storeId/partners': {
    isRepeatable: true,
    body: {
      ...PARTNER,
      id: note(maybe(text), 'from the client; the same again is the same partner'),
      name: text,
      parent_partner_id: note(maybe(text), 'one that has no parent itself'),
    },
    reply: { data: partner },
  },
  'GET /stores/:storeId/partners/:partnerId': { reply: { data: partner } },
  'PATCH /stores/:storeId/partners/:partnerId': {
    about: 'Changes what is sent.',
    body: { ...PARTNER, loaded: asOpened() },
    reply: { data: partner },
  },
  'DELETE /stores/:storeId/partners/:partnerId': {
    about: 'With its invitations. Its coupons go back to the business.',
    body: { loaded: asOpened() },
    reply: { data: { id: text } },
    refuses: { 409: 'It has members or sub-partners.' },
  },
  'PUT /stores/:storeId/partners/:partnerId/outlet': { body: { is_active: flag }, reply: { data: partner } },
  'GET /stores/:storeId/partners/:partnerId/members': {
    query: { this_outlet: note(maybe(integer), '1 gives only those who are customers here') },
    reply: { data: { members: [member] } },
  },
  'POST /stores/:storeId/partners/:partnerId/members': {
    about: 'A customer belongs to one partner of the business at most.',
    body: {
      customer_id: maybe(text),
      profile_id: note(maybe(text), 'where there is no `customer_id`'),
      move: note(maybe(flag), 'from the partner that has them'),
    },
    reply: { data: member },
    refuses: {
      409: refusal('PARTNER_MEMBERSHIP_EXISTS', { current_partner_id: text, current_partner_name: maybe(text) }),
    },
  },
  'DELETE /stores/:storeId/partners/:partnerId/members/:memberId': { reply: { data: { id: text } } },
} satisfies CallShapes;

/**
 * Used for each row of the report and for its totals, so a field added here appears in both.
 */
const sums = { sale_count: integer, total_cents: cents, discount_cents: cents };

/**
 * Shared by the report and the lines, so that both can be asked about the same slice. As `to` is
 * included, the same date in both fields means one whole day. Naming a parent brings in the sales
 * of its sub-partners.
 */
const period = {
  from: note(maybe(date), "by the outlet's calendar"),
  to: note(maybe(date), 'included'),
  partner_id: note(maybe(text), 'with its sub-partners'),
};

/**
 * The report adds up by partner, and the lines give the single goods for the same query.
 * `quantity` is a number and not an integer, so 0.5 of a unit can be told, while money stays in
 * cents.
 */
export const partnerSalesCalls = {
  'GET /stores/:storeId/partners/sales/report': {
    about: "The outlet's sales on partner terms, by partner, the most first.",
    query: period,
    reply: { data: { rows: [{ partner_id: text, partner_name: text, ...sums }], totals: sums } },
  },
  'GET /stores/:storeId/partners/sales/lines': {
    about: 'What was sold there, the latest first.',
    query: period,
    reply: {
      data: {
        lines: [
          {
            sale_id: text,
            sold_at: time,
            partner_name: text,
            customer_name: orNull(text),
            product_name: text,
            quantity: number,
            unit: orNull(text),
            unit_price_cents: cents,
            subtotal_cents: cents,
          },
        ],
      },
    },
  },
} satisfies CallShapes;

/**
 * The columns of the table with nothing added. The routes turn `is_active` into a boolean before
 * they reply with it.
 */
const coupon = row('coupons');

/**
 * The preview answers 400 both for a coupon that can't be used and for one that takes nothing off,
 * so a client has to show the message to tell them apart. A `partner_id` or `total_cents` in its
 * body may be sent but has no effect on the result. The partner in the reply is the customer's,
 * even where the coupon belongs to the parent. A coupon can be attached if no partner has it, or
 * if this one has it already.
 */
export const couponCalls = {
  'POST /stores/:storeId/partners/pos/preview-totals': {
    about:
      "What a coupon takes off a sale: its percentage of the public price, where that is better than the price on the line. It serves the customer's partner, whichever is named, and that one's sub-partners.",
    body: {
      coupon_code: text,
      customer_id: maybe(text),
      items: [
        orMore({
          subtotal_cents: cents,
          quantity: maybe(number),
          unit_price_cents: maybe(cents),
          public_unit_price_cents: maybe(cents),
        }),
      ],
      subtotal_cents: maybe(cents),
      ...leftAlone({ partner_id: maybe(text), total_cents: maybe(cents) }),
    },
    reply: {
      data: {
        coupon: { code: text, discount_cents: cents },
        pos_partner_benefit_validation: note(
          { coupon_id: text, partner_id: text, valid_until: orNull(date) },
          'the till sends it along with the sale',
        ),
      },
    },
    refuses: { 400: 'It can’t be used on this sale, or takes nothing off.' },
  },
  'GET /stores/:storeId/partners/:partnerId/benefits': {
    reply: { data: { coupons: [coupon], available_coupons: note([coupon], "the business's that no partner has") } },
  },
  'POST /stores/:storeId/partners/:partnerId/benefits/coupons': {
    isRepeatable: true,
    body: {
      id: note(maybe(text), 'from the client; the same again is the same coupon'),
      code: note(text, '3 to 32 characters, kept in capitals'),
      percent_off: note(number, 'up to 100'),
      valid_from: maybe(date),
      valid_to: note(maybe(date), 'included'),
    },
    reply: { data: coupon },
    refuses: { 409: 'COUPON_CODE_TAKEN' },
  },
  'POST /stores/:storeId/partners/:partnerId/benefits/coupons/:couponId/attach': {
    reply: { data: coupon },
    refuses: { 409: 'Another partner has it.' },
  },
  'POST /stores/:storeId/partners/:partnerId/benefits/coupons/:couponId/detach': {
    reply: { data: coupon },
    refuses: { 409: 'Another partner has it.' },
  },
} satisfies CallShapes;

/**
 * The four words for `status` are listed here and not read from the schema, so a new one has to be
 * added by hand. They tell an invitation that was switched off from one that ran out of time or of
 * uses.
 */
const invite = record('PartnerInvite', {
  ...columnsOf('partner_invites'),
  status: oneOf('active', 'disabled', 'expired', 'used_up'),
  pending_requests: integer,
  url: note(text, 'the page on which shoppers join'),
});

/**
 * Built on the same table as the requests for access below, with the names that whoever decides
 * needs to see. Either name may be absent.
 */
const joinRequest = record('JoinRequest', {
  ...columnsOf('shopper_requests'),
  partner_name: maybe(text),
  invite_label: maybe(text),
});

/**
 * A request to see a storefront concerns no partner, so the columns are enough.
 */
const accessRequest = row('shopper_requests');

/**
 * The decision is the last part of the path and not a field of the body. Both calls that decide
 * share this sentence.
 */
const DECIDED = '`decision` is "approve" or "reject".';

/**
 * Told where a request already has the opposite decision, as when one person has rejected what
 * another now approves.
 */
const OTHERWISE = 'It was decided otherwise.';

/**
 * Mind the replies: those about access to a storefront give `requests` and `request` at the top,
 * while the others wrap theirs in `data`. An invitation can be made and disabled, but there is no
 * call to edit one, so other limits mean a new invitation.
 */
export const partnerInviteCalls = {
  'GET /stores/:storeId/partner-invites': { about: 'The latest first.', reply: { data: { invites: [invite] } } },
  'POST /stores/:storeId/partner-invites': {
    isRepeatable: true,
    body: {
      id: note(maybe(text), 'from the client; the same again is the same invitation'),
      partner_id: text,
      requires_approval: maybe(flag),
      expires_in_days: note(maybe(integer), '1 to 365'),
      max_uses: note(maybe(integer), '1 to 100,000'),
      label: maybe(text),
    },
    reply: { data: { invite } },
  },
  'POST /stores/:storeId/partner-invites/:inviteId/disable': { reply: { data: { invite } } },
  'GET /stores/:storeId/partner-join-requests': {
    about: 'Those of shoppers that wait for a decision.',
    reply: { data: { requests: [joinRequest] } },
  },
  'POST /stores/:storeId/partner-join-requests/:requestId/:decision': {
    about: `${DECIDED} Who is approved becomes a customer of the outlet and a member of the partner.`,
    reply: { data: { request: joinRequest } },
    refuses: { 409: `${OTHERWISE} Or PARTNER_MEMBERSHIP_EXISTS: another partner has them.` },
  },
  'GET /stores/:storeId/store-access-requests': {
    about: 'Shoppers who wait to see a storefront that is not public.',
    reply: { requests: [accessRequest] },
  },
  'POST /stores/:storeId/store-access-requests/:requestId/:decision': {
    about: DECIDED,
    reply: { request: accessRequest },
    refuses: { 409: OTHERWISE },
  },
} satisfies CallShapes;

/**
 * Counts units and not products: one that is priced by the piece and by the box makes 2.
 * `priced_at` is null for a book without prices.
 */
const book = record('PriceBook', {
  ...columnsOf('price_books'),
  row_count: note(integer, 'how many units have a price in it'),
  priced_at: note(orNull(time), 'when the newest of them was set'),
});

/**
 * Spread into the bodies for creating and changing a book. Creation sets `id` and `name` after it,
 * so that a name is required there, while a change may leave it out.
 */
const BOOK = typedColumnsOf('price_books');

/**
 * A cell of the grid is a product with a unit, so a change needs both ids; a null price takes the
 * cell out of the book. Warnings don't undo anything: a price below cost is saved and named in the
 * reply. The limit of 200 products fits the length of an address: 200 ids of 36 characters with
 * their commas make 7,399 characters, which is within 8 KB. A book has to be taken from its
 * partners before it can be deleted.
 */
export const priceBookCalls = {
  'GET /stores/:storeId/price-books': {
    about: "The business's.",
    query: { active_only: note(maybe(integer), '1 leaves out the archived ones') },
    reply: { data: { price_books: [book] } },
  },
  'POST /stores/:storeId/price-books': {
    isRepeatable: true,
    body: { ...BOOK, id: note(maybe(text), 'from the client; the same again is the same book'), name: text },
    reply: { data: book },
  },
  'GET /stores/:storeId/price-books/:bookId': { reply: { data: book } },
  'PATCH /stores/:storeId/price-books/:bookId': {
    about: 'Changes what is sent; null clears it.',
    body: { ...BOOK, loaded: asOpened() },
    reply: { data: book },
  },
  'DELETE /stores/:storeId/price-books/:bookId': {
    body: { loaded: asOpened() },
    reply: { data: { id: text } },
    refuses: { 409: 'A partner uses it.' },
  },
  'GET /stores/:storeId/price-books/:bookId/grid': {
    about: 'By name, with the units of a product together. Such addresses can have 8 KB.',
    query: { product_ids: note(maybe(text), 'up to 200, with commas; else all that have a price in the book') },
    reply: {
      data: {
        rows: [
          {
            product_id: text,
            name: text,
            sku: orNull(text),
            barcode: orNull(text),
            uom_id: text,
            unit_label: text,
            is_default_sell: flag,
            public_price_cents: note(orNull(cents), 'at all outlets'),
            outlet_price_cents: note(cents, 'what the outlet charges a walk-in today, offers included'),
            cost_cents: note(maybe(cents), 'left out for those who may not see costs'),
            book_price_cents: orNull(cents),
            book_row_id: orNull(text),
          },
        ],
      },
    },
  },
  'PATCH /stores/:storeId/price-books/:bookId/grid': {
    body: {
      changes: [
        {
          product_id: text,
          uom_id: text,
          sell_price_cents: note(orNull(cents), 'null removes it'),
          loaded: asOpened(),
        },
      ],
    },
    reply: {
      data: {
        saved_count: integer,
        warnings: note(
          [{ code: oneOf('above_public', 'below_cost'), product_id: text, uom_id: text, book_price_cents: cents }],
          'of prices that were saved all the same',
        ),
      },
    },
  },
} satisfies CallShapes;
