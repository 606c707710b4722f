/*
 * Holds the wording for shelf photos, plus the filter options and the search the gallery uses.
 * Captions and options share the same fallbacks, so a photo without a name reads alike in both.
 */
import { formatBusinessMinute } from '#lib/calendar/index.ts';
import { dotted, firstText } from '#lib/values.ts';
import type { ShelfPhotoTile } from '#services/field/reports/activity-rows.ts';
import { filterBySearch } from '../list-page/list-model.ts';

export const SHELF_PHOTOS_EMPTY_COPY = 'No shelf photos yet';
export const SHELF_PHOTOS_EMPTY_HINT =
  'Save merchandising photos on a visit. Tap a photo to open the full ImageKit URL.';

export type NamedPhoto = Pick<ShelfPhotoTile, 'photoUrl' | 'customerName' | 'agentName' | 'recordedAt'> & {
  businessDate?: string;
};

export const shelfPhotosCaption = (tile: NamedPhoto): string => firstText(tile.customerName) ?? 'Stop';

const repOf = (tile: NamedPhoto): string => firstText(tile.agentName) ?? 'Sales Rep';

/**
 * By default the business date is used; a caller may pass a finer time. With neither, nothing is
 * formatted.
 */
export const shelfPhotosMetaLine = (tile: NamedPhoto, when = tile.businessDate): string =>
  dotted(repOf(tile), when && formatBusinessMinute(when));

/**
 * Options keep the order in which ids first appear, and the first tile's label wins. Tiles of A, B
 * and A give two options, A then B; tiles without an id give none.
 */
export function uniqueShelfPhotoFilterOptions(tiles: readonly ShelfPhotoTile[], key: 'agentId' | 'customerId') {
  const labels = new Map<string, string>();
  for (const tile of tiles) {
    const id = tile[key];
    if (id && !labels.has(id)) labels.set(id, key === 'agentId' ? repOf(tile) : shelfPhotosCaption(tile));
  }
  return [...labels].map(([id, label]) => ({ id, label }));
}

const searchTexts = (tile: ShelfPhotoTile) => [
  tile.customerName,
  tile.agentName,
  tile.businessDate,
  tile.storeName,
  tile.photoUrl,
];

export const filterShelfPhotosBySearch = (tiles: readonly ShelfPhotoTile[], query: string): ShelfPhotoTile[] =>
  filterBySearch({ searchTexts }, tiles, query);
