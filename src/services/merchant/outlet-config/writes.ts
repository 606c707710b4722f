// The requests of a save. Each is planned only for what differs from the loaded outlet.
import { attempt } from '#lib/attempt.ts';
import { isEmail } from '#lib/email.ts';
import { TitledError } from '#lib/titled-error.ts';
import { UNREADABLE } from '#lib/typed-number.ts';
import { clamp, firstNumber, firstText, type JsonRecord, pick } from '#lib/values.ts';
import { apiClient } from '#services/cloud/api-client.ts';
import { apiPath } from '#services/cloud/api-request.ts';
import { storeTypeScopeBody } from '#services/outlets/store-type-scope.ts';
import { isSame, moneyToCents, type OutletForm } from './form.ts';
import { mirrorShopSettings } from './mirror.ts';
import { type PaymentOption, usableIds } from './payment-options.ts';
import {
  isPayoutChanged,
  lacksPayoutNumber,
  PAYOUT_NEEDS_NUMBER,
  PAYOUT_NEEDS_RIGHT,
  putPayoutProfile,
} from './payout.ts';
import { type OutletSource, SOURCE_NAMES } from './sources.ts';

/** An entry that cannot be saved as it stands. Nothing has been sent. */
export class OutletEntryError extends TitledError {
  /** Where the answer is missing. */
  readonly field?: keyof OutletForm;

  /**
   * The message comes first here, while TitledError takes the title first. Passing undefined as
   * the title keeps 'Save failed', as payoutWrite does to reach `field`.
   */
  constructor(message: string, title = 'Save failed', field?: keyof OutletForm) {
    super(title, message);
    this.field = field;
  }
}

/**
 * A request that is planned but not yet sent. A write without a source is never held back by a
 * failed read.
 */
export interface Write {
  /** Where the values that it replaces were read from. */
  source?: OutletSource;
  /**
   * Planning has no effect on the cloud; the request starts when this is called.
   */
  send(): Promise<unknown>;
}

/**
 * What a save is planned from: the entries as they are now, beside the same entries as they were
 * loaded. The planners compare the two and return false or null where they agree.
 */
export interface Edited {
  storeId: string;
  form: OutletForm;
  payments: PaymentOption[];
  /** `store` is the outlet as the cloud gave it. */
  loaded: { form: OutletForm; store: JsonRecord; payments: PaymentOption[]; failed: OutletSource[] };
  /**
   * Of the planners here only payoutWrite asks for this, and only once the payout differs.
   */
  canUpdateSettings: boolean;
}

/** In order, and without a way back: a failure leaves the earlier ones saved. */
export async function sendWrites(planned: (Write | false)[], failed: readonly OutletSource[]): Promise<void> {
  // Planners give false for what has not changed. Dropping those first means that a failed source
  // blocks the save only if something would be written over it: with 'payout' failed, a lone
  // 'shop' write still goes out.
  const writes = planned.filter((write) => write !== false);
  // All sources are checked before the first request, so a refusal leaves nothing half saved.
  const unread = writes.find(({ source }) => source && failed.includes(source))?.source;
  if (unread) throw new OutletEntryError(`${SOURCE_NAMES[unread]} could not be loaded. Try again before saving.`);
  // One at a time, so that a rejection keeps the later writes from being sent.
  for (const write of writes) await write.send();
}

/**
 * `setting` is the last part of the path. The callers here put the values being replaced into the
 * body under `loaded`, beside the new ones.
 */
export const putSetting = (storeId: string, setting: string, body: object) =>
  apiClient.put<JsonRecord | null>(apiPath`/stores/${storeId}/${setting}`, body);

/**
 * profileChanges runs this on both the edited and the loaded form, so it must depend on nothing
 * but its argument. `target` is a new array on each call, which is why the results are compared
 * with isSame and not by identity.
 */
export const generalColumns = (form: OutletForm) => ({
  phone: firstText(form.phone),
  email: firstText(form.email),
  address_line1: firstText(form.address),
  ...storeTypeScopeBody(form),
  fulfill_from_warehouse: form.fulfillFromWarehouse,
  target: [form.audience],
});

/**
 * Takes a form and gives columns just as generalColumns does, so either can be the `columnsOf` of
 * profileChanges.
 */
export const brandingColumns = (form: OutletForm) => ({
  logo_url: firstText(form.logoUrl),
  banner_image_url: firstText(form.bannerUrl),
  placeholder_image_url: firstText(form.placeholderUrl),
});

/** Null when nothing differs. */
export function profileChanges({ form, loaded }: Edited, columnsOf: (form: OutletForm) => JsonRecord) {
  // Both forms pass through the same mapping, so a difference that the mapping evens out is no
  // change. If only the phone was edited, the result holds `phone` and, under `loaded`, the old
  // phone.
  const before = columnsOf(loaded.form);
  const changes = Object.fromEntries(
    Object.entries(columnsOf(form)).filter(([name, now]) => !isSame(now, before[name])),
  );
  // Checked only when it was changed to some text. An old address left alone, or one that was
  // cleared, does not stop the save.
  if (typeof changes.email === 'string' && !isEmail(changes.email))
    throw new OutletEntryError('Enter a valid email address for this outlet.', 'Check the email');
  // The typed line holds the town too; the old one would be appended to it again.
  if ('address_line1' in changes) Object.assign(changes, { city: null, state_province: null });
  // The keys are taken after the address step, so `loaded` also carries the old town and region
  // whenever they are cleared.
  return Object.keys(changes).length > 0 ? { ...changes, loaded: pick(loaded.store, Object.keys(changes)) } : null;
}

export function checkoutWrite({ storeId, form, payments, loaded }: Edited): Write | false {
  const [chosen, before] = [usableIds(payments), usableIds(loaded.payments)];
  // Comes before the check for an empty choice, so an outlet that was loaded without a method and
  // left that way can still save its other changes.
  if (isSame(chosen, before)) return false;
  if (chosen.length === 0) throw new OutletEntryError('Select at least one marketplace checkout method.');
  const body = { variant: form.audience, methods: chosen, loaded: { methods: before } };
  return { source: 'checkout', send: () => putSetting(storeId, 'marketplace-checkout-payment-methods', body) };
}

export function payoutWrite({ storeId, form, loaded, canUpdateSettings }: Edited): Write | false {
  // The entry at fault goes along as `field`, so that the form can tell where the answer is
  // missing.
  if (lacksPayoutNumber(form, loaded.form)) {
    throw new OutletEntryError(PAYOUT_NEEDS_NUMBER, undefined, 'payoutAccountNumber');
  }
  if (!isPayoutChanged(form, loaded.form)) return false;
  // Asked after the comparison, so someone without this right can save everything else as long as
  // the payout is untouched.
  if (!canUpdateSettings) throw new OutletEntryError(PAYOUT_NEEDS_RIGHT);
  return { source: 'payout', send: () => putPayoutProfile(storeId, form, loaded.form.payoutId) };
}

/**
 * The threshold counts only in its own mode and is null in the others. A figure left behind under
 * 'flat_rate' is thus neither a change nor a reason to refuse the save.
 */
const deliveryPolicy = (form: OutletForm) => ({
  mode: form.deliveryMode,
  flat_fee_cents: moneyToCents(form.deliveryFlatFee),
  free_delivery_threshold_cents:
    form.deliveryMode === 'free_over_threshold' ? moneyToCents(form.freeDeliveryThreshold) : null,
});

/**
 * Rounds first and clamps after: 0.4 becomes 0 and then 1, and 150 becomes 100. Null means no cap.
 */
function discountCap(form: OutletForm): number | null {
  const percent = firstNumber(firstText(form.maxDiscountPercent));
  return percent === null ? null : clamp(Math.round(percent), 1, 100);
}

/**
 * Plans one write for each shop rule that differs. The checks throw before any plan is returned,
 * and they run whether or not the rule in question was changed.
 */
export function shopWrites({ storeId, form, loaded }: Edited): (Write | false)[] {
  const changed = (read: (form: OutletForm) => unknown) => !isSame(read(form), read(loaded.form));
  // `body` goes to the cloud and `columns` to the device's copy. They are separate because the two
  // can hold a value differently: the policy is an object in one and JSON text in the other, and a
  // switch is a boolean or 0 and 1.
  const write = (setting: string, body: object, columns: Parameters<typeof mirrorShopSettings>[1]): Write => ({
    source: 'shop',
    // The device's copy is updated only after the cloud has accepted the change, so a refused
    // request leaves it as it was.
    send: () =>
      putSetting(storeId, setting, { ...body, loaded: pick(loaded.store, Object.keys(body)) }).then(() =>
        mirrorShopSettings(storeId, columns),
      ),
  });
  // Read as none, the fee would be waived and the cap lifted.
  if ([form.deliveryFlatFee, form.freeDeliveryThreshold, form.maxDiscountPercent].includes(UNREADABLE))
    throw new OutletEntryError('The delivery prices or the largest discount are no number.', 'Check the number');
  const policy = deliveryPolicy(form);
  // Null passes, so this concerns only the mode that has a threshold.
  if (policy.free_delivery_threshold_cents === 0) {
    throw new OutletEntryError('Enter a free-delivery threshold amount.', 'Threshold required');
  }
  const cap = { max_product_discount_percent: discountCap(form) };
  const blocksMinimum = form.blockPartnerMinimumOrder;
  const credit = { block_business_credit_limit: Number(form.blockBusinessCreditLimit) };
  return [
    changed(deliveryPolicy) &&
      write(
        'delivery-pricing-policy',
        { delivery_pricing_policy: policy },
        { delivery_pricing_policy: JSON.stringify(policy) },
      ),
    changed(discountCap) && write('product-discount-policy', cap, cap),
    changed((each) => each.blockPartnerMinimumOrder) &&
      write(
        'partner-minimum-order-policy',
        { block_partner_minimum_order: blocksMinimum },
        { block_partner_minimum_order: Number(blocksMinimum) },
      ),
    // Not every cloud knows this rule. The reload after the save shows how it stands.
    changed((each) => each.blockBusinessCreditLimit) && {
      source: 'shop',
      // A failure ends here, and the writes after this one still go out. `send` can be handed over
      // without its object because it is an arrow function that uses no `this`.
      send: () =>
        attempt('[OutletSetup] business credit policy not saved', write('business-credit-policy', credit, credit).send),
    },
  ];
}
