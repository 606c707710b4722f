// A rep's planned round as managers save it. Two of them may change it at a time, so each stop is merged by itself.
import { rebase } from '#lib/rebase.ts';
import { asRecords, firstNumber, firstText, isEqual, type JsonRecord } from '#lib/values.ts';
import type { Cloud } from '../core/cloud.ts';
import type { StoredRow } from '../core/database.ts';
import { noteFieldChanges, withLoaded } from '../core/field-changes.ts';
import { requireText } from '../core/input.ts';
import { found, invalid } from '../core/refusal.ts';
import { create, save, survivorId } from '../core/rows.ts';
import type { Patch } from '../core/tables.ts';

interface Stop {
  /** The customer's. */
  id: string;
  planned_time: string | null;
}

/**
 * The order of `stops` is the order of the visits. Sequence numbers are dropped on reading and
 * given anew on saving.
 */
export interface Round {
  zone_name: string | null;
  stops: Stop[];
}

export function readRound(cloud: Cloud, store_id: string, form: JsonRecord): Round {
  // A stop without a number counts as 0 and so comes before those numbered from 1; equal numbers
  // keep the order they came in.
  const placeOf = (stop: JsonRecord) => firstNumber(stop.sequence) ?? 0;
  const stops = asRecords(form.stops)
    .sort((a, b) => placeOf(a) - placeOf(b))
    .map((stop) => {
      // The ids of stored stops go through survivorId in saveStops too, so a form and a row that
      // name the same customer by different ids still meet.
      const id = survivorId(cloud, 'customers', requireText(stop, 'customer_id'));
      const planned_time = firstText(stop.planned_time);
      if (planned_time && !/^([01]\d|2[0-3]):[0-5]\d$/.test(planned_time))
        throw invalid('planned_time', 'Write a time as HH:MM, such as 08:30.');
      return { id: found(cloud.db.find('customers', { id, store_id }), 'Customer').id, planned_time };
    });
  return { zone_name: firstText(form.zone_name), stops };
}

const idsOf = ({ stops }: Round): string[] => stops.map(({ id }) => id);

/** What was changed `from` one round `to` another, on top of how it stands, and the order of the stops that all have. */
function join(from: Round, to: Round, onto: Round) {
  const isIn = (round: Round) => (id: string) => idsOf(round).includes(id);
  // Customers that this form and someone else both added since it was opened. They join the
  // starting round without a time, so the merge sees one stop and not two additions, and a time
  // counts as changed only if this form gave one.
  const addedByBoth = idsOf(onto).filter((id) => isIn(to)(id) && !isIn(from)(id));
  const start = { ...from, stops: [...from.stops, ...addedByBoth.map((id) => ({ id, planned_time: null }))] };
  const { zone_name, stops } = rebase<Round>(start, to, onto);
  const shared = idsOf(from).filter((id) => isIn(to)(id) && isIn(onto)(id));
  const orderOf = (round: Round) => idsOf(round).filter((id) => shared.includes(id));
  // True when the form left the shared stops in their order but someone else moved them. Opened as
  // A, B, C and sent as A, B, C, D while C, A, B is stored, it ends as C, A, B, D.
  const isOnlyTheirs = isEqual(orderOf(from), orderOf(to)) && !isEqual(orderOf(from), orderOf(onto));
  const places = isOnlyTheirs ? idsOf(onto) : idsOf({ zone_name, stops });
  const placeOf = ({ id }: Stop) => (places.includes(id) ? places.indexOf(id) : places.length);
  const joined = { zone_name, stops: stops.toSorted((a, b) => placeOf(a) - placeOf(b)) };
  // Covers only stops found in all three rounds, so adding or removing one does not pass for a new
  // order.
  return { joined, orderOf: (round: Round) => orderOf(round).join() };
}

function saveStops(cloud: Cloud, route_id: string, loaded: Round, stops: Stop[]): void {
  const rows = cloud.db.where('agent_route_stops', { route_id });
  const customerOf = (row: (typeof rows)[number]) => survivorId(cloud, 'customers', row.customer_id);
  // Each write is made along with the time that the form showed for that customer, or null if it
  // showed no such stop.
  const asLoaded = (id: string | null, write: () => void) => {
    const shown = loaded.stops.find((stop) => stop.id === id);
    withLoaded(cloud, { planned_time: shown?.planned_time ?? null }, write);
  };
  for (const row of rows) {
    if (!row.deleted_at && !stops.some(({ id }) => id === customerOf(row)))
      asLoaded(customerOf(row), () => save(cloud, 'agent_route_stops', { id: row.id, deleted_at: cloud.nowIso() }));
  }
  stops.forEach(({ id: customer_id, planned_time }, index) => {
    const known = rows.filter((row) => customerOf(row) === customer_id);
    // Prefers the live row, then the last removed one, so a customer who returns to the round gets
    // the old row back.
    const id = (known.find((row) => !row.deleted_at) ?? known.at(-1))?.id;
    const stop = { id, route_id, customer_id, planned_time, sequence: index + 1, deleted_at: null };
    asLoaded(customer_id, () => create(cloud, 'agent_route_stops', stop));
  });
}

/** `loaded` is the round that the form was opened with, `stands` the one that there is. */
export function saveRound(
  cloud: Cloud,
  key: Patch<'agent_routes'>,
  { loaded, wanted, stands }: Record<'loaded' | 'wanted' | 'stands', Round>,
): void {
  const { joined, orderOf } = join(loaded, wanted, stands);
  // The route is written first because its stops need its id.
  const route = create(cloud, 'agent_routes', { ...key, zone_name: joined.zone_name }) as StoredRow & { id: string };
  // The order is no field of the route row, so its change is noted by hand. Both sides carry the
  // same route and can differ only in `order`.
  withLoaded(cloud, { order: orderOf(loaded) }, () =>
    noteFieldChanges(cloud, 'agent_routes', { ...route, order: orderOf(joined) }, { ...route, order: orderOf(stands) }),
  );
  saveStops(cloud, route.id, loaded, joined.stops);
}
