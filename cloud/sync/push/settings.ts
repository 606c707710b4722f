import { firstNumber } from '#lib/values.ts';
import { readEdit, saveEdit } from '../../core/edits.ts';
import { pick } from '../../core/input.ts';
import { found } from '../../core/refusal.ts';
import { enteredColumns } from '../../core/tables.ts';
import { isOwnerOrManager } from '../../members/access.ts';
import { type EntityHandler, notAllowed } from './operation.ts';

/** Each has a call of its own, so a till's copy counts only while it is current. */
const GUARDED_FIELDS = [
  'tax_configuration',
  'payment_methods',
  'delivery_pricing_policy',
  'max_product_discount_percent',
  'block_partner_minimum_order',
  'block_business_credit_limit',
];

export const store_settings: EntityHandler = {
  apply({ cloud, actor, payload }) {
    if (!isOwnerOrManager(actor) || actor.rights.length === 0) throw notAllowed("change the outlet's settings");
    const settings = found(cloud.db.get('store_settings', actor.store.id), 'Settings');
    const version = firstNumber(payload.version) ?? 0;
    const isStale = version < settings.version;
    const fields = enteredColumns('store_settings').filter((field) => !(isStale && GUARDED_FIELDS.includes(field)));
    const sent = pick(payload, fields);
    saveEdit(
      cloud,
      'store_settings',
      settings,
      readEdit(cloud, 'store_settings', settings, sent, version).changes,
      version,
    );
  },
};
