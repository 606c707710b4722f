import { RUNS_OUTLET } from '#lib/trade/people/rights.ts';
import { firstNumber } from '#lib/values.ts';
import { saveEdit } from '../../core/edits.ts';
import { pick } from '../../core/input.ts';
import { found } from '../../core/refusal.ts';
import { enteredColumns } from '../../core/tables.ts';
import { can } from '../../members/access.ts';
import { editOf } from './merging.ts';
import { type EntityHandler, sentVersionOf } from './operation.ts';

/** They take the right that their calls take. A till's copy counts only while it is current. */
const GUARDED_FIELDS = [
  'tax_configuration',
  'payment_methods',
  'delivery_pricing_policy',
  'max_product_discount_percent',
  'block_partner_minimum_order',
  'block_business_credit_limit',
  // The days of the tills' reports go by it: in another zone, some of today's cash would be yesterday's.
  'timezone',
];

export const store_settings: EntityHandler = {
  right: () => ["change the outlet's settings", RUNS_OUTLET],
  apply(work) {
    const { cloud, actor, payload } = work;
    const settings = found(cloud.db.get('store_settings', actor.store.id), 'Settings');
    const takesGuarded = (sentVersionOf(work) ?? 0) >= settings.version && can(actor, 'settings:update');
    const fields = enteredColumns('store_settings').filter((field) => takesGuarded || !GUARDED_FIELDS.includes(field));
    const { changes } = editOf(work, 'store_settings', settings, pick(payload, fields));
    saveEdit(cloud, 'store_settings', settings, changes, firstNumber(payload.version));
  },
};
