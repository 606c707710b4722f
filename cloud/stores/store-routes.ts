/*
 * Answers the calls by which members list, read and edit their outlets and clear sample data from
 * them. Each handler meets its shape in `storeCalls` through the method and path that serve as its
 * key. The list starts from the account and its memberships, while the others go through
 * `atOutlet`, which hands them one outlet as `actor`. An edit passes `readProfile`, is saved to
 * `stores`, and only then reaches the tax settings, because these are built from the saved row.
 */
import { wordsOf } from '#db/schema/index.ts';
import { customerPhonesMatch } from '#lib/trade/people/phone-keys.ts';
import { asRecord, firstText, isFlagOn, type JsonRecord } from '#lib/values.ts';
import { described, withAccount } from '../core/call.ts';
import type { Cloud } from '../core/cloud.ts';
import { saveEdit } from '../core/edits.ts';
import { pick, pickTyped, requireOneOf, requirePhone, requireText, textList } from '../core/input.ts';
import { found, invalid } from '../core/refusal.ts';
import { save } from '../core/rows.ts';
import { enteredColumns, type Row } from '../core/tables.ts';
import { wire } from '../core/wire.ts';
import { actorsOf, holdsAnyRight } from '../members/access.ts';
import { ANY_MEMBER, atOutlet } from '../members/entries.ts';
import { storeCalls } from './calls.ts';
import { COUNTRIES } from './countries.ts';
import { storeRecord, storeSign, taxConfiguration } from './outlets.ts';
import { removeSampleData } from './sample-data.ts';

const LISTED_FIELDS = [
  'id',
  'name',
  'store_code',
  'logo_url',
  'phone',
  'merchant_id',
  'currency_code',
  'platform_channel_id',
  'target',
];

/**
 * The typed columns are taken first and the stricter checks then overwrite single fields, so the
 * order matters.
 */
function readProfile(body: JsonRecord, store: Row<'stores'>): JsonRecord {
  const profile = pickTyped(body, enteredColumns('stores'));
  if (body.name !== undefined) profile.name = requireText(body, 'name', 3, 255);
  // An empty phone skips the check against the outlet's country, which leaves room to clear the
  // number.
  if (body.phone !== undefined)
    profile.phone = firstText(body.phone) && requirePhone(body, 'phone', store.country_code);
  if (profile.store_type_scope) requireOneOf(profile, 'store_type_scope', wordsOf('stores', 'store_type_scope'));
  if (body.target !== undefined) {
    const target = textList(body.target);
    if (target.some((each) => each !== 'b2b' && each !== 'b2c'))
      throw invalid('target', 'Choose who this outlet sells to.');
    // An empty list is kept as null, not as a list of nothing.
    profile.target = target.length > 0 ? target : null;
  }
  // Taxes that are switched on at an outlet without a rate start at the country's.
  if (isFlagOn(body.taxes_enabled) && store.tax_rate === 0) {
    // The countries hold percent and the outlet a fraction: 15 becomes 0.15, and a country that is
    // not listed gives 0.
    profile.tax_rate = (COUNTRIES.find(({ code }) => code === store.country_code)?.tax_rate ?? 0) / 100;
  }
  return profile;
}

function saveTaxSwitches(cloud: Cloud, body: JsonRecord, store: Row<'stores'>, rateChanged: boolean): void {
  const settings = found(cloud.db.get('store_settings', store.id), 'Settings');
  const switches = Object.entries(pick(body, ['taxes_enabled', 'tax_included'])).map(([name, on]) => [
    name,
    isFlagOn(on),
  ]);
  const rates = rateChanged ? pick(taxConfiguration(store), ['default_tax_rate', 'components']) : {};
  // Later spreads win: the old configuration, then new rates if the rate changed, then the
  // switches. Keys that neither names survive.
  const tax_configuration = { ...asRecord(settings.tax_configuration), ...rates, ...Object.fromEntries(switches) };
  saveEdit(cloud, 'store_settings', settings, { tax_configuration });
}

export const storeRoutes = described(storeCalls, {
  'GET /settings/stores': withAccount((call) => {
    const outlets = actorsOf(call).map(({ member }) => ({
      member,
      store: wire(call.cloud.db, 'stores', { id: member.store_id }),
    }));
    // An outlet with a phone matches itself too, so a duplicate needs more than one match.
    const sharingPhone = (phone: unknown) =>
      outlets.filter(({ store }) => customerPhonesMatch(firstText(store.phone), firstText(phone)));
    return outlets.map(({ member, store }) => ({
      ...pick(store, LISTED_FIELDS),
      role: member.role,
      membership_id: member.id,
      permissions: asRecord(member.permissions),
      hasDuplicatePhone: sharingPhone(store.phone).length > 1,
    }));
  }),

  'GET /stores/:storeId': atOutlet(ANY_MEMBER, ({ cloud, actor }) =>
    (holdsAnyRight(actor) ? storeRecord : storeSign)(cloud, actor.store.id),
  ),

  'PUT /stores/:storeId/profile': atOutlet('settings:update', (call) => {
    const { store } = call.actor;
    // `id` stands behind the profile, so that an id from the body cannot lead the save to another
    // outlet.
    const changed = save(call.cloud, 'stores', { ...readProfile(call.body, store), id: store.id });
    // `store` still holds the old rate and `changed` the new one: from 0 to 0.15 the rates in the
    // settings are rebuilt.
    saveTaxSwitches(call.cloud, call.body, changed, changed.tax_rate !== store.tax_rate);
    return { store: storeRecord(call.cloud, store.id) };
  }),

  'DELETE /stores/:storeId/sample-data': atOutlet('products:delete', (call) =>
    removeSampleData(call.cloud, call.actor),
  ),
});
