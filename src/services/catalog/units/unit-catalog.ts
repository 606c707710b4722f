// The units that all businesses share. A unit is known by its name: two with the same key are the same.
import { withLocalDb } from '#db/connection.ts';
import type { LocalDb } from '#db/types.ts';
import { withTimeoutOr } from '#lib/async.ts';
import { attempt } from '#lib/attempt.ts';
import { SECOND_MS } from '#lib/time.ts';
import { deriveAbbreviation } from '#lib/trade/goods/unit-name.ts';
import { UserError } from '#lib/user-error.ts';
import { createGlobalUnit, createUnitOnDevice, getGlobalUnits } from '../global-units.ts';
import { resolvePieceUnitId } from '../piece-unit.ts';

const TAG = '[global-unit-catalog]';
const FALLBACK_PREFIX = 'fallback-';
/** No product can be priced without a unit, and a line that is up but dead takes long to say so. */
const CLOUD_PATIENCE_MS = 2 * SECOND_MS;

export interface CatalogUnit {
  id: string;
  name: string;
  abbr: string;
  /** Made up from a name: it gets its id when it is saved. */
  isFallback?: boolean;
}

export const FALLBACK_BASE_UNIT_NAMES = ['Unit', 'Piece', 'Bottle', 'Can', 'Sachet', 'Pack', 'Box'];

/** "Kg." is "kg". */
export const normalizeUnitKey = (name: string): string =>
  name
    .replace(/[\s.]+$/, '')
    .trimStart()
    .toLowerCase();

/** Weighed, poured or cut, so sold in parts too. */
export const isMeasure = (name: string): boolean =>
  /^(kgs?|kilos?|kilogram(me)?s?|gm?s?|gram(me)?s?|lbs?|pounds?|l|lt|ltrs?|lit(er|re)s?|m|met(er|re)s?|yds?|yards?)$/.test(
    normalizeUnitKey(name).replaceAll('.', ''),
  );

export const fallbackUnitId = (name: string): string => FALLBACK_PREFIX + normalizeUnitKey(name);

export const isPersistedCatalogUnitId = (id: string): boolean => id !== '' && !id.startsWith(FALLBACK_PREFIX);

const fallbackUnit = (name: string, abbr = ''): CatalogUnit => ({
  id: fallbackUnitId(name),
  name,
  abbr,
  isFallback: true,
});

const findByName = (units: readonly CatalogUnit[], name: string) =>
  units.find((unit) => normalizeUnitKey(unit.name) === normalizeUnitKey(name));

/** The catalog's unit of that name, else one that is yet to be made. */
export const unitNamed = (units: readonly CatalogUnit[], name: string): CatalogUnit =>
  findByName(units, name) ?? fallbackUnit(name.replace(/[\s.]+$/, '').trimStart());

const byName = (a: CatalogUnit, b: CatalogUnit) => a.name.localeCompare(b.name, undefined, { sensitivity: 'base' });

type UnitRow = { id: string; name: string; abbreviation: string | null };

export const catalogUnitOf = ({ id, name, abbreviation }: UnitRow): CatalogUnit => ({
  id,
  name,
  abbr: abbreviation ?? '',
});

/** The cloud's list, else the device's, else none. Never fails. */
export async function loadGlobalUnitCatalog(logTag = TAG, db?: LocalDb): Promise<CatalogUnit[]> {
  const asked = attempt(`${logTag} API global units failed; trying local`, () => getGlobalUnits());
  const fetched = await withTimeoutOr(asked, CLOUD_PATIENCE_MS, undefined);
  if (fetched?.length) return fetched.filter((unit) => unit.is_active && unit.name).map(catalogUnitOf);

  const stored = await attempt(`${logTag} local global units failed`, () =>
    withLocalDb(
      (db) => db.all<UnitRow>('SELECT id, name, abbreviation FROM global_units WHERE COALESCE(is_active, 1) = 1'),
      db,
    ),
  );
  return (stored ?? []).map(catalogUnitOf).sort(byName);
}

export function filterGlobalUnitCatalog(
  units: readonly CatalogUnit[],
  query: string,
  excludeKeys: ReadonlySet<string> = new Set(),
): CatalogUnit[] {
  const needle = normalizeUnitKey(query);
  const taken = new Set(['', ...excludeKeys]);
  const offered =
    units.length > 0 ? units.toSorted(byName) : FALLBACK_BASE_UNIT_NAMES.map((name) => fallbackUnit(name));
  return offered.filter(({ name, abbr }) => {
    const key = normalizeUnitKey(name);
    if (taken.has(key) || !(key.includes(needle) || normalizeUnitKey(abbr).includes(needle))) return false;
    taken.add(key);
    return true;
  });
}

export function customUnitFromQuery(query: string, offered: readonly CatalogUnit[]): CatalogUnit | null {
  const name = query.trim();
  return name.length < 2 || findByName(offered, name) ? null : fallbackUnit(name, deriveAbbreviation(name));
}

const GUESSES: [words: RegExp, unit: string][] = [
  [/sachet|pure water/i, 'Sachet'],
  [/tin| can/i, 'Tin'],
  [/bottle/i, 'Bottle'],
  [/carton|crate/i, 'Pack'],
  [/bag/i, 'Bag'],
];

export const guessBaseUnitFromProductName = (productName: string): string | null =>
  GUESSES.find(([words]) => words.test(productName))?.[1] ?? null;

export function pickDefaultBaseUnit(units: readonly CatalogUnit[], productName = ''): CatalogUnit {
  const guess = guessBaseUnitFromProductName(productName);
  return guess ? unitNamed(units, guess) : (findByName(units, 'Unit') ?? fallbackUnit('Unit', 'unit'));
}

/** An id that a stack can use at once, also offline. A unit that is new is made. */
export async function resolveCatalogUnitId(unit: CatalogUnit): Promise<string> {
  const name = unit.name.trim();
  if (!name) throw new UserError('A sell unit is required.');
  if (isPersistedCatalogUnitId(unit.id) && !unit.isFallback) return unit.id;

  // SQLite lowers both sides: it knows only A to Z, so a key lowered here would never find "Ɔlonka" again.
  const sql = 'SELECT id FROM global_units WHERE LOWER(TRIM(name)) = LOWER(?) AND COALESCE(is_active, 1) = 1 LIMIT 1';
  const known = await withLocalDb((db) => db.first<{ id: string }>(sql, [name]));
  if (known) return known.id;
  // Shortened like the others it would read "12 piecs" on every shelf.
  if (normalizeUnitKey(name) === 'piece') return resolvePieceUnitId();

  const fields = {
    name,
    abbreviation: unit.abbr.trim() || deriveAbbreviation(name),
    type: 'count',
    conversion_factor: 1,
  };
  const created = await attempt(`${TAG} createGlobalUnit failed; inserting locally`, () =>
    createGlobalUnit({ ...fields, is_active: true }),
  );
  return created?.id ?? createUnitOnDevice(fields);
}
