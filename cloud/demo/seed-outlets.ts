/*
 * Sets up the accounts, the business, its catalogue, the outlets and their staff. seedOutlets runs
 * these in order of dependence: the business names its owner's account, the outlets carry the
 * business and catalogue ids, and the memberships join accounts to outlets. The owner's membership
 * is made along with each outlet, while seedStaff adds everyone else.
 */
import { toIso } from '#lib/time.ts';
import { methodsOffered } from '#lib/trade/money/payment-methods.ts';
import { createUser } from '../auth/accounts.ts';
import { setPasscode } from '../auth/passcodes.ts';
import { taxonomyId } from '../catalog/taxonomy.ts';
import type { Cloud } from '../core/cloud.ts';
import { create, save } from '../core/rows.ts';
import { INVITATION_LIFE_MS } from '../members/invitation-routes.ts';
import { addMember, roleDefinitionId } from '../members/members.ts';
import { openMarketId } from '../stores/countries.ts';
import { createBusiness, createOutlet, taxConfiguration } from '../stores/outlets.ts';
import { DEMO_BUSINESS, DEMO_OUTLETS, DEMO_PEOPLE, type DemoOutletKey, demoId, demoMemberId } from './business.ts';
import { storeDrawing } from './drawing.ts';
import type { Timeline } from './timeline.ts';

const owner = DEMO_PEOPLE.abena;

/**
 * Used twice, for the outlet rows and for Adum's tax configuration, so that the two agree on rate
 * and country.
 */
const TAXED = { tax_rate: 0.2, country_code: 'GH' };

/**
 * Holds what differs between the outlets; seedOutlet adds what they share. Only the first has a
 * tax configuration in its settings, and only the second names a stock authority.
 */
const OUTLET_DETAILS = {
  adum: {
    store: {
      address_line1: 'Prempeh II Street',
      target: ['b2b'],
      store_type_scope: 'open_market',
      open_market_id: openMarketId('Adum'),
      latitude: 6.6916,
      longitude: -1.6228,
    },
    settings: { tax_configuration: { ...taxConfiguration(TAXED), fiscal_mode: 'simulator' } },
  },
  tafo: {
    store: {
      address_line1: 'Mampong Road, Old Tafo',
      target: ['b2c'],
      store_type_scope: 'standalone',
      latitude: 6.7356,
      longitude: -1.6114,
    },
    settings: { stock_authority: 'legacy' },
  },
};

function seedOutlet(cloud: Cloud, key: DemoOutletKey): void {
  const { id, name, code, phone } = DEMO_OUTLETS[key];
  const { store, settings } = OUTLET_DETAILS[key];
  const pos_payment_methods = {
    methods: methodsOffered('till'),
    ledger_enabled: methodsOffered('account'),
  };
  // The id of the owner's membership is passed in, so it follows the same demoMemberId pattern as
  // the staff and other seeders can work it out.
  createOutlet(
    cloud,
    {
      ...store,
      ...TAXED,
      id,
      name,
      phone,
      store_code: code,
      logo_url: storeDrawing(cloud, `stores/${id}`, 'shop-icon').url,
      banner_image_url: storeDrawing(cloud, `stores/${id}`, 'shop-banner').url,
      city: 'Kumasi',
      state_province: 'Ashanti',
      merchant_id: DEMO_BUSINESS.id,
      owner_id: owner.id,
      catalog_id: DEMO_BUSINESS.catalogId,
      platform_channel_id: taxonomyId('Groceries'),
    },
    { settings: { ...settings, pos_payment_methods }, ownerMemberId: demoMemberId(owner.key, key) },
  );
}

function seedStaff(cloud: Cloud, time: Timeline): void {
  const suspension = {
    status: 'suspended',
    suspended_at: toIso(time.daysAgo(3)),
    suspended_by: owner.id,
    suspension_reason: 'On leave',
  };
  // The owner is skipped by object identity, which holds because owner is taken from DEMO_PEOPLE
  // itself; adding it here would repeat the membership made in seedOutlet.
  for (const { id, key, role, outlets, suspended } of Object.values(DEMO_PEOPLE).filter((person) => person !== owner)) {
    // A person who works at several outlets gets one membership for each, with the same role in
    // all of them.
    for (const outlet of outlets) {
      const member = {
        id: demoMemberId(key, outlet),
        store_id: DEMO_OUTLETS[outlet].id,
        user_id: id,
        role,
        invited_by: owner.id,
      };
      // For someone not suspended the spread has nothing to add, so no status is passed.
      addMember(cloud, { ...member, ...(suspended && suspension) });
    }
  }
  save(cloud, 'role_packs', {
    id: demoId('role_packs', 'night-close'),
    merchant_id: DEMO_BUSINESS.id,
    name: 'Night close',
    description: 'Reads the reports and counts the stock.',
    role_ids: ['report_reader', 'stock_counter'].map((key) => roleDefinitionId(DEMO_BUSINESS.id, key)),
  });
  // The newcomer gets an account but no membership, only an open invitation as a cashier. It
  // counts from the start time, so its life is the full INVITATION_LIFE_MS from then.
  const newcomer = createUser(cloud, {
    id: demoId('users', 'afia'),
    first_name: 'Afia',
    last_name: 'Sarpong',
    phone: '+233244812706',
  });
  create(cloud, 'invitations', {
    store_id: DEMO_OUTLETS.adum.id,
    role: 'cashier',
    inviter_user_id: owner.id,
    invitee_user_id: newcomer.id,
    created_at: toIso(time.startMs),
    expires_at: toIso(time.startMs + INVITATION_LIFE_MS),
  });
}

export function seedOutlets(cloud: Cloud, time: Timeline): void {
  // Accounts are made for everyone, including the owner and suspended people, because the business
  // and the memberships refer to these user ids.
  for (const { id, firstName, lastName, role, phone, passcode } of Object.values(DEMO_PEOPLE)) {
    const account_kind = role === 'owner' ? 'business' : 'personal';
    createUser(cloud, { id, first_name: firstName, last_name: lastName, role, phone, account_kind });
    // Each person is named as the one setting their own passcode; sessionId is null as nobody is
    // signed in while seeding.
    setPasscode(cloud, id, passcode, { userId: id, sessionId: null });
  }
  createBusiness(cloud, {
    id: DEMO_BUSINESS.id,
    name: DEMO_BUSINESS.name,
    slug: 'nyamekye',
    owner_user_id: owner.id,
    entity_type: 'business',
    legal_name: 'Nyamekye Provisions Ltd',
    tin: 'C0012345678',
    kyc_status: 'approved',
    kyc_submitted_at: cloud.nowIso(),
  });
  save(cloud, 'catalogs', {
    id: DEMO_BUSINESS.catalogId,
    merchant_id: DEMO_BUSINESS.id,
    name: 'Main catalog',
    is_default: true,
  });
  seedOutlet(cloud, 'adum');
  seedOutlet(cloud, 'tafo');
  seedStaff(cloud, time);
}
