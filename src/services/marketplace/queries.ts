/*
 * Defines the cloud queries for payouts, escrow activity and campaigns. Both escrow queries
 * reconcile the store's payout batches first and only then read their lists side by side. The
 * campaign queries pass straight through to their API calls.
 */
import { DAY_MS, nowMs, toIso } from '#lib/time.ts';
import { ApiError } from '#services/cloud/api-error.ts';
import { cloudQuery } from '#services/cloud/query.ts';
import { requestSync } from '#services/outbox/triggers.ts';
import { listCollectEscrow, reconcileEscrowPayoutBatches } from '#services/sales/payments/online/escrow.ts';
import { escrowHistoryService, type PayoutRange } from './payouts/escrow-history.ts';
import { loadEscrowLog } from './payouts/sale-holds.ts';
import { listCampaignProducts, listCampaigns } from './promotions/campaign-api.ts';

type OfPeriod = PayoutRange & { storeId: string };

/** Each source says for itself whether it could be read. */
export const payoutSourcesQuery = cloudQuery({
  name: 'marketplace/payout-sources',
  async fetch({ storeId, ...range }: OfPeriod) {
    // Awaited before the reads start, so that they see what it has changed. If it rejects, the
    // query fails and nothing is read.
    await reconcileEscrowPayoutBatches(storeId);
    // The transfers are those since 24 hours ago, whatever period was asked for, because they
    // serve to notice a recent payout.
    const [collected, activity, recent] = await Promise.all([
      listCollectEscrow(storeId),
      loadEscrowLog(storeId, range),
      escrowHistoryService.listTransfers(storeId, { start: toIso(nowMs() - DAY_MS) }),
    ]);
    // The sales are read from the device, and must not lag behind a payout that has just moved on.
    if (recent.rows.length > 0) requestSync();
    return { collected, activity, recent: recent.rows };
  },
});

export const escrowActivityQuery = cloudQuery({
  name: 'marketplace/escrow-activity',
  async fetch({ storeId, ...range }: OfPeriod) {
    await reconcileEscrowPayoutBatches(storeId);
    const [activity, transfers] = await Promise.all([
      escrowHistoryService.listActivity(storeId, range),
      escrowHistoryService.listTransfers(storeId, range),
    ]);
    // `listActivity` reports a failure in its answer. Throwing it here makes the query itself
    // fail, with the original cause where there is one.
    if (!activity.success) throw activity.cause ?? new ApiError(activity.message ?? '');
    // The transfers go out as the whole answer here, not as bare rows like `recent` above.
    return { events: activity.rows, transfers };
  },
});

export const campaignsQuery = cloudQuery({ name: 'marketplace/campaigns', fetch: listCampaigns });

/** All products of the outlet. */
export const campaignProductsQuery = cloudQuery({
  name: 'marketplace/campaign-products',
  fetch: listCampaignProducts,
  isLarge: true,
});
