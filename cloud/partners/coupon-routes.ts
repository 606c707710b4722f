/*
 * Answers the calls on coupons: what one takes off a sale at the till, which ones a partner has,
 * and making, attaching or detaching them. For a sale, the customer leads to the partner and the
 * partner to the coupon, then the discounts of the lines are added up. The reply carries a
 * validation that the till sends along with the sale. A new coupon is also noted, so that terms
 * below cost can be told of later.
 */
import { nonNegativeCents } from '#lib/money.ts';
import { asRecords, firstNumber, firstText, type JsonRecord, sumBy } from '#lib/values.ts';
import { type Call, described, oncePerForm } from '../core/call.ts';
import { requirePositive, requireText } from '../core/input.ts';
import { conflict, invalid, Refusal } from '../core/refusal.ts';
import { create, save, survivorId } from '../core/rows.ts';
import type { Row } from '../core/tables.ts';
import { atOutlet, type WorkCall } from '../members/entries.ts';
import { couponCalls } from './calls.ts';
import { noteTerms } from './cheap-terms.ts';
import { isValidToday, ofBusiness, partnerOf, readValidity, type Store, servedPartnerOf } from './partners.ts';

/**
 * The table keeps `is_active` as a number, while the reply promises a flag.
 */
const couponRecord = (coupon: Row<'coupons'>) => ({ ...coupon, is_active: Boolean(coupon.is_active) });

/** The better of coupon and book price, not both: the percentage comes off the public price. */
function discountOf(line: JsonRecord, percent: number): number {
  const charged = nonNegativeCents(line.subtotal_cents);
  const [unit, publicUnit] = [firstNumber(line.unit_price_cents), firstNumber(line.public_unit_price_cents)];
  // The quantity that the total implies. A missing or zero unit price gives 0 and not a division
  // by zero.
  const priced = unit ? charged / unit : 0;
  // The price of one may be rounded, where somebody agreed to a total.
  const said = firstNumber(line.quantity) ?? priced;
  // Rounding a unit price shifts it by half a cent at most, hence the margin of half the quantity.
  // Three for 1000 at 333 each are 1 off, within 1.5, so 3 is believed; at 400 each they are 200
  // off, and 1000 / 400 = 2.5 is used instead.
  const quantity = unit && Math.abs(said * unit - charged) <= said / 2 ? said : priced;
  // Without a public price or a quantity, the percentage comes off what is charged.
  const atPublicPrice = publicUnit && publicUnit > 0 && quantity > 0 ? quantity * publicUnit : charged;
  // Two charged at 1800 with a public price of 1000 each: 25% off makes 1500, so 300 comes off.
  // With 10% it makes 1800 and nothing comes off. A book price that is better still would give a
  // negative number, which is held at 0.
  return Math.max(0, charged - nonNegativeCents((atPublicPrice * (100 - percent)) / 100));
}

/** Whose coupon it may be follows from the customer, whatever partner the till names. A parent's serves its sub-partners. */
function usableCoupon({ cloud, body }: Call, store: Store) {
  // Codes are stored in capitals, so whatever case is typed finds them.
  const code = requireText(body, 'coupon_code').toUpperCase();
  const coupon = cloud.db.find('coupons', { merchant_id: store.merchant_id, code, is_active: 1 });
  const partner = servedPartnerOf(cloud, store, survivorId(cloud, 'customers', firstText(body.customer_id)));
  if (!coupon || !partner) return null;
  const parent = cloud.db.get('partners', partner.parent_partner_id);
  // A coupon that no partner has matches neither side and can't be used. A parent's stops serving
  // its sub-partners once that parent is inactive.
  const isTheirs = coupon.partner_id === partner.id || (parent?.is_active && coupon.partner_id === parent.id);
  // The customer's own partner replaces the owner of the coupon, so the reply names a sub-partner
  // even where the parent's coupon serves it.
  return isTheirs && isValidToday(cloud, store, coupon) ? { ...coupon, partner_id: partner.id } : null;
}

const setAttached = (attached: boolean) => (call: WorkCall) => {
  const { store, partner } = partnerOf(call);
  const { id, partner_id } = ofBusiness(call.cloud, store, 'coupons', call.params.couponId);
  // A coupon without a partner passes, and so does one that this partner has. Repeating either
  // call therefore changes nothing more.
  if (partner_id && partner_id !== partner.id) throw conflict('This coupon belongs to another partner.');
  return { data: couponRecord(save(call.cloud, 'coupons', { id, partner_id: attached ? partner.id : null })) };
};

export const couponRoutes = described(couponCalls, {
  'POST /stores/:storeId/partners/pos/preview-totals': atOutlet('sales:create', (call) => {
    const coupon = usableCoupon(call, call.actor.store);
    if (!coupon) throw new Refusal(400, 'This coupon cannot be used on this sale.');
    const discount_cents = sumBy(asRecords(call.body.items), (line) => discountOf(line, coupon.percent_off));
    // No line counts below 0, so a sum of 0 means that not one of them gets cheaper.
    if (discount_cents === 0) throw new Refusal(400, 'The prices on this sale are already better than this coupon.');
    const validation = { coupon_id: coupon.id, partner_id: coupon.partner_id, valid_until: coupon.valid_to };
    return { data: { coupon: { code: coupon.code, discount_cents }, pos_partner_benefit_validation: validation } };
  }),

  'GET /stores/:storeId/partners/:partnerId/benefits': atOutlet('partners:read', (call) => {
    const { id, merchant_id } = partnerOf(call).partner;
    const of = (partner_id: string | null) =>
      call.cloud.db.where('coupons', { merchant_id, partner_id }).map(couponRecord);
    return { data: { coupons: of(id), available_coupons: of(null) } };
  }),

  'POST /stores/:storeId/partners/:partnerId/benefits/coupons': atOutlet('partners:update', (call) => {
    const { cloud, body } = call;
    const { id: partner_id, merchant_id } = partnerOf(call).partner;
    const code = requireText(body, 'code', 3, 32).toUpperCase();
    const percent_off = requirePositive(body, 'percent_off');
    // Exactly 100 is allowed and makes the goods free.
    if (percent_off > 100) throw invalid('percent_off', 'A coupon takes off 100% at most.');
    return oncePerForm(call, 'coupons', { merchant_id }, (id) => {
      // Inactive coupons are searched as well, so their codes stay taken.
      const namesake = cloud.db.find('coupons', { merchant_id, code });
      // The same id means the same coupon sent again, which is no clash.
      if (namesake && namesake.id !== id) {
        const taken = 'This code is taken.';
        throw conflict(taken, 'COUPON_CODE_TAKEN', { errors: { code: taken } });
      }
      const form = { merchant_id, partner_id, code, percent_off, ...readValidity(body) };
      const coupon = create(cloud, 'coupons', { ...form, id });
      // Needs the id of the saved coupon, so it follows the creation.
      noteTerms(cloud, call.actor, coupon);
      return { data: couponRecord(coupon) };
    });
  }),

  'POST /stores/:storeId/partners/:partnerId/benefits/coupons/:couponId/attach': atOutlet(
    'partners:update',
    setAttached(true),
  ),
  'POST /stores/:storeId/partners/:partnerId/benefits/coupons/:couponId/detach': atOutlet(
    'partners:update',
    setAttached(false),
  ),
});
