// A Sales Rep answers for what their van should hold. So they read what others have put into it or taken out, and can say
// that it never came.

import { formatStoreDateTime } from '#lib/calendar/store-instants.ts';
import { quantityText } from '#lib/quantity.ts';
import type { Cloud } from '../core/cloud.ts';
import type { Row } from '../core/tables.ts';
import { membershipOf } from '../members/access.ts';
import { displayName } from '../members/members.ts';
import { tellOf } from '../messages/send.ts';
import type { Location } from './locations.ts';

/** Call with each movement at a van. What is sold from it is told by its sale. */
export function tellOfVanChange(cloud: Cloud, van: Location, movement: Row<'inventory_adjustments'>): void {
  const { adjusted_by: by, quantity_change: change, reference_type, created_at } = movement;
  const { store_id, assigned_user_id: repId } = van;
  const isSold = change < 0 && reference_type === 'sale';
  if (!store_id || !repId || !by || !cloud.userId || by === repId || change === 0 || isSold) return;
  const rep = membershipOf(cloud, store_id, repId);
  const product = cloud.db.get('products', movement.product_id);
  if (rep?.status !== 'active' || !product) return;
  const at = formatStoreDateTime(created_at, cloud.db.get('stores', store_id)?.timezone);
  const name = displayName(cloud, by);
  const deed = {
    store_id,
    by,
    type: 'van_stock',
    subject: `Your van's stock was changed by ${name}`,
    body: 'Your van should now hold so much more or less of these goods. If that is not so, tell whoever runs the outlet.',
    line: `${at}: ${change > 0 ? '+' : '−'}${quantityText(Math.abs(change))} × ${product.name}`,
  };
  tellOf(cloud, deed, [rep]);
}
