import { useMemo, useState } from 'react';
import type { LocalDb } from '#db/types.ts';
import { useLocalQuery } from '#features/shared/use-local-query.ts';
import {
  type InventoryScope,
  locationOptionsFromPlaces,
  normalizeInventoryScope,
} from '#services/inventory/location-options.ts';
import { getFloorLocationId, getIsolationLocationId, getVanLocations } from '#services/inventory/locations.ts';
import { compileInventoryQtyPlan, type InventoryQtyPlan } from '#services/inventory/qty-plan.ts';
import { listOutletWarehouses } from '#services/inventory/warehouse-scope.ts';
import { useDefaultWarehouse } from '../scope/use-default-warehouse.ts';
import { useLocationScope } from '../scope/use-location-scope.ts';

const ALL: InventoryScope = { kind: 'all' };

const loadPlaces = async (storeId: string, db?: LocalDb) => ({
  floorLocationId: await getFloorLocationId(storeId, db),
  isolationLocationId: await getIsolationLocationId(storeId, db),
  vans: await getVanLocations(storeId, db),
  warehouses: await listOutletWarehouses(storeId, db),
});

/** The places to choose from, the chosen one, and the plan that counts its stock (null until the places are known). */
export function useInventoryPlaces(storeId: string) {
  const { accessibleWarehouseIds: warehouseIds, isLoading } = useLocationScope();
  // The names are the device's, so that nothing waits for a network; the cloud only adds its tags.
  const { warehouses: tagged } = useDefaultWarehouse();
  const places = useLocalQuery((db) => loadPlaces(storeId, db), [storeId]);
  const [choice, setChoice] = useState({ storeId, scope: ALL });

  const { vans = [], warehouses = [], floorLocationId = null, isolationLocationId } = places.data ?? {};
  const locationsLoading = isLoading || places.loading;
  const vanIds = vans.map(({ id }) => id);
  const chosen = choice.storeId === storeId ? choice.scope : ALL;
  const scope = locationsLoading ? chosen : normalizeInventoryScope(chosen, warehouseIds, vanIds);

  // By content: each sync resolves the scope anew, and an equal plan must not send the list back to its top.
  const input = JSON.stringify({
    scope,
    assignedWarehouseIds: warehouseIds,
    floorLocationId,
    isolationLocationId,
    fieldStockLocationIds: vanIds,
  });
  const isKnown = !locationsLoading && !places.error;
  const plan = useMemo(
    (): InventoryQtyPlan | null => (isKnown ? compileInventoryQtyPlan(JSON.parse(input)) : null),
    [isKnown, input],
  );

  return {
    plan,
    places,
    scope,
    setScope: (scope: InventoryScope) => setChoice({ storeId, scope }),
    collapsedToAll: scope !== chosen,
    locationsLoading,
    locationOptions: locationOptionsFromPlaces({
      fieldStock: vans,
      warehouses: warehouses
        .filter(({ id }) => warehouseIds.includes(id))
        .map(({ id, name }) => ({ id, name, scope_tag: tagged.find((other) => other.id === id)?.scope_tag })),
    }),
  };
}
