// The places whose stock the inventory tab can show.

export type InventoryScope = { kind: 'all' | 'floor' | 'field_stock' } | { kind: 'warehouse'; locationId: string };

/**
 * Label and tag are for show. Which place is meant follows from the kind and, for a single place,
 * its id.
 */
export type InventoryLocationOption = InventoryScope & { label: string; tag?: string };

interface Place {
  id: string;
  name: string | null;
  scope_tag?: string | null;
}

/**
 * Single vans come through here too and get the kind 'warehouse', which stands for any one place
 * known by its id. The kind 'field_stock' carries no id.
 */
const placeOption = ({ id, name, scope_tag }: Place): InventoryLocationOption => ({
  kind: 'warehouse',
  locationId: id,
  label: name || 'Warehouse',
  ...(scope_tag ? { tag: scope_tag } : {}),
});

export function locationOptionsFromPlaces(places: {
  warehouses: readonly Place[];
  fieldStock?: readonly Place[];
}): InventoryLocationOption[] {
  const { warehouses, fieldStock = [] } = places;
  return [
    { kind: 'all', label: 'All' },
    { kind: 'floor', label: 'Floor' },
    ...(fieldStock.length > 0 ? [{ kind: 'field_stock', label: 'Van Inventory' } as const] : []),
    ...[...fieldStock, ...warehouses].map(placeOption),
  ];
}

export const locationOptionValue = (option: InventoryLocationOption): InventoryScope =>
  option.kind === 'warehouse' ? { kind: 'warehouse', locationId: option.locationId } : { kind: option.kind };

/**
 * Gives scopes a value to compare by: two separate objects for place 'w1' both give
 * "warehouse:w1".
 */
export const inventoryScopeKey = (scope: InventoryScope): string =>
  scope.kind === 'warehouse' ? `warehouse:${scope.locationId}` : scope.kind;

export const inventoryScopesEqual = (a: InventoryScope, b: InventoryScope): boolean =>
  inventoryScopeKey(a) === inventoryScopeKey(b);

/** A place that is gone gives way to all places. */
export function normalizeInventoryScope(
  scope: InventoryScope,
  warehouseIds: readonly string[],
  vanIds: readonly string[] = [],
): InventoryScope {
  if (scope.kind === 'field_stock' && vanIds.length === 0) return { kind: 'all' };
  // Van ids are looked through as well, because a single van also has the kind 'warehouse'.
  // Without them, a chosen van would fall back to all places.
  if (scope.kind === 'warehouse' && ![...warehouseIds, ...vanIds].includes(scope.locationId)) return { kind: 'all' };
  return scope;
}

/**
 * Options can be compared with a scope directly, since label and tag don't enter the key. A scope
 * that is not among the options reads 'All'.
 */
export const locationScopeLabel = (scope: InventoryScope, options: readonly InventoryLocationOption[]): string =>
  options.find((option) => inventoryScopesEqual(option, scope))?.label ?? 'All';
