import type { Room } from './room.ts';
import { business } from './rooms/business.ts';
import { catalog } from './rooms/catalog.ts';
import { collections } from './rooms/collections.ts';
import { counts } from './rooms/counts.ts';
import { customers } from './rooms/customers.ts';
import { drift } from './rooms/drift.ts';
import { field } from './rooms/field.ts';
import { mishaps } from './rooms/mishaps.ts';
import { orders } from './rooms/orders.ts';
import { packs } from './rooms/packs.ts';
import { range } from './rooms/range.ts';
import { repairs } from './rooms/repairs.ts';
import { returns } from './rooms/returns.ts';
import { selling } from './rooms/selling.ts';
import { stock } from './rooms/stock.ts';

/** One line here puts a room's events into the days, and its figures into the audit. */
export const ROOMS: Room[] = [
  returns, // first, since its audit finishes the books that the others read
  selling, // sales of every tender, voids, cheques
  customers,
  collections, // payments and cheques shared out over sales
  orders, // booked for later, packed, delivered, voided
  stock,
  business, // what the owner changes meanwhile
  catalog, // products edited at several tills
  packs, // and what they are sold in
  range, // what is offered at all, and on which shelf
  field, // duty days, visits, sales from the van
  counts, // after the vans were made
  mishaps,
  drift, // for the healers to find
  repairs,
];

function merged<T>(tableOf: (room: Room) => Record<string, T> | undefined): Map<string, T> {
  const all = new Map<string, T>();
  for (const [name, entry] of ROOMS.flatMap((room) => Object.entries(tableOf(room) ?? {}))) {
    if (all.has(name)) throw new Error(`Two rooms of the simulation use the name "${name}"`);
    all.set(name, entry);
  }
  return all;
}

export const DEEDS = merged((room) => room.deeds);
export const HAPPENINGS = merged((room) => room.happenings);
export const VIEWS = merged((room) => room.views);

export const isFairRefusal = (message: string): boolean =>
  /view only|catching up/i.test(message) || ROOMS.some((room) => room.fairRefusals?.test(message));

export const kindsOf = ({ deeds = {}, happenings = {} }: Room): string[] => [
  ...Object.keys(deeds),
  ...Object.keys(happenings),
];
