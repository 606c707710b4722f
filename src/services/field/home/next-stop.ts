// Which shop comes next: of those close by, whoever owes most.
import { withTimeoutOr } from '#lib/async.ts';
import { haversineMeters } from '#lib/geo.ts';
import { readBalance } from '#lib/trade/money/account-balance.ts';
import { firstText } from '#lib/values.ts';
import type { Coordinates } from '#platform/capabilities/location.ts';
import { captureCoords } from '../location/capture.ts';
import { IMPLAUSIBLE_DISTANCE_METERS, isFix } from '../location/geofence.ts';
import type { NextStopShop, ShopSource } from './route.ts';

/**
 * Ranks the shops a rep might visit next from candidates gathered elsewhere, and builds the link
 * that leads there. rankNextStop measures each shop from the fix and picks one of two orders: debt
 * and then name when no usable distance exists, or else a near group by debt followed by the rest
 * by distance. Badges are given on copies, so the candidates passed in stay as they were. The
 * caller gets the fix first, as ranking does not wait for one.
 */
const NEXT_STOP_LIMIT = 24;
const NEARBY_FLOOR_METERS = 1000;
const FIX_TIMEOUT_MS = 6000;

export interface NextStop {
  mode: 'carousel' | 'nearest';
  source: ShopSource;
  shops: NextStopShop[];
}

/** Never fails: without a fix the shops are ranked without distances. */
export const captureFieldHomeFix = (timeoutMs = FIX_TIMEOUT_MS): Promise<Coordinates | null> =>
  withTimeoutOr(captureCoords(), timeoutMs, null);

export const shopHasMapPin = isFix;

const owed = (shop: NextStopShop) => readBalance(shop.balanceCents).dueCents;
const distance = (shop: NextStopShop) => shop.distanceMeters ?? Number.POSITIVE_INFINITY;

type Order = (a: NextStopShop, b: NextStopShop) => number;

const byOwed: Order = (a, b) => owed(b) - owed(a);
/**
 * Used on lists already filtered to shops with a distance, since two without one would give
 * Infinity minus Infinity, which is NaN and no valid order.
 */
const byDistance: Order = (a, b) => distance(a) - distance(b);
const byOwedThenName: Order = (a, b) =>
  byOwed(a, b) || a.name.localeCompare(b.name, undefined, { sensitivity: 'base' });

function withBadges(shops: NextStopShop[]): NextStopShop[] {
  // Sorting the filtered copy leaves the order of the shops alone, while the objects stay the
  // same, so the comparison by identity below finds them. A shop that is both nearest and owes
  // most shows only "nearest".
  const [nearest] = shops.filter((shop) => shop.distanceMeters !== null).sort(byDistance);
  const [owing] = shops.filter(owed).sort(byOwed);
  return shops.map((shop) => {
    if (shop === nearest) return { ...shop, badge: 'nearest' };
    if (shop === owing) return { ...shop, badge: 'owing' };
    return { ...shop, badge: shop.routeSequence === null ? null : 'today' };
  });
}

export function rankNextStop(input: {
  candidates: readonly NextStopShop[];
  source?: ShopSource;
  limit?: number;
  fix?: Coordinates | null;
}): NextStop {
  const { candidates, source = 'book', fix } = input;
  // Today's round is shown whole, the book up to 24. A negative limit becomes 0, because slice
  // would count it from the end.
  const limit = Math.max(0, input.limit ?? (source === 'today' ? candidates.length : NEXT_STOP_LIMIT));
  const measured = candidates.map((shop) => ({
    ...shop,
    distanceMeters: isFix(fix) && isFix(shop) ? Math.round(haversineMeters(fix, shop)) : null,
  }));
  // Infinity when there is no fix, no pin or no candidate at all, which leads into the branch
  // below as well.
  const closest = Math.min(...measured.map(distance));

  // Far from every shop, it is the fix that is wrong.
  if (closest > IMPLAUSIBLE_DISTANCE_METERS) {
    const shops = candidates.map((shop) => ({ ...shop, distanceMeters: null })).sort(byOwedThenName);
    return { mode: 'carousel', source, shops: withBadges(shops.slice(0, limit)) };
  }

  // With the closest shop at 200 m the radius is the floor of 1000 m; at 500 m it is 1500 m.
  const radius = Math.max(NEARBY_FLOOR_METERS, 3 * closest);
  const pinned = measured.filter((shop) => shop.distanceMeters !== null);
  // The three groups do not overlap: within the radius by debt, beyond it by distance, and shops
  // without a pin last.
  const shops = [
    ...pinned.filter((shop) => distance(shop) <= radius).sort((a, b) => byOwed(a, b) || byDistance(a, b)),
    ...pinned.filter((shop) => distance(shop) > radius).sort((a, b) => byDistance(a, b) || byOwed(a, b)),
    ...measured.filter((shop) => shop.distanceMeters === null).sort(byOwedThenName),
  ];
  return { mode: 'nearest', source, shops: withBadges(shops).slice(0, limit) };
}

export const nextStopVisitCustomerId = (shop: Pick<NextStopShop, 'customerId'>): string | null =>
  firstText(shop.customerId);

export function shopDirectionsUrl(trip: Coordinates & { origin?: Coordinates | null; platform: string }): string {
  const place = ({ latitude, longitude }: Coordinates) => `${latitude},${longitude}`;
  // Without a usable origin this is null, and spreading null adds no parameter to the link.
  const [from, to] = [isFix(trip.origin) ? place(trip.origin) : null, place(trip)];
  return trip.platform === 'ios'
    ? `http://maps.apple.com/?${new URLSearchParams({ ...(from && { saddr: from }), daddr: to })}`
    : `https://www.google.com/maps/dir/?${new URLSearchParams({ api: '1', ...(from && { origin: from }), destination: to })}`;
}
