/*
 * Turns recommendations into rows of ready text, which the queue then searches, lists and names in
 * its confirm dialog.
 */
import { formatStoreDateTime, parseStoreInstant } from '#lib/calendar/index.ts';
import { holdsSearch } from '#lib/search.ts';
import { firstText } from '#lib/values.ts';
import { UNNAMED_REP } from '#services/customers/books/labels.ts';
import type { CustomerDeleteRecommendation } from '#services/customers/delete-recommendations.ts';

/** 05 Mar, 14:07 */
const formatRecommendedDeletesWhen = (time: string | null): string =>
  parseStoreInstant(time) ? formatStoreDateTime(time).replace(/ \d{4},/, ',') : '—';

/**
 * Fallbacks are filled in here, so later code meets no null: a missing or unreadable time becomes
 * a dash.
 */
export const toRecommendationRow = (recommendation: CustomerDeleteRecommendation) => ({
  id: recommendation.id,
  customer: firstText(recommendation.customer_name) ?? 'Customer',
  rep: firstText(recommendation.recommended_by_name) ?? UNNAMED_REP,
  reason: firstText(recommendation.reason) ?? '—',
  when: formatRecommendedDeletesWhen(recommendation.created_at),
});

export type RecommendationRow = ReturnType<typeof toRecommendationRow>;

/**
 * Searches the text as shown, fallbacks included, so a row without a name is searched as
 * "Customer". The time is not searched.
 */
export const filterRecommendedDeletesBySearch = (rows: readonly RecommendationRow[], search: string) =>
  rows.filter(({ customer, rep, reason }) => holdsSearch(search, `${customer} ${rep} ${reason}`));

export const recommendedDeletesConfirmMessage = ({ customer }: RecommendationRow): string =>
  `Permanently delete ${customer}? This cannot be undone.`;
