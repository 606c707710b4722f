import { holdsSearch } from '#lib/search.ts';
import { parseTimeMs } from '#lib/time.ts';
import { firstText } from '#lib/values.ts';
import { UNNAMED_REP } from '#services/customers/books/labels.ts';
import type { CustomerDeleteRecommendation } from '#services/customers/delete-recommendations.ts';

function formatRecommendedDeletesWhen(time: string | null): string {
  const ms = parseTimeMs(time);
  if (ms === null) return '—';
  return new Date(ms).toLocaleString('en-GB', { day: '2-digit', month: 'short', hour: '2-digit', minute: '2-digit' });
}

export const toRecommendationRow = (recommendation: CustomerDeleteRecommendation) => ({
  id: recommendation.id,
  customer: firstText(recommendation.customer_name) ?? 'Customer',
  rep: firstText(recommendation.recommended_by_name) ?? UNNAMED_REP,
  reason: firstText(recommendation.reason) ?? '—',
  when: formatRecommendedDeletesWhen(recommendation.created_at),
});

export type RecommendationRow = ReturnType<typeof toRecommendationRow>;

export const filterRecommendedDeletesBySearch = (rows: readonly RecommendationRow[], search: string) =>
  rows.filter(({ customer, rep, reason }) => holdsSearch(search, `${customer} ${rep} ${reason}`));

export const recommendedDeletesConfirmMessage = ({ customer }: RecommendationRow): string =>
  `Permanently delete ${customer}? This cannot be undone.`;
