// Which places the stock list shows. It never shows none: an empty selection stands for all, those to come too.
import type { BayloftPlace } from './model.ts';

type Places = readonly BayloftPlace[];
type Ids = readonly string[];

const idsOf = (places: Places) => places.map(({ id }) => id);

export function selectedStockLocations(places: Places, selectedIds: Ids): BayloftPlace[] {
  const selected = places.filter(({ id }) => selectedIds.includes(id));
  return selected.length > 0 ? selected : [...places];
}

export function placeSelectionLabel(places: Places, selectedIds: Ids): string {
  const [first, ...others] = selectedStockLocations(places, selectedIds);
  if (!first) return 'No warehouses';
  if (others.length === 0) return first.name;
  return others.length + 1 === places.length ? 'All warehouses' : `${first.name} +${others.length}`;
}

/** The last place stays on. */
export function togglePlaceSelection(places: Places, selectedIds: Ids, placeId: string): string[] {
  const shown = idsOf(selectedStockLocations(places, selectedIds));
  const next = idsOf(places).filter((id) => shown.includes(id) !== (id === placeId));
  if (next.length === places.length) return [];
  return next.length > 0 ? next : shown;
}

/** From all places back to the first, which is the floor. */
export function toggleAllPlaceSelection(places: Places, selectedIds: Ids): string[] {
  const allShown = selectedStockLocations(places, selectedIds).length === places.length;
  return allShown ? idsOf(places.slice(0, 1)) : [];
}

export function reconcileStockPlaceSelection(locationIds: Ids, selectedIds: Ids, hadLocations: boolean) {
  return { ids: hadLocations ? locationIds.filter((id) => selectedIds.includes(id)) : [] };
}

/** The chosen place while it lasts; else the floor, else the first. */
export const chosenPlaceOrFloor = (places: Places, chosenId: string | undefined): BayloftPlace | undefined =>
  places.find(({ id }) => id === chosenId) ?? places.find(({ locationType }) => locationType === 'floor') ?? places[0];
