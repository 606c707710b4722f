/** Null is every outlet, also those opened later. */
export type OutletSelection = readonly string[] | null;

export interface OutletScope {
  outlets: readonly { id: string; name?: string | null }[];
  selectedIds: OutletSelection;
  /** Beside the chip: why some outlets are left out, say. */
  detail?: string;
  onChange(selectedIds: string[] | null): void;
}

/** The last outlet cannot be removed. */
export function toggleOutletSelection(
  outlets: readonly { id: string }[],
  selection: OutletSelection,
  outletId: string,
): string[] | null {
  const all = outlets.map(({ id }) => id);
  const chosen = new Set(selection ?? all);
  if (chosen.size === 1 && chosen.has(outletId)) return selection && [...selection];
  const next = all.filter((id) => chosen.has(id) !== (id === outletId));
  // The only other choice was an outlet that is no longer listed.
  if (next.length === 0) return [outletId];
  return next.length === all.length ? null : next;
}

export function outletScopeChipLabel({ outlets, selectedIds }: Pick<OutletScope, 'outlets' | 'selectedIds'>): string {
  const chosen = outlets.filter(({ id }) => selectedIds?.includes(id) ?? true);
  if (chosen.length <= 1) return chosen[0]?.name || 'Outlets';
  return chosen.length === outlets.length
    ? `All ${outlets.length} outlets`
    : `${chosen.length} of ${outlets.length} outlets`;
}
