/*
 * Derives labels, status, search text and discount checks from a campaign record, and runs opt-ins
 * in groups. The hot-deals type decides which form the meta line takes, and a search goes over the
 * same formatted dates that this line shows for other campaigns.
 */
import { formatStoreDate } from '#lib/calendar/index.ts';
import { nowMs } from '#lib/time.ts';
import { priceLessPercent } from '#lib/trade/money/product-prices.ts';
import { chunk, statusWord } from '#lib/values.ts';
import type { Campaign } from './campaign-api.ts';

export const HOT_DEALS_CAMPAIGN_TYPE = 'hot_deals';

export const isHotDealsCampaignType = (type: string): boolean => type === HOT_DEALS_CAMPAIGN_TYPE;

const TYPE_LABELS = new Map([
  ['flash', 'Flash Sale'],
  ['seasonal', 'Seasonal Campaign'],
  ['weekly', 'Weekly Campaign'],
  [HOT_DEALS_CAMPAIGN_TYPE, 'Hot Deals'],
]);

/**
 * A type without a label still reads as words: 'back_to_school' gives 'back to school'.
 */
export const formatCampaignTypeLabel = (type: string): string => TYPE_LABELS.get(type) ?? type.replaceAll('_', ' ');

export function getCampaignStatus({ is_active, start_date, end_date }: Campaign) {
  if (!is_active) return 'paused';
  // An unreadable date parses to NaN, and each comparison with NaN is false, so it neither holds a
  // campaign back nor ends it.
  if (nowMs() < Date.parse(start_date)) return 'upcoming';
  return nowMs() > Date.parse(end_date) ? 'ended' : 'active';
}

/**
 * Both bounds count as valid. NaN fails both comparisons and is refused.
 */
export const isDiscountValid = (discount: number, campaign: Campaign): boolean =>
  discount >= campaign.min_discount_percentage && discount <= campaign.max_discount_percentage;

/** Its leading digits: 12.7 reads 12. Null while nothing is typed. */
export const readDiscount = (text: string): number | null => (text === '' ? null : Number.parseInt(text, 10));

export const computeCampaignPriceCents = priceLessPercent;

export const formatDate = (text: string): string => formatStoreDate(text);

export function formatCampaignMeta(campaign: Campaign): string {
  const bounds = `Min ${campaign.min_discount_percentage}% / Max ${campaign.max_discount_percentage}%`;
  // Hot deals show no dates, whatever the record holds.
  return isHotDealsCampaignType(campaign.type)
    ? `Ongoing • ${bounds} • Homepage ticker`
    : `${formatDate(campaign.start_date)} – ${formatDate(campaign.end_date)} • ${bounds}`;
}

export const campaignSearchFields = ({ title, type, start_date, end_date }: Campaign): string[] =>
  [title, type, formatDate(start_date), formatDate(end_date)].map((text) => text.toLowerCase());

/**
 * The fields are joined with spaces, so a query may run from the end of the title into the type.
 */
export const filterPromotionsCampaigns = (campaigns: readonly Campaign[], query: string): Campaign[] =>
  campaigns.filter((campaign) => campaignSearchFields(campaign).join(' ').includes(statusWord(query)));

/**
 * Whatever is neither approved nor rejected, null included, reads as pending.
 */
export const getSubscriptionStatusLabel = (status?: string | null): string =>
  status === 'approved' ? 'Approved' : status === 'rejected' ? 'Rejected' : 'Pending approval';

/** Every item's outcome, in order. One that fails stops no other. */
export async function subscribeInBatches<Item, Result>(
  items: readonly Item[],
  optIn: (item: Item) => Promise<Result>,
  batchSize = 5,
) {
  const outcomes: PromiseSettledResult<Result>[] = [];
  // A group starts only once the whole group before it has settled: 12 items go as 5, 5 and 2. The
  // async wrapper turns an `optIn` that throws at once into a rejection, which would otherwise
  // break off the loop.
  for (const group of chunk(items, batchSize))
    outcomes.push(...(await Promise.allSettled(group.map(async (item) => optIn(item)))));
  return outcomes;
}
