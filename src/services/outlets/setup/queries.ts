/*
 * Defines the cloud reads behind the outlet set-up: the sales channels, the business of an outlet,
 * the identity summary and the member's pending invitations. Each one hands a name and a fetch
 * function to cloudQuery, and some add the text to show on failure. The business read is the one
 * that needs an outlet id, which it first turns into a business id.
 */
import { resolveMerchantId } from '#services/auth/selected-store.ts';
import { staffService } from '#services/auth/staff/staff-service.ts';
import { fetchPlatformChannels } from '#services/catalog/taxonomy/platform-catalog.ts';
import { extractBusinessProfileState, getBusinessDetail } from '#services/cloud/business/profile.ts';
import { cloudQuery } from '#services/cloud/query.ts';
import { getIdentitySummary } from '../verification/identity.ts';

export const platformChannelsQuery = cloudQuery({
  name: 'outlets/channels',
  fetch: (_: object) => fetchPlatformChannels(),
});

/** Null for an outlet whose business is not known. */
export const outletBusinessQuery = cloudQuery({
  name: 'outlets/business',
  failure: 'Failed to load business verification',
  // Without a business id the detail request is not made at all.
  async fetch({ id }: { id: string }) {
    const businessId = await resolveMerchantId(id);
    return businessId ? { businessId, ...extractBusinessProfileState(await getBusinessDetail(businessId)) } : null;
  },
});

export const identitySummaryQuery = cloudQuery({
  name: 'outlets/identity',
  failure: 'Failed to load identity details',
  fetch: (_: object) => getIdentitySummary(),
});

export const myInvitationsQuery = cloudQuery({
  name: 'outlets/my-invitations',
  fetch(_: object) {
    // Must come before the listing, so that the list is read anew and not answered from what was
    // remembered.
    staffService.forgetMyInvitations();
    return staffService.listMyInvitations('pending');
  },
});
