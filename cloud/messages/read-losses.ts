// People read what was lost in a month once it is over. Any row can make a loss of another one, or take it back, so the report is
// kept as it could be read, and compared as a whole.

import { addCalendarDay, firstOfMonth, formatBusinessMonth } from '#lib/calendar/index.ts';
import { formatCurrency } from '#lib/money.ts';
import { DAY_MS } from '#lib/time.ts';
import { asRecord, firstText, type JsonRecord, sumBy } from '#lib/values.ts';
import type { Cloud } from '../core/cloud.ts';
import { save } from '../core/rows.ts';
import type { Row } from '../core/tables.ts';
import { displayName } from '../members/members.ts';
import { wholeScope } from '../reports/scope.ts';
import { recordedLossesOf } from '../reports/stock-reports.ts';
import { TOLERANCE } from '../sales/lines.ts';
import { tellLines } from './earlier-figures.ts';
import { KEPT_BY_DEVICE_MS, unreadFrom } from './earlier-work.ts';

const keptId = ({ id }: Row<'stores'>): string => `${id} losses`;

/** How many of a product, by the month in which they were lost and by whoever has said so. */
function lossesBefore(cloud: Cloud, store: Row<'stores'>, until: string): Map<string, number> {
  const scope = wholeScope(
    cloud,
    store,
    firstOfMonth(addCalendarDay(until, -KEPT_BY_DEVICE_MS / DAY_MS)),
    addCalendarDay(until, -1),
  );
  const lost = new Map<string, number>();
  for (const { movement_id, date, quantity } of recordedLossesOf(scope)) {
    const { product_id, adjusted_by } = cloud.db.get('inventory_adjustments', movement_id) ?? {};
    const key = JSON.stringify([firstOfMonth(date), product_id, adjusted_by]);
    lost.set(key, (lost.get(key) ?? 0) - quantity);
  }
  return lost;
}

interface Change {
  month: string;
  product: string;
  person: string | null;
  by: number;
}

/** One for each product: what another month or another person has lost of it in place of the first is no news. */
function changesOf(before: JsonRecord, now: Map<string, number>): Change[] {
  const changes = [...new Set([...now.keys(), ...Object.keys(before)])].map((key): Change => {
    const [month, product, person] = JSON.parse(key);
    return { month, product, person, by: (now.get(key) ?? 0) - Number(before[key] ?? 0) };
  });
  return [...Map.groupBy(changes, ({ product }) => product).values()].flatMap((same) => {
    const by = sumBy(same, (change) => change.by);
    const [most] = same.toSorted((a, b) => (b.by - a.by) * Math.sign(by));
    return most && Math.abs(by) > TOLERANCE ? [{ ...most, by }] : [];
  });
}

function textOf(cloud: Cloud, store: Row<'stores'>, changes: Change[]): string {
  const costOf = ({ product, by }: Change) => Math.abs(by) * (cloud.db.get('products', product)?.cost_cents ?? 0);
  const cents = Math.round(sumBy(changes, costOf));
  const cost = cents > 0 ? `that had cost ${formatCurrency(cents, store.currency_code)}` : 'of unknown cost';
  const lost = changes.filter(({ by }) => by > 0);
  if (lost.length === 0) return `missing goods accounted for ${cost}`;
  const people = new Set(lost.map(({ person }) => displayName(cloud, person)));
  return `lost goods ${cost} (${[...people].join(', ')})`;
}

/** What the reports of months that were read say otherwise since somebody was last told. */
export function changedLosses(cloud: Cloud, store: Row<'stores'>): string[] {
  const id = keptId(store);
  const known = asRecord(cloud.db.get('read_months', id)?.figures);
  const until = firstText(known.until);
  if (!until) return [];
  const now = lossesBefore(cloud, store, until);
  save(cloud, 'read_months', { id, figures: { until, lost: Object.fromEntries(now) } });
  const changes = changesOf(asRecord(known.lost), now);
  return [...Map.groupBy(changes, ({ month, by }) => `${month} ${Math.sign(by)}`).values()].map(
    (same) => `Reports of ${formatBusinessMonth(same[0]?.month ?? '')}: ${textOf(cloud, store, same)}`,
  );
}

/** Call before each upload. The first one of a month may bring losses of the month before, also at a depot, which another outlet files. */
export function keepLosses(cloud: Cloud, { merchant_id }: Row<'stores'>): void {
  for (const store of cloud.db.where('stores', { merchant_id })) {
    const id = keptId(store);
    const until = unreadFrom(cloud, store);
    if (asRecord(cloud.db.get('read_months', id)?.figures).until === until) continue;
    tellLines(cloud, store, null, changedLosses(cloud, store));
    save(cloud, 'read_months', { id, figures: { until, lost: Object.fromEntries(lossesBefore(cloud, store, until)) } });
  }
}
