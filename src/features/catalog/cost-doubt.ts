import { formatCurrency } from '#lib/money.ts';
import { computeEconomics, isDoubtfulCost, type NewCost } from '#services/catalog/units/unit-economics.ts';
import type { UomConfiguratorPayload } from '#services/catalog/units/unit-payload.ts';
import { confirm } from '#ui/index.ts';

/** What a cost would do that is hardly meant. */
export function costDoubtText({ cost, last, price }: NewCost, currency: string): string {
  const before = last ? ` (was ${formatCurrency(last, currency)})` : '';
  const sold = price ? `, and sells at ${formatCurrency(price, currency)}` : '';
  return `One would cost ${formatCurrency(cost, currency)}${before}${sold}.`;
}

/** True at once where there is nothing to ask. */
export const agreesToCosts = async (doubts: readonly string[]): Promise<boolean> =>
  doubts.length === 0 ||
  confirm('Is the cost right?', `${doubts.join('\n')}\n\nAll that is in stock would be valued at it.`, {
    confirmText: 'It is right',
    cancelText: 'Change it',
  });

/** Asks where one product's cost is saved. A cost that stays as it was is none to ask about. */
export const agreesToCost = async (news: NewCost, currency: string): Promise<boolean> =>
  news.cost === news.last || !isDoubtfulCost(news) || agreesToCosts([costDoubtText(news, currency)]);

/** The same where its units are saved, and a new cost with them. */
export async function agreesToUnitCost(
  units: UomConfiguratorPayload,
  last: number | null,
  currency: string,
): Promise<boolean> {
  const { costPerBaseCents: cost } = computeEconomics(units);
  return cost === null || agreesToCost({ cost, last, price: units.basePriceCents }, currency);
}
