import { firstNumber } from '#lib/values.ts';
import { readEdit, saveEdit } from '../../core/edits.ts';
import { pick } from '../../core/input.ts';
import { found } from '../../core/refusal.ts';
import { isOwnerOrManager } from '../../members/access.ts';
import { type EntityHandler, notAllowed } from './operation.ts';

const TILL_FIELDS = [
  'receipt_template',
  'offline_mode_enabled',
  'sync_interval_minutes',
  'bootstrap_interval_minutes',
  'auto_lock_minutes',
  'low_stock_alert_enabled',
  'low_stock_threshold',
  'auto_backup_enabled',
  'currency_code',
  'timezone',
  'business_hours',
];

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
    const sent = pick(payload, version < settings.version ? TILL_FIELDS : [...TILL_FIELDS, ...GUARDED_FIELDS]);
    saveEdit(
      cloud,
      'store_settings',
      settings,
      readEdit(cloud, 'store_settings', settings, sent, version).changes,
      version,
    );
  },
};
