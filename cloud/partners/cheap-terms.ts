// What partners pay is no price that others see, so terms below cost are read about by all who run the outlet: also by whoever
// has set them, as somebody else may have done it on their till.

import { formatCurrency } from '#lib/money.ts';
import type { Cloud } from '../core/cloud.ts';
import type { Row } from '../core/tables.ts';
import type { Actor } from '../members/access.ts';
import { displayName, leadersOf } from '../members/members.ts';
import { tellOf } from '../messages/send.ts';

function tell(cloud: Cloud, { store, userId }: Actor, line: string): void {
  const deed = {
    store_id: store.id,
    by: userId,
    type: 'cheap_terms',
    subject: 'Partners pay less than the goods have cost',
    body: `These terms are by ${displayName(cloud, userId)}. Please see whether they are meant, and who buys at them.`,
    line,
  };
  tellOf(cloud, deed, leadersOf(cloud, store.id));
}

interface BookPrice {
  name: string;
  unit_label: string;
  cost_cents: number | null;
}

export function tellOfPricesBelowCost(
  cloud: Cloud,
  actor: Actor,
  book: Row<'price_books'>,
  prices: (BookPrice & { cents: number })[],
): void {
  const money = (cents: number | null) => formatCurrency(cents ?? 0, actor.store.currency_code);
  const lines = prices.map(
    ({ name, unit_label, cents, cost_cents }) =>
      `${name}, ${unit_label}: ${money(cents)} in “${book.name}”, bought at ${money(cost_cents)}`,
  );
  if (lines.length > 0) tell(cloud, actor, lines.join('\n'));
}

const LEFT = `SELECT total(price_cents) * (100 - ?) / 100 - total(cost_cents) FROM products
  WHERE merchant_id = ? AND cost_cents > 0 AND deleted_at IS NULL`;

/** Some goods bring so little that any coupon takes more. */
export function tellOfCouponBelowCost(cloud: Cloud, actor: Actor, { code, percent_off }: Row<'coupons'>): void {
  if (cloud.db.number(LEFT, percent_off, actor.store.merchant_id) < 0)
    tell(cloud, actor, `Coupon ${code}: ${percent_off}% off, which is more than most goods bring`);
}
