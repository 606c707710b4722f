/*
 * Seeds the people and businesses who buy from the demo outlets, then a hospitality partner with
 * its own price book, coupon, invite link and join requests. Customers are kept in tables under
 * short keys, and demoCustomerId turns a key into the row id that other seeders use. seedCustomers
 * has to run before seedPartners, which reads a customer's stored profile_id for the partner's
 * member row. The partner's prices are worked out from the goods list, not from saved products.
 */
import type { JsonRecord } from '#lib/values.ts';
import type { Cloud } from '../core/cloud.ts';
import { save } from '../core/rows.ts';
import { settleProfile } from '../customers/customers.ts';
import {
  DEMO_BUSINESS,
  DEMO_OUTLETS,
  DEMO_PEOPLE,
  demoCustomerId,
  demoId,
  demoProductId,
  demoUnitId,
} from './business.ts';
import { DEMO_GOODS, packOf } from './goods.ts';
import { NO_TRADE, type Trade } from './trade.ts';

const { adum, tafo } = DEMO_OUTLETS;
const merchant_id = DEMO_BUSINESS.id;

const clinicId = demoId('institutions', 'ashtown-clinic');
const kitchenId = demoId('departments', 'kitchen');

const BUSINESS = { party_type: 'business' };
/**
 * Spread into the customers that the field agent owns; the other businesses take BUSINESS alone
 * and so have no owner.
 */
const YAWS = { ...BUSINESS, primary_owner_id: DEMO_PEOPLE.yaw.id, created_by: DEMO_PEOPLE.yaw.id };

const pin = (town: string, latitude: number, longitude: number) => ({ town, latitude, longitude });

/**
 * Without a second argument payment_terms_days is undefined: the customer has a credit limit but
 * no number of days.
 */
const terms = (credit_limit_cents: number, payment_terms_days?: number) => ({ credit_limit_cents, payment_terms_days });

/**
 * An entry without store_id belongs to Adum, because seedCustomers supplies that default. The keys
 * are also used by the visits, the route and the partner membership, so renaming one here means
 * renaming it there.
 */
const CUSTOMERS: Record<string, JsonRecord> = {
  walkin: { name: 'Walk-in Customer', is_default: true },
  adwoa: {
    name: 'Mama Adwoa Provisions',
    phone: '+233244812711',
    ...YAWS,
    ...pin('Bantama', 6.7004, -1.6372),
    ...terms(100000, 14),
  },
  efua: {
    name: "Efua's Chop Bar",
    phone: '+233244812712',
    ...YAWS,
    ...pin('Kejetia', 6.6975, -1.6245),
    ...terms(80000),
  },
  bantama: { name: 'Bantama Mini Mart', phone: '+233244812713', ...YAWS, ...pin('Bantama', 6.7031, -1.6401) },
  suame: { name: 'Suame Cold Store', phone: '+233244812714', ...YAWS, ...pin('Suame', 6.7163, -1.6318) },
  canteen: {
    name: 'Asuoyeboah School Canteen',
    phone: '+233244812715',
    ...BUSINESS,
    ...pin('Asuoyeboah', 6.709, -1.666),
    ...terms(300000, 30),
  },
  boadi: { name: 'Boadi Guest House', phone: '+233244812716', ...BUSINESS, ...pin('Boadi', 6.6862, -1.588) },
  kofi: { name: 'Kofi Asante', phone: '+233244812717', ...pin('Asafo', 6.6853, -1.6139) },
  akua: { name: 'Akua Donkor', phone: '+233244812718' },
  yaa: { name: 'Yaa Ofori', phone: '+233244812719', employer_institution_id: clinicId, department_id: kitchenId },
  'tafo-walkin': { name: 'Walk-in Customer', is_default: true, store_id: tafo.id },
  adjoa: { name: 'Adjoa Nyarko', phone: '+233244812720', town: 'Old Tafo', store_id: tafo.id },
};

/**
 * These customers are saved only when there is trade to seed, so anything that refers to their
 * keys must depend on the same condition.
 */
const REGULARS: Record<string, JsonRecord> = {
  'auntie-yaa': {
    name: "Auntie Yaa's Waakye",
    phone: '+233244812741',
    ...BUSINESS,
    town: 'Asafo',
    ...terms(150000, 14),
  },
  bakery: { name: 'Golden Crust Bakery', phone: '+233244812742', ...BUSINESS, town: 'Krofrom', ...terms(250000, 14) },
  daycare: {
    name: 'Little Steps Day Care',
    phone: '+233244812743',
    ...BUSINESS,
    town: 'Santasi',
    ...terms(150000, 30),
  },
  ahinsan: { name: 'Ahinsan Corner Shop', phone: '+233244812744', ...BUSINESS, town: 'Ahinsan', ...terms(200000, 14) },
  maame: {
    name: 'Maame Serwaa Enterprise',
    phone: '+233244812745',
    ...BUSINESS,
    town: 'Kejetia',
    ...terms(300000, 14),
  },
  bekwai: { name: 'Bekwai Road Mini Mart', phone: '+233244812746', ...BUSINESS, town: 'Atonsu', ...terms(250000, 21) },
  hostel: { name: 'Ayeduase Hostel Shop', phone: '+233244812747', ...BUSINESS, town: 'Ayeduase', ...terms(200000, 14) },
  nana: { name: 'Nana Ama Frimpong', phone: '+233244812748', town: 'Asokwa', ...terms(100000) },
  kwaku: { name: 'Kwaku Sarpong', phone: '+233244812749', town: 'Bantama', ...terms(100000) },
};

/** Who is known by name at Adum's till, beside the Sales Rep's round. */
export const BUYERS = [...Object.keys(REGULARS), 'boadi', 'kofi', 'akua'];

/**
 * The clinic and its kitchen are saved first because one of the customers carries both ids as
 * employer and department.
 */
export function seedCustomers(cloud: Cloud, trade: Trade): void {
  save(cloud, 'institutions', { id: clinicId, merchant_id, name: 'Ashtown Clinic', slug: 'ashtown-clinic' });
  save(cloud, 'departments', { id: kitchenId, institution_id: clinicId, name: 'Kitchen' });
  // NO_TRADE is compared by identity, so a separate object with the same contents would still
  // bring in REGULARS.
  for (const [key, customer] of Object.entries({ ...CUSTOMERS, ...(trade === NO_TRADE ? {} : REGULARS) })) {
    // The profile is settled before the customer is saved, since the customer row stores the id
    // that comes back.
    const profile_id = settleProfile(cloud, merchant_id, customer, customer);
    // store_id stands before the spread and so is a mere default: 'tafo-walkin' keeps its own
    // outlet, while 'kofi' gets Adum. The id and profile_id stand after it and cannot be replaced
    // by an entry.
    save(cloud, 'customers', { store_id: adum.id, ...customer, id: demoCustomerId(key), profile_id });
  }
}

export function seedPartners(cloud: Cloud): void {
  const { id: price_book_id } = save(cloud, 'price_books', {
    id: demoId('price_books', 'hospitality'),
    merchant_id,
    name: 'Hospitality 2%',
  });
  // Goods are picked by how the shelf name begins, so renaming a shelf can drop its goods from the
  // price book.
  for (const good of DEMO_GOODS.filter(({ shelf }) => /^(Drinks|Toiletries)/.test(shelf))) {
    // The base unit is priced along with each pack; the size in the middle of the tuple is skipped
    // because the prices are already per pack.
    for (const [unit, , price] of [packOf(good), ...good.packs]) {
      // The price is 98% of the normal one, rounded to the nearest 10 cents: 1500 gives round(147)
      // * 10 = 1470, and 750 gives round(73.5) * 10 = 740. Very small prices may not fall at all,
      // as 50 gives round(4.9) * 10 = 50.
      save(cloud, 'price_book_sell_options', {
        id: demoId('price_book_sell_options', `${good.sku}:${unit.toLowerCase()}`),
        price_book_id,
        product_id: demoProductId(good.sku),
        uom_id: demoUnitId(unit),
        sell_price_cents: Math.round((price * 98) / 1000) * 10,
      });
    }
  }
  const group = { name: 'Kumasi Hospitality Group', kind: 'company', minimum_order_cents: 20000 };
  const { id: partner_id } = save(cloud, 'partners', {
    ...group,
    id: demoId('partners', 'hospitality'),
    merchant_id,
    price_book_id,
  });
  const customer_id = demoCustomerId('boadi');
  // If the customer is not there yet, profile_id is undefined and the member row is saved without
  // a link to a profile.
  const profile_id = cloud.db.get('customers', customer_id)?.profile_id;
  save(cloud, 'partner_members', {
    id: demoId('partner_members', 'boadi'),
    merchant_id,
    partner_id,
    customer_id,
    profile_id,
  });
  save(cloud, 'coupons', {
    id: demoId('coupons', 'akwaaba'),
    merchant_id,
    partner_id,
    code: 'AKWAABA5',
    percent_off: 5,
  });

  const invite_id = demoId('partner_invites', 'front-desks');
  // A use_count of 1 matches the single request below that carries this invite_id.
  const link = { token: 'front-desks', label: 'Front desks', requires_approval: true, use_count: 1 };
  save(cloud, 'partner_invites', { ...link, id: invite_id, store_id: adum.id, partner_id });
  // The first request came through the invite link; the second has no invite_id and so stands for
  // someone who asked without it.
  for (const [key, request] of Object.entries({
    lodge: { invite_id, shopper_name: 'Nhyiaeso Lodge', shopper_phone: '+233244812731' },
    esi: { shopper_name: 'Esi Quaye', shopper_phone: '+233244812732' },
  })) {
    save(cloud, 'shopper_requests', { ...request, id: demoId('shopper_requests', key), store_id: adum.id });
  }
}
