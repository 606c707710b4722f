// People read what was lost in a month once it is over. Any row can make a loss of another one, or take it back, so the report is
// kept as it could be read, and compared as a whole.

import { addCalendarDay, firstOfMonth, formatBusinessMonth } from '#lib/calendar/index.ts';
import { formatCurrency } from '#lib/money.ts';
import { DAY_MS } from '#lib/time.ts';
import { asRecord, type JsonRecord, sumBy } from '#lib/values.ts';
import { likelyCost } from '../catalog/cheap-packs.ts';
import type { Cloud } from '../core/cloud.ts';
import { save } from '../core/rows.ts';
import type { Row } from '../core/tables.ts';
import { wholeScope } from '../reports/scope.ts';
import { recordedLossesOf } from '../reports/stock-reports.ts';
import { TOLERANCE } from '../sales/lines.ts';
import { tellLines } from './earlier-figures.ts';
import { KEPT_BY_DEVICE_MS, unreadFrom } from './earlier-work.ts';

/** Until when they were read. Each upload asks for it, so it stands apart from the losses: a large shop has thousands. */
const untilId = ({ id }: Row<'stores'>): string => `${id} losses`;

const lostId = ({ id }: Row<'stores'>): string => `${id} lost`;

const kept = (cloud: Cloud, store: Row<'stores'>): JsonRecord =>
  asRecord(cloud.db.get('read_months', untilId(store))?.figures);

/** A count has a row for each time that it was typed or corrected. */
const changeOf = ({ id, reference_type, reference_id, location_id }: Row<'inventory_adjustments'>): string =>
  reference_type === 'count' ? JSON.stringify([reference_id, location_id]) : id;

/** How many of a product, by the month in which they were lost, by whoever has said so, and by what was said. */
function lossesBefore(cloud: Cloud, store: Row<'stores'>, until: string): Map<string, number> {
  const scope = wholeScope(
    cloud,
    store,
    firstOfMonth(addCalendarDay(until, -KEPT_BY_DEVICE_MS / DAY_MS)),
    addCalendarDay(until, -1),
  );
  const lost = new Map<string, number>();
  for (const { movement_id, date, quantity, staff_name } of recordedLossesOf(scope)) {
    const movement = cloud.db.get('inventory_adjustments', movement_id);
    if (!movement) continue;
    const key = JSON.stringify([firstOfMonth(date), movement.product_id, staff_name, changeOf(movement)]);
    lost.set(key, (lost.get(key) ?? 0) - quantity);
  }
  return lost;
}

function keep(cloud: Cloud, store: Row<'stores'>, until: string): Map<string, number> {
  const lost = lossesBefore(cloud, store, until);
  save(cloud, 'read_months', { id: untilId(store), figures: { until, at: cloud.nowIso() } });
  save(cloud, 'read_months', { id: lostId(store), figures: Object.fromEntries(lost) });
  return lost;
}

interface Change {
  month: string;
  product: string;
  person: string | null;
  by: number;
}

/**
 * One for each change of the stock: others of the same goods that turn up make no new loss good. That the same one counts in
 * another month, or as another person's, is no news.
 */
function changesOf(before: JsonRecord, now: Map<string, number>): Change[] {
  const changes = [...new Set([...now.keys(), ...Object.keys(before)])].map((key) => {
    const [month, product, person, change] = JSON.parse(key);
    return { month, product, person, change, by: (now.get(key) ?? 0) - Number(before[key] ?? 0) };
  });
  return [...Map.groupBy(changes, ({ product, change }) => JSON.stringify([product, change])).values()].flatMap(
    (same) => {
      const by = sumBy(same, (each) => each.by);
      const [most] = same.toSorted((a, b) => (b.by - a.by) * Math.sign(by));
      return most && Math.abs(by) > TOLERANCE ? [{ ...most, by }] : [];
    },
  );
}

function textOf(cloud: Cloud, store: Row<'stores'>, changes: Change[]): string {
  const goods = changes.map(({ product, by }) => ({ quantity: Math.abs(by), ...cloud.db.get('products', product) }));
  const cents = Math.round(sumBy(goods, (each) => each.quantity * likelyCost(each.cost_cents, each.price_cents)));
  const about = goods.every(({ cost_cents }) => cost_cents) ? '' : 'about ';
  const cost = `that had cost ${about}${formatCurrency(cents, store.currency_code)}`;
  const lost = changes.filter(({ by }) => by > 0);
  if (lost.length === 0) return `missing goods accounted for ${cost}`;
  const people = new Set(lost.map(({ person }) => person ?? 'Team member'));
  return `lost goods ${cost} (${[...people].join(', ')})`;
}

/** What has lain in isolation for weeks is lost already. Once it is written off it counts on that day, and is found no more for that. */
const WRITTEN_OFF = `SELECT total(0 - quantity_change) FROM inventory_adjustments
  WHERE product_id = ? AND store_id = ? AND reference_type = 'isolation_write_off' AND created_at >= ?`;

/** What the reports of months that were read say otherwise since somebody was last told. */
export function changedLosses(cloud: Cloud, store: Row<'stores'>): string[] {
  const { until, at } = kept(cloud, store);
  if (!until) return [];
  const known = cloud.db.get('read_months', lostId(store));
  const now = keep(cloud, store, String(until));
  if (!known) return [];
  const isWrittenOff = ({ product, by }: Change) =>
    by < 0 && cloud.db.number(WRITTEN_OFF, product, store.id, String(at)) >= -by;
  const changes = changesOf(asRecord(known.figures), now).filter((change) => !isWrittenOff(change));
  return [...Map.groupBy(changes, ({ month, by }) => `${month} ${Math.sign(by)}`).values()].map(
    (same) => `Reports of ${formatBusinessMonth(same[0]?.month ?? '')}: ${textOf(cloud, store, same)}`,
  );
}

/** Call before each upload. The first one of a month may bring losses of the month before, also at a depot, which another outlet files. */
export function keepLosses(cloud: Cloud, { merchant_id }: Row<'stores'>): void {
  for (const store of cloud.db.where('stores', { merchant_id })) {
    const until = unreadFrom(cloud, store);
    if (kept(cloud, store).until === until) continue;
    tellLines(cloud, store, null, changedLosses(cloud, store));
    keep(cloud, store, until);
  }
}
