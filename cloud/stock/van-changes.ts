// A Sales Rep answers for what their van should hold. So they read what others have put into it or taken out, and can say
// that it never came. Of a van without one, those who run the outlet read what was put into it: nobody else would miss it.

import { formatStoreDateTime } from '#lib/calendar/store-instants.ts';
import { formatCurrency } from '#lib/money.ts';
import { quantityText } from '#lib/quantity.ts';
import { DAY_MS, toIso } from '#lib/time.ts';
import { sumBy } from '#lib/values.ts';
import type { Cloud } from '../core/cloud.ts';
import type { Row } from '../core/tables.ts';
import { membershipOf } from '../members/access.ts';
import { displayName } from '../members/members.ts';
import { gather, type News } from '../messages/gathered.ts';
import { tellOf } from '../messages/send.ts';
import type { Location } from './locations.ts';

/** A phone sells only what its van holds. So somebody has taken goods off the record that were sold already. */
function tellOfOversold(cloud: Cloud, store_id: string, by: string, at: string, line: string): void {
  const name = displayName(cloud, by);
  const deed = {
    store_id,
    by,
    type: 'van_oversold',
    subject: `Sold from a van that did not hold it any more, by ${name}`,
    body: 'When these sales arrived, the goods had been taken out of the van on record. So the place that they went to holds fewer than its record says. Please count both.',
    at,
    line,
  };
  tellOf(cloud, deed);
}

/** A quarter of a year: somebody reads of no van more than four times in one. */
const COUNTED_WITHIN_MS = 91 * DAY_MS;

const COUNTED = `SELECT 1 FROM inventory_adjustments WHERE location_id = ? AND created_at >= ? AND reference_type = 'count'
  AND adjusted_by IS NOT ? AND adjusted_by IS NOT ? LIMIT 1`;

const HOLDS = `SELECT name, quantity_base AS quantity, quantity_base * price_cents AS cents
  FROM inventory_balances JOIN products ON products.id = product_id
  WHERE location_id = ? AND quantity_base > 0 AND products.deleted_at IS NULL ORDER BY cents DESC`;

const NAMED = 5;

/** A van is out whenever its outlet counts. So whatever somebody says to be in there would never be missed. */
export function tellOfUncountedVans(cloud: Cloud, news: News[]): void {
  for (const { record_id, store_id, user_id } of news) {
    const [van, store] = [cloud.db.get('inventory_locations', record_id), cloud.db.get('stores', store_id)];
    const since = toIso(cloud.now() - COUNTED_WITHIN_MS);
    if (!van || !store || cloud.db.first(COUNTED, van.id, since, van.assigned_user_id, user_id)) continue;
    const goods = cloud.db.all<{ name: string; quantity: number; cents: number }>(HOLDS, van.id);
    if (goods.length === 0) continue;
    const names = goods.slice(0, NAMED).map(({ name, quantity }) => `${quantityText(quantity)} × ${name}`);
    const others = goods.length > NAMED ? [`${goods.length - NAMED} other products`] : [];
    const driver = van.assigned_user_id ? ` (${displayName(cloud, van.assigned_user_id)})` : '';
    const worth = formatCurrency(Math.round(sumBy(goods, ({ cents }) => cents)), store.currency_code);
    tellOf(cloud, {
      store_id,
      by: van.assigned_user_id,
      type: 'van_uncounted',
      subject: 'Vans that nobody has counted for three months',
      body: 'Only those who drive or load these vans have counted them. Please see whether everything is there, on a day that nobody knows beforehand.',
      line: `${van.name}${driver}: ${[...names, ...others].join(', ')}, sold for ${worth}`,
    });
  }
}

/** Call with each movement at a van, and with what it holds of the goods now. What is sold from it is told by its sale. */
export function tellOfVanChange(
  cloud: Cloud,
  van: Location,
  movement: Row<'inventory_adjustments'>,
  left: number,
): void {
  const { adjusted_by: by, quantity_change: change, reference_type, created_at } = movement;
  const { store_id, assigned_user_id: repId } = van;
  const product = cloud.db.get('products', movement.product_id);
  if (!store_id || !by || !cloud.userId || change === 0 || !product) return;
  if (change < 0 && reference_type === 'sale') {
    const missing = Math.min(-change, -left);
    if (missing > 0) tellOfOversold(cloud, store_id, by, created_at, `${quantityText(missing)} × ${product.name}`);
    return;
  }
  if (change > 0)
    gather(
      cloud,
      { kind: 'van_uncounted', record_id: van.id, store_id, user_id: by, about: '', at: created_at },
      COUNTED_WITHIN_MS,
    );
  if (by === repId) return;
  const at = formatStoreDateTime(created_at, cloud.db.get('stores', store_id)?.timezone);
  const rep = membershipOf(cloud, store_id, repId ?? '');
  const goods = `${change > 0 ? '+' : '−'}${quantityText(Math.abs(change))} × ${product.name}`;
  const deed = { store_id, by, type: 'van_stock', line: `${at}, ${displayName(cloud, by)}: ${goods}` };
  if (rep?.status === 'active') {
    const subject = 'Goods were put into your van, or taken out';
    const body =
      'Please count these before you drive off: your van should now hold so much more or less of them. If something is not there, tell whoever runs the outlet.';
    tellOf(cloud, { ...deed, subject, body, isOfMany: true }, [rep]);
  } else if (change > 0) {
    const subject = 'Goods were put into a van that nobody uses';
    const body = 'No Sales Rep answers for these goods. Please see whether they are there, or give somebody the van.';
    tellOf(cloud, { ...deed, line: `${deed.line}, ${van.name}`, subject, body });
  }
}
