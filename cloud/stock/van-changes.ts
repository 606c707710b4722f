// A Sales Rep answers for what their van should hold. So they read what others have put into it or taken out, and can say
// that it never came. Of a van without one, those who run the outlet read what was put into it: nobody else would miss it.

import { formatStoreDateTime } from '#lib/calendar/store-instants.ts';
import { changeText, quantityText } from '#lib/quantity.ts';
import type { Cloud } from '../core/cloud.ts';
import type { Row } from '../core/tables.ts';
import { membershipOf } from '../members/access.ts';
import { displayName } from '../members/members.ts';
import { tellOf } from '../messages/send.ts';
import type { Location } from './locations.ts';

/** A phone sells only what its van holds. So somebody has taken goods off the record that were sold already. */
function tellOfOversold(cloud: Cloud, sold: { store_id: string; by: string; at: string; line: string }): void {
  tellOf(cloud, {
    type: 'van_oversold',
    subject: `Sold from a van that did not hold it any more, by ${displayName(cloud, sold.by)}`,
    body: 'When these sales arrived, the goods had been taken out of the van on record. So the place that they went to holds fewer than its record says. Please count both.',
    ...sold,
  });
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
    const line = `${quantityText(missing)} × ${product.name}`;
    if (missing > 0) tellOfOversold(cloud, { store_id, by, at: created_at, line });
    return;
  }
  if (by === repId) return;
  const at = formatStoreDateTime(created_at, cloud.db.get('stores', store_id)?.timezone);
  const rep = membershipOf(cloud, store_id, repId ?? '');
  const goods = `${changeText(change)} × ${product.name}`;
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
