// Whoever sets the prices could make something cheap for a minute, and sell it to a friend. No report of sales would show
// it, since that was the price.
import { formatStoreDateTime } from '#lib/calendar/store-instants.ts';
import { formatCurrency } from '#lib/money.ts';
import { DAY_MS, MINUTE_MS, parseTimeMs } from '#lib/time.ts';
import { type Discount, offerAt } from '#lib/trade/money/product-prices.ts';
import { asRecord, firstNumber, firstText } from '#lib/values.ts';
import type { Cloud } from '../core/cloud.ts';
import { pricedRow } from '../core/past-prices.ts';
import type { Row } from '../core/tables.ts';
import { workplaceIn } from '../members/access.ts';
import { displayName, othersInCharge } from '../members/members.ts';
import { tellOf } from '../messages/send.ts';

type Past = Row<'past_prices'>;

/** Infinity where another price counts, as that of the product does without an outlet's own. */
function lowest(prices: object | undefined): number {
  const { price_cents, sell_price_cents } = asRecord(prices);
  return offerAt(firstNumber(sell_price_cents, price_cents) ?? Infinity, asRecord(prices) as Discount, null);
}

interface Spell extends Pick<Past, 'sent_by'> {
  by: string | null;
  cents: number;
  fromMs: number;
  untilMs: number;
  /** Both changes came in one upload. On their till it may have stood for weeks. */
  isUnheard?: boolean;
}

/** Longer than it takes to save an upload. */
const AT_ONCE_MS = MINUTE_MS;

/** What was new by then was no dearer before. All that one upload changes has the same time. */
const BEFORE = `SELECT * FROM past_prices WHERE row_id = ? AND prices <> 'null'
  AND rowid < (SELECT rowid FROM past_prices WHERE id = ?) ORDER BY rowid DESC LIMIT 1`;

const whoIn = ({ user_id: by, sent_by }: Past) => ({ by, sent_by });

/** The times of less than a day in which it was cheaper than before and after. An offer may end by itself. */
function shortSpells(cloud: Cloud, past: Past, now: Discount, news: ReadonlySet<string>): Spell[] {
  const before = cloud.db.first<Past>(BEFORE, past.row_id, past.id);
  const [then, usual] = [lowest(asRecord(past.prices)), lowest(now)];
  const spells: Spell[] = [];
  if (before && then < Math.min(usual, lowest(asRecord(before.prices)))) {
    const [fromMs, untilMs] = [before.until_ms, past.until_ms];
    const isUnheard = news.has(before.id) && untilMs - fromMs < AT_ONCE_MS;
    spells.push({ ...whoIn(before), cents: then, fromMs, untilMs, isUnheard });
  }
  if (usual < then) {
    const fromMs = Math.max(past.until_ms, parseTimeMs(now.discount_start_date) ?? 0);
    spells.push({ ...whoIn(past), cents: usual, fromMs, untilMs: parseTimeMs(now.discount_end_date) ?? Infinity });
  }
  return spells.filter(({ fromMs, untilMs }) => untilMs - fromMs < DAY_MS);
}

/** Whoever put a price back has seen that it was low. The base unit repeats the price of its product. */
function tellOfChange(cloud: Cloud, past: Past, news: ReadonlySet<string>): void {
  const row = pricedRow(cloud, past.row_id);
  const product = cloud.db.get('products', firstText(row?.product_id, row?.id));
  const isRepeated = past.row_id.startsWith('product_uom_stacks:') && row?.uom_id === product?.base_uom_id;
  if (!row || !product || isRepeated) return;
  for (const { by, sent_by, cents, fromMs, untilMs, isUnheard } of shortSpells(cloud, past, row, news)) {
    const store = workplaceIn(cloud, product.merchant_id, by);
    if (!store) continue;
    const name = displayName(cloud, by);
    const [from, until] = [fromMs, untilMs].map((ms) => formatStoreDateTime(ms, store.timezone));
    const when = isUnheard
      ? `until ${until}, for a moment or on a till without a network`
      : `from ${from} until ${until}`;
    const deed = {
      store_id: store.id,
      by,
      type: 'short_prices',
      subject: `Lower prices for a time, by ${name}`,
      body: `${name} made these cheaper for a time. Please see what was sold then, and to whom.`,
      line: `${product.name}: ${formatCurrency(cents, store.currency_code)} ${when}`,
    };
    const readers = othersInCharge(cloud, store.id, by);
    const others = readers.filter(({ user_id }) => user_id !== past.user_id);
    cloud.asSentBy(sent_by, () => tellOf(cloud, deed, others));
  }
}

/** Call after each upload. */
export function tellOfShortPrices(cloud: Cloud): void {
  const changes = cloud.db.all<Past>('SELECT * FROM past_prices WHERE is_news ORDER BY rowid');
  if (changes.length === 0) return;
  cloud.db.run('UPDATE past_prices SET is_news = 0 WHERE is_news');
  const news = new Set(changes.map(({ id }) => id));
  cloud.each(changes, (past) => tellOfChange(cloud, past, news));
}
