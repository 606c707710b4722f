/*
 * Pairs the reads of a business and its outlets with the sources they come from, and hands each
 * pair to cloudQuery under a name. A fetch takes an object of ids, or nothing, and mostly passes
 * it straight to a service, with the abort signal where one is given. Some queries add an offline
 * source, which takes the same ids and answers from the device. Two do more than pass on:
 * organisationQuery joins two reads and also writes to the device, and outletCountryQuery reshapes
 * a store's row.
 */
import { firstNumber, firstText, isFlagOn } from '#lib/values.ts';
import { deviceService } from '#services/auth/devices/device-service.ts';
import { staffService } from '#services/auth/staff/staff-service.ts';
import { listMerchantSuppliers } from '#services/cloud/business/outlet-assets.ts';
import { getBusinessDetail, getBusinessKycSummary, listMyMerchants } from '#services/cloud/business/profile.ts';
import { cloudQuery } from '#services/cloud/query.ts';
import { listFieldStock } from '#services/inventory/field-stock-api.ts';
import { persistMerchantIdentityLocally } from './identity.ts';
import { institutionService } from './institutions.ts';
import { loadJobChoices } from './job-change.ts';
import { readStore } from './outlet-config/sources.ts';
import { listUserOutlets, loadMerchantChromeHints } from './outlets.ts';
import { rolePackService } from './role-packs.ts';
import { loadOutletMembers, loadTeamGroups, loadTeamGroupsByOutlet } from './team.ts';
import { listLocalWarehouses, loadMerchantWarehouses } from './warehouses.ts';

export const devicesQuery = cloudQuery({
  name: 'merchant/devices',
  // A null storeId is passed on as it is, here and offline, so both lists are asked for the same
  // outlet or for none.
  fetch: ({ storeId }: { storeId: string | null }, signal) => deviceService.listDevices(storeId, signal),
  offline: ({ storeId }) => deviceService.listCachedDevices(storeId),
  failure: 'Unable to load devices right now.',
});

export const myMerchantsQuery = cloudQuery({
  name: 'merchant/mine',
  fetch: (_, signal) => listMyMerchants({ signal, suppressPermissionDenied: true }),
});

/**
 * One function serves both ways because listUserOutlets looks at the network itself: offline it
 * skips the cloud and goes to its last list, then to the stores on the device.
 */
export const userOutletsQuery = cloudQuery({
  name: 'merchant/outlets',
  fetch: listUserOutlets,
  offline: listUserOutlets,
});

/**
 * The count is the length of listUserOutlets, so it has the same fallbacks, and a failed cloud
 * with no known outlet rejects instead of counting 0.
 */
export const chromeHintsQuery = cloudQuery({
  name: 'merchant/chrome-hints',
  fetch: loadMerchantChromeHints,
  offline: loadMerchantChromeHints,
});

type OfMerchant = { merchantId: string };
type OfOutlet = { storeId: string };

export const organisationQuery = cloudQuery({
  name: 'merchant/organisation',
  async fetch({ merchantId }: OfMerchant, signal) {
    // Both reads start together, and if either rejects the query fails before anything is saved on
    // the device.
    const [detail, kyc] = await Promise.all([
      getBusinessDetail(merchantId),
      getBusinessKycSummary(merchantId, { signal }),
    ]);
    // Awaited, so the device has the identity by the time the result is handed out; a rejection
    // here would fail the query too.
    await persistMerchantIdentityLocally(detail.merchant);
    return { ...detail, kyc };
  },
  failure: 'Failed to load business',
});

export const suppliersQuery = cloudQuery({
  name: 'merchant/suppliers',
  fetch: ({ merchantId }: OfMerchant) => listMerchantSuppliers(merchantId),
  failure: 'Could not load suppliers',
});

export const warehousesQuery = cloudQuery({
  name: 'merchant/warehouses',
  fetch: ({ merchantId }: OfMerchant, signal) => loadMerchantWarehouses(merchantId, signal),
  // Wrapped in an object because the result carries a failed flag beside the warehouses; a list
  // read from the device reports false.
  offline: async ({ merchantId }) => ({ warehouses: await listLocalWarehouses(merchantId), failed: false }),
});

export const rolePacksQuery = cloudQuery({
  name: 'merchant/role-packs',
  fetch: ({ merchantId }: OfMerchant) => rolePackService.listPacks(merchantId),
});

export const merchantRolesQuery = cloudQuery({
  name: 'merchant/roles',
  fetch: ({ merchantId }: OfMerchant) => rolePackService.listRoles(merchantId),
});

export const merchantTeamQuery = cloudQuery({
  name: 'merchant/team',
  fetch: ({ merchantId }: OfMerchant) => loadTeamGroups(merchantId),
  offline: ({ merchantId }) => loadTeamGroupsByOutlet(merchantId, false),
});

export const outletMembersQuery = cloudQuery({
  name: 'merchant/outlet-members',
  fetch: ({ storeId }: OfOutlet) => loadOutletMembers(storeId),
  offline: ({ storeId }) => staffService.listMembers(storeId),
});

export const outletInvitationsQuery = cloudQuery({
  name: 'merchant/outlet-invitations',
  fetch: ({ storeId }: OfOutlet) => staffService.listStoreInvitations(storeId, 'pending'),
});

/** Where an outlet is, and what it taxes. */
export const outletCountryQuery = cloudQuery({
  name: 'merchant/outlet-country',
  fetch: async ({ storeId }: OfOutlet) => {
    const store = await readStore(storeId);
    // The flag keeps three states: a missing tax_included stays null, so an outlet that has not
    // set it is not taken for one that answered no. The tax configuration is handed on as it was
    // read.
    return {
      country_code: firstText(store.country_code),
      currency_code: firstText(store.currency_code),
      tax_included: store.tax_included == null ? null : isFlagOn(store.tax_included),
      tax_rate: firstNumber(store.tax_rate),
      tax_configuration: store.tax_configuration,
    };
  },
});

export const jobChoicesQuery = cloudQuery({ name: 'merchant/job-choices', fetch: loadJobChoices });

export const vanInventoriesQuery = cloudQuery({
  name: 'merchant/van-inventories',
  fetch: ({ storeId }: OfOutlet, signal) => listFieldStock(storeId, signal),
});

export const institutionsQuery = cloudQuery({
  name: 'merchant/institutions',
  fetch: ({ storeId }: { storeId: string | null }) => institutionService.list(storeId),
});

export const departmentsQuery = cloudQuery({
  name: 'merchant/departments',
  fetch: ({ institutionId }: { institutionId: string }) => institutionService.listDepartments(institutionId),
});

/**
 * The method is passed without its object, here and in smsRecipientsQuery, so neither may rely on
 * `this` being institutionService.
 */
export const smsBatchesQuery = cloudQuery({ name: 'merchant/sms-batches', fetch: institutionService.listSmsBatches });

export const smsRecipientsQuery = cloudQuery({
  name: 'merchant/sms-recipients',
  fetch: institutionService.listSmsRecipients,
});
