// What a part of the app brings to the simulated days. `rooms.ts` lists them.

import type { SqlParams } from '#db/types.ts';
import type { Dice } from '#lib/dice.ts';
import type { Books } from './books.ts';
import type { Shop } from './shop.ts';
import type { Till, TillSetup } from './till.ts';

/** Something a person does at a till. */
export interface Deed {
  told: string;
  act(): Promise<unknown>;
  /** Finds a row once the deed is saved: a page that dies leaves nobody to say whether it was. */
  proof: [sql: string, ...params: SqlParams];
  book(books: Books): void;
}

/** Looks at the till as a person would. Returns null when there is nothing to do it to. */
export type Plan = (till: Till, dice: Dice, books: Books) => Promise<Deed | null>;

/** Anything else: a fault, or something done in the cloud. */
export type Happening = (shop: Shop, till: Till, dice: Dice) => unknown;

export type Row = Record<string, string | number | null>;

/** The rows of a view, by its `key` column. */
export type Figures = (view: string) => Map<string, Row>;

/** One outlet as the cloud holds it, before and after the day. */
export interface Reckoning {
  storeId: string;
  books: Books;
  opening: Figures;
  closing: Figures;
  compare(what: string, found: unknown, booked: unknown): void;
}

export interface Room {
  /** Each day has a little of it. The others are busy on some days, and empty on many. */
  isAlwaysThere?: boolean;
  /** What the cloud must hold before the tills download their outlets. */
  prepare?(shop: Shop, setups: TillSetup[]): void;
  deeds?: Record<string, Plan>;
  happenings?: Record<string, Happening>;
  /** What a till rightly says when a sync came between the look and the deed. Any other error fails the day. */
  fairRefusals?: RegExp;
  /** Queries for the outlet ?1, each with a `key` column. They must read the same in the cloud and on every till. */
  views?: Record<string, string>;
  /** Compares the cloud with the books. */
  audit?(reckoning: Reckoning): void;
}
