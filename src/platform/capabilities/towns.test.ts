/*
 * Checks how a town is picked out of typed text, and that its position stands in for the shop's
 * when the map can't be reached.
 */
import { afterEach, expect, test, vi } from 'vitest';
import { locateShop } from './geocoding.ts';
import { findTown, townsOf } from './towns.ts';

const GHANA = { code: 'GH', name: 'Ghana' };

afterEach(() => void vi.unstubAllGlobals());

test('a town is found by its name within what was typed, and never inside another name', async () => {
  const towns = await townsOf('GH');
  // Case is ignored and whole words count: "HOHOE" gives Hohoe, not Ho, and "Roman Junction" names
  // no town.
  const named = ['Old Market, kasoa', 'HOHOE', 'Ho', 'Roman Junction'].map((text) => findTown(towns, text)?.name);
  expect(named).toEqual(['Kasoa', 'Hohoe', 'Ho', undefined]);
  expect(findTown(await townsOf('TG'), 'Lome')).toMatchObject({ name: 'Lomé', latitude: 6.13 });
});

test('where the map is out of reach, a larger town still places the shop', async () => {
  vi.stubGlobal('fetch', () => Promise.reject(new TypeError('Failed to fetch')));
  const placed = await locateShop('Container opposite Total', 'Kasoa', GHANA);
  expect(placed).toEqual({ latitude: 5.53, longitude: -0.42, isTownOnly: true });
  // With no town to fall back on, the network error itself must reach the caller.
  await expect(locateShop('Container opposite Total', 'Roman Junction', GHANA)).rejects.toThrow('Failed to fetch');
});
