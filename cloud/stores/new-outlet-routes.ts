// Three forms of one request: each screen that opens an outlet names the fields in its own way.

import { customerPhonesMatch } from '#lib/trade/people/phone-keys.ts';
import { ALL_RIGHTS } from '#lib/trade/people/rights.ts';
import { firstNumber, firstText, type JsonRecord } from '#lib/values.ts';
import { listingModeOf } from '../catalog/listings.ts';
import { type Call, described, oncePerKey, withAccount } from '../core/call.ts';
import { pickTyped, requirePhone, requireText, textList } from '../core/input.ts';
import { conflict, found, invalid } from '../core/refusal.ts';
import { create, save } from '../core/rows.ts';
import { enteredColumns, type Row } from '../core/tables.ts';
import { admitToBusiness } from '../devices/admission.ts';
import { actorsOf, businessActorOf, isOwner } from '../members/access.ts';
import { addMember } from '../members/members.ts';
import { createWarehouse } from '../stock/locations.ts';
import { newOutletCalls } from './calls.ts';
import { COUNTRIES } from './countries.ts';
import { createBusiness, createOutlet, storeByCode, storeRecord, unusedStoreCode } from './outlets.ts';

type Store = Row<'stores'>;

/**
 * Columns that a form may fill under their own names. openOutlet sets its own values after these,
 * so a checked name or a converted tax rate replaces the raw one.
 */
const TAKEN_AS_SENT = [
  ...enteredColumns('stores'),
  // Settled when the outlet opens.
  'address_line2',
  'postal_code',
  'latitude',
  'longitude',
  'timezone',
  'store_type',
  'store_category',
];

/** Only somebody's first outlet brings a business of its own, and only one business needs no name. */
function businessFor(call: Call, form: JsonRecord, name: string): Row<'merchants'> {
  const { cloud, caller } = call;
  const owned = cloud.db.where('merchants', { owner_user_id: caller.userId, deleted_at: null });
  const [first] = owned;
  const run = actorsOf(call).filter(isOwner);
  // A business that the caller owns can also turn up once for each of its outlets. The set counts
  // it once, so one business with three outlets does not force a choice.
  const own = new Set([...owned.map(({ id }) => id), ...run.map(({ store }) => store.merchant_id)]);
  const named = firstText(form.merchant_id);
  if (first && !named && own.size > 1) throw invalid('merchant_id', 'Choose the business that this outlet belongs to.');
  // Having a role in somebody else's business does not count here: a caller who owns none and
  // names none gets a new one.
  if (!named && !first) return createBusiness(cloud, { owner_user_id: caller.userId, name });
  // With nothing named, this takes the caller's only business. A named one that is not among the
  // caller's own falls through to the check of rights below.
  const business = owned.find(({ id }) => id === (named ?? first?.id));
  if (!business) {
    const { store } = businessActorOf(call, named, ALL_RIGHTS);
    return found(cloud.db.get('merchants', store.merchant_id), 'Business');
  }
  admitToBusiness(cloud, business.id, caller.deviceId);
  return business;
}

/**
 * Chooses in this order: a new catalog if asked for, the one named, the one of the outlet being
 * copied, the main one. A business with no active catalog gets its first one here.
 */
function catalogFor({ cloud }: Call, form: JsonRecord, merchant_id: string, source: Store | undefined): string {
  // Limits a named catalog to active ones of this business; any other id is refused as not found.
  const active = cloud.db.where('catalogs', { merchant_id, is_active: 1 });
  const main = active.find(({ is_default }) => is_default) ?? active[0];
  if (form.catalog_strategy !== 'new_catalog') {
    const named = firstText(form.catalog_id);
    if (named)
      return found(
        active.find(({ id }) => id === named),
        'Catalog',
      ).id;
    const shared = source?.catalog_id ?? main?.id;
    if (shared) return shared;
  }
  const name = firstText(form.new_catalog_name) ?? (main ? `${form.name} catalog` : 'Main catalog');
  // Becomes the default only where no active catalog exists, so a second one does not compete with
  // the first.
  return create(cloud, 'catalogs', { merchant_id, name, is_default: !main }).id;
}

function connectWarehouses({ cloud }: Call, form: JsonRecord, store: Store): void {
  const { merchant_id } = store;
  // The business is part of the lookup, so an id from another business is refused. All ids are
  // looked up before the first link is saved.
  const warehouses = textList(form.warehouse_ids).map((id) =>
    found(cloud.db.find('inventory_locations', { id, merchant_id, location_type: 'warehouse' }), 'Warehouse'),
  );
  const name = firstText(form.new_warehouse_name);
  if (name) warehouses.push(createWarehouse(cloud, merchant_id, { name }));
  for (const { id } of warehouses) save(cloud, 'outlet_warehouses', { store_id: store.id, location_id: id });
}

/**
 * Checks the form, finds or creates the business, creates the outlet, then links and copies what
 * it shares with the outlet it is modelled on. The three routes below differ only in how they name
 * the fields and what they return.
 */
function openOutlet(call: Call, form: JsonRecord) {
  const { cloud, caller } = call;
  const { userId } = caller;
  const name = requireText(form, 'name', 2, 255);
  const country_code = (firstText(form.country_code) ?? 'GH').toUpperCase();
  // A phone may be left out, but one that is sent is checked against the outlet's country, which
  // is why the country is settled first.
  const phone = firstText(form.phone) && requirePhone(form, 'phone', country_code);
  const store_code = firstText(form.store_code)?.toUpperCase() ?? unusedStoreCode(cloud, country_code);
  if (storeByCode(cloud, store_code)) throw conflict('Store code already exists');

  // This can write a new business, so the name, phone and store code are checked before it.
  const merchant = businessFor(call, form, name);
  const isOthers = merchant.owner_user_id !== userId;
  // Stays null for the caller's own business and for one without an owner; in both cases the
  // caller becomes the outlet's owner.
  const runsForOwner = merchant.owner_user_id && isOthers ? businessActorOf(call, merchant.id, ALL_RIGHTS) : null;
  // Read before the outlet is created, so the phone comparison at the end cannot match the new
  // outlet with itself.
  const siblings = cloud.db.where('stores', { merchant_id: merchant.id, deleted_at: null });
  const sibling = (id: unknown) => siblings.find((store) => store.id === id);
  // Searched among this business's live outlets only. An id from elsewhere gives undefined, and
  // then nothing is copied.
  const source = sibling(form.copy_listings_from_store_id);
  const country = COUNTRIES.find(({ code }) => code === country_code);
  // Forms and COUNTRIES give percent, while the store keeps a fraction. Anything above 1 is
  // divided below: 20 becomes 0.2 and 7.5 becomes 0.075, but 0.2 stays. Without a rate or a known
  // country it is 0.
  const taxRate = firstNumber(form.tax_rate, country?.tax_rate) ?? 0;
  const target = textList(form.target);

  // Fields sent as null are left out of the pick, or a null timezone would replace the default
  // that createOutlet sets.
  const store = createOutlet(cloud, {
    city: firstText(form.town_area),
    ...pickTyped(
      form,
      TAKEN_AS_SENT.filter((field) => form[field] !== null),
    ),
    name,
    phone,
    store_code,
    country_code,
    currency_code: firstText(form.currency_code, country?.currency_code),
    tax_rate: taxRate > 1 ? taxRate / 100 : taxRate,
    target: target.length > 0 ? target : null,
    platform_channel_id: firstText(
      form.platform_channel_id,
      sibling(form.inherit_channel_from_store_id)?.platform_channel_id,
    ),
    merchant_id: merchant.id,
    owner_id: runsForOwner ? merchant.owner_user_id : userId,
    catalog_id: catalogFor(call, form, merchant.id, source),
  });
  // Who opens it for somebody else's business works there as everywhere in it.
  if (runsForOwner) addMember(cloud, { store_id: store.id, user_id: userId, role: runsForOwner.member.role });
  connectWarehouses(call, form, store);
  // Suppliers follow the copied outlet even when the new one has a catalog of its own.
  for (const { supplier_id } of source ? cloud.db.where('outlet_suppliers', { store_id: source.id }) : [])
    save(cloud, 'outlet_suppliers', { store_id: store.id, supplier_id });
  const picksLater = form.catalog_strategy === 'share_pick' && !source;
  if (source || picksLater) {
    // A copy lists products the way its source does. Without a source, share_pick starts the
    // outlet with nothing copied, to pick its listings itself.
    const catalog_listing_mode = source ? listingModeOf(cloud, source.id) : 'pick_listings';
    save(cloud, 'outlet_details', { id: store.id, catalog_listing_mode });
  }
  // Listings point at products of a catalog, so they are copied only when both outlets use the
  // same one. Asking for a new catalog, or naming a different one, skips this.
  if (source?.catalog_id === store.catalog_id) {
    for (const { product_id, price_cents, shelf_label_id } of cloud.db.where('store_products', {
      store_id: source.id,
      is_active: 1,
    })) {
      // Sample products stay with the outlet that asked for them.
      if (cloud.db.get('products', product_id)?.is_demo) continue;
      save(cloud, 'store_products', { store_id: store.id, product_id, price_cents, shelf_label_id, is_active: true });
    }
    for (const unit of cloud.db.where('store_product_sell_options', { store_id: source.id })) {
      // The new store_id comes after the spread, as the source's own would win otherwise.
      save(cloud, 'store_product_sell_options', { ...unit, store_id: store.id });
    }
  }

  // A shared phone number only adds a warning to the reply; the outlet is already open by now.
  const stores = siblings
    .filter((other) => customerPhonesMatch(other.phone, phone))
    .map((other) => ({ name: other.name }));
  const message = 'Another of your outlets already uses this phone number.';
  return {
    store: storeRecord(cloud, store.id),
    duplicatePhoneWarning: stores.length > 0 ? { stores, message } : undefined,
  };
}

/**
 * Renamed fields follow the spread of the body, so they win over anything sent under the internal
 * name. The last of the three forms sets store_code to null, which makes openOutlet draw one. Only
 * the first runs without oncePerKey, and it returns the store without the phone warning.
 */
export const newOutletRoutes = described(newOutletCalls, {
  'POST /settings/stores': withAccount((call) => openOutlet(call, call.body).store),

  'POST /stores': withAccount((call) => {
    const { currency, tax_percentage, address } = call.body;
    return oncePerKey(call, () =>
      openOutlet(call, { ...call.body, currency_code: currency, tax_rate: tax_percentage, address_line1: address }),
    );
  }),

  'POST /stores/add-for-current-user': withAccount((call) => {
    const { body } = call;
    return oncePerKey(call, () =>
      openOutlet(call, {
        ...body,
        name: body.storeName,
        phone: body.storePhone,
        country_code: body.countryCode,
        currency_code: body.currencyCode,
        tax_rate: body.taxRate,
        address_line1: body.address,
        town_area: body.town,
        latitude: body.gpsLat,
        longitude: body.gpsLng,
        store_code: null,
      }),
    );
  }),

  'POST /settings/store-codes': withAccount(({ cloud, body }) => ({
    store_code: unusedStoreCode(cloud, firstText(body.country_code) ?? 'GH'),
    unused: true,
  })),
});
