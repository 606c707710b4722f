// The texts and layout rules of the promotions screen.
import { titleOf } from '#features/shell/routing/pages.ts';
import type { Campaign } from '#services/marketplace/promotions/campaign-api.ts';
import { KIT_WIDE_BREAKPOINT } from '#ui/index.ts';

export const LIST_PAGE_SIZE = 20;
/**
 * Divides evenly by each column count of `promotionsGridColumns`: 24 cards make 6 rows of four, 8
 * of three or 12 of two, so a full page has no ragged last row.
 */
export const GRID_PAGE_SIZE = 24;
/**
 * Below this width cards replace the table, even in list mode.
 */
export const PROMOTIONS_TABLE_BREAK = KIT_WIDE_BREAKPOINT;
/** The width from which the table has room for all its columns. */
export const PROMOTIONS_ALL_COLUMNS = 1000;
/** A campaign list and such a table side by side. */
export const PROMOTIONS_PAGE_WIDTH = 1560;

export const PROMOTIONS_TITLE = titleOf('/promotions');
export const PROMOTIONS_SUBTITLE = 'Marketplace campaign opt-in for this till store.';
export const PROMOTIONS_SEARCH_PLACEHOLDER = 'Search by name or SKU…';
export const PROMOTIONS_CAMPAIGN_SEARCH_PLACEHOLDER = 'Filter campaigns…';
export const PROMOTIONS_EMPTY_COPY = 'No campaigns available';
export const PROMOTIONS_EMPTY_HINT = 'There are currently no marketing campaigns active or scheduled.';
export const PROMOTIONS_EMPTY_PRODUCTS = 'No products in store';
export const PROMOTIONS_EMPTY_PRODUCTS_HINT = 'Add products to your inventory to opt them into campaigns.';
export const PROMOTIONS_FILTERED_EMPTY_COPY = 'No matching products';
export const PROMOTIONS_FILTERED_EMPTY_HINT = 'Try adjusting your search or filters.';
export const PROMOTIONS_PHONE_HINT = 'Tap a product to opt in or update discount';
export const PROMOTIONS_HINT = 'Opt in store products to this campaign';
export const PROMOTIONS_OFFLINE_COPY = 'Reconnect to manage campaigns.';
export const PROMOTIONS_EMPTY_DETAIL_TITLE = 'Choose a campaign';
export const PROMOTIONS_EMPTY_DETAIL_COPY = 'Select a campaign on the left, then opt store products in.';
export const PROMOTIONS_LOADING_LABEL = 'Loading promotions…';
export const PROMOTIONS_CAMPAIGNS_TITLE = 'Campaigns';
export const PROMOTIONS_PRODUCTS_TITLE = 'Products';

/**
 * `as const` keeps the keys as literals, from which `StatusChip` is derived. A chip added here
 * widens that type by itself.
 */
export const PROMOTIONS_STATUS_CHIPS = [
  { key: 'all', label: 'All' },
  { key: 'available', label: 'Available' },
  { key: 'opted_in', label: 'Opted-in' },
] as const;

export type StatusChip = (typeof PROMOTIONS_STATUS_CHIPS)[number]['key'];
export type ViewMode = 'grid' | 'list';

/**
 * Grid mode gives cards at any width. List mode gives the table only from the break upwards, the
 * break itself included.
 */
export const shouldUsePromotionsProductCards = (width: number, mode: ViewMode): boolean =>
  mode === 'grid' || width < PROMOTIONS_TABLE_BREAK;

/**
 * The limits belong to the wider layout: 900 gives four columns, 899 and 600 give three, 599 gives
 * two.
 */
export const promotionsGridColumns = (width: number): number => (width >= 900 ? 4 : width >= 600 ? 3 : 2);

/**
 * With bounds of 5 and 50 and three opt-ins the labels read "3 opted-in", "Min 5%" and "Max 50%".
 */
export const promotionsConstraintChips = (campaign: Campaign, optedInCount: number) => [
  { key: 'opted', label: `${optedInCount} opted-in` },
  { key: 'min', label: `Min ${campaign.min_discount_percentage}%` },
  { key: 'max', label: `Max ${campaign.max_discount_percentage}%` },
];

/**
 * Zero takes the plural: "0 PRODUCTS".
 */
export const promotionsProductMetaTitle = (count: number): string => (count === 1 ? '1 PRODUCT' : `${count} PRODUCTS`);

export const promotionsCampaignMetaTitle = (count: number): string =>
  count === 1 ? '1 CAMPAIGN' : `${count} CAMPAIGNS`;
