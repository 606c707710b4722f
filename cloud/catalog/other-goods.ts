// Stock is a number of base units. Whoever makes kilos of the bags that lie there, or another product of them, has fewer on record, and no
// count misses the rest.

import { formatCurrency } from '#lib/money.ts';
import { quantityText } from '#lib/quantity.ts';
import { DAY_MS } from '#lib/time.ts';
import { firstText } from '#lib/values.ts';
import type { RowChange } from '../core/change-log.ts';
import type { Cloud } from '../core/cloud.ts';
import { pricedBetween } from '../core/past-prices.ts';
import type { Row } from '../core/tables.ts';
import { workplaceIn } from '../members/access.ts';
import { type Gathered, gather, type News } from '../messages/gathered.ts';
import { WORTH_A_WORD_CENTS } from '../stock/other-record.ts';
import { tellOfCheap } from './cheap-packs.ts';
import { quantityInStock } from './withdrawn-goods.ts';

const KIND = 'other_goods';

/** Nothing is left of a unit that comes by another name, and a pack may hold more than it did. */
function isOther({ table, row, before }: RowChange): boolean {
  if (!before) return false;
  const columns = table === 'products' ? ['name', 'base_uom_id'] : ['conversion_factor', 'deleted_at'];
  return columns.some((column) => row[column] !== before[column]);
}

/** Call after each request. On its first day a product is still being typed. */
export function noteOtherGoods(cloud: Cloud): void {
  cloud.logChanges();
  for (const change of cloud.changes) {
    const { table, row, before, by: user_id } = change;
    if (!user_id || !(table === 'products' || table === 'product_uom_stacks') || !isOther(change)) continue;
    const product = cloud.db.get('products', firstText(row.product_id, row.id));
    const store = product && workplaceIn(cloud, product.merchant_id, user_id);
    if (!store || Math.abs(cloud.now() - Date.parse(product.created_at)) < DAY_MS) continue;
    const known = cloud.db.get('gathered_news', `${KIND}:${product.id}`);
    const isOfUnits = Boolean(known?.amount) || row.name === before?.name;
    gather(cloud, {
      ...{ kind: KIND, record_id: product.id, store_id: store.id, user_id, amount: Number(isOfUnits) },
      at: known?.at ?? cloud.nowIso(),
      // Some go there in two steps.
      words: known?.words ?? firstText(before?.name, product.name),
    });
  }
}

/** Without figures and units, which people write in many ways. */
const wordsIn = (name: string): string[] => name.toLowerCase().match(/\p{L}{3,}/gu) ?? [];

/** Also where one of them was misspelt, or cut short. */
const isIn = (words: string[], word: string): boolean => words.some((each) => each.slice(0, 3) === word.slice(0, 3));

/** Names are tidied every day: a word comes, or goes. Of dear goods a word more makes the case of a phone. */
function isOtherName(before: string, now: string, isDear: boolean): boolean {
  const [then, words] = [before, now].map(wordsIn) as [string[], string[]];
  const lost = then.filter((word) => !isIn(words, word));
  const hasMore = words.some((word) => !isIn(then, word));
  return then.length > 0 && (lost.length === then.length || (hasMore && (isDear || lost.length > 0)));
}

type Product = Row<'products'>;

/** A pack that was taken away and given anew has two rows. */
function packText(cloud: Cloud, { id: product_id }: Product, sinceMs: number): string | null {
  const packs = cloud.db.where('product_uom_stacks', { product_id });
  for (const { uom_id, conversion_factor: size } of packs.filter(({ deleted_at }) => !deleted_at)) {
    const sizes = packs
      .filter((pack) => pack.uom_id === uom_id)
      .flatMap((pack) => pricedBetween(cloud, 'product_uom_stacks', pack, sinceMs, cloud.now(), true))
      .flatMap((then) => then?.conversion_factor ?? []);
    const least = Math.min(size, ...sizes);
    const unit = cloud.db.get('global_units', uom_id)?.name;
    if (least < size) return `a ${unit} holds ${quantityText(size)} of them, and held ${quantityText(least)}`;
  }
  return null;
}

/** What it cost before, also where that was changed some days ahead. */
const costBefore = (cloud: Cloud, product: Product, atMs: number): number =>
  Math.max(
    ...[0, 1, 14]
      .map((days) => atMs - days * DAY_MS)
      .flatMap((ms) => pricedBetween(cloud, 'products', product, ms, ms))
      .map((then) => then?.price_cents ?? 0),
  );

function textOf(cloud: Cloud, { currency_code }: Row<'stores'>, news: News): string | null {
  const product = cloud.db.find('products', { id: news.record_id, deleted_at: null });
  if (!product) return null;
  const [quantity, atMs] = [quantityInStock(cloud, product.id), Date.parse(news.at)];
  const before = costBefore(cloud, product, atMs);
  if (quantity * before < WORTH_A_WORD_CENTS) return null;
  const what = `${quantityText(quantity)} × ${product.name} on record`;
  if (isOtherName(news.words ?? '', product.name, before >= WORTH_A_WORD_CENTS)) return `${what} were ${news.words}`;
  const text = packText(cloud, product, atMs - DAY_MS);
  if (text) return `${what}: ${text}`;
  // Of a unit by another name only the price tells how much it holds.
  const [now, then] = [product.price_cents, before].map((cents) => formatCurrency(cents, currency_code));
  return news.amount && product.price_cents <= before / 2
    ? `${what}: one of them costs ${now}, and cost ${then} by another unit`
    : null;
}

export const tellOfOtherGoods = (cloud: Cloud, gathered: Gathered): void => {
  const newsOf = new Map(gathered.news.map((news) => [news.record_id, news]));
  const tell = (_: Cloud, store: Row<'stores'>, id: string) => {
    const news = newsOf.get(id);
    return news ? textOf(cloud, store, news) : null;
  };
  tellOfCheap(cloud, gathered, tell, {
    type: 'other_record',
    subject: 'Goods in stock that have become something else',
    what: 'names, units and packs',
    ask: 'Counts go by them from now on, and may miss nothing though there is less. Please count these goods yourself.',
  });
};
