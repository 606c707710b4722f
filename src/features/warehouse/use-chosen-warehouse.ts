import { useState } from 'react';
import { useDefaultWarehouse } from '#features/inventory/scope/use-default-warehouse.ts';
import { useRouteParams } from '#features/shell/navigation.tsx';
import { dotted } from '#lib/values.ts';

/** The default warehouse, until a link or the user names another. `keptId` is one that was named before a reload. */
export function useChosenWarehouse(keptId?: string) {
  const { warehouses, defaultWarehouse, isLoading } = useDefaultWarehouse();
  const linkedId = useRouteParams().warehouseId;
  const [chosen, setChosen] = useState({ id: keptId ?? linkedId, linkedId });
  // The screen stays mounted, so a later link arrives here.
  if (linkedId !== chosen.linkedId) setChosen({ id: linkedId ?? chosen.id, linkedId });
  return {
    isLoading,
    warehouse: warehouses.find(({ id }) => id === chosen.id) ?? defaultWarehouse,
    options: warehouses.map(({ id, name, code, scope_tag, is_default }) => ({
      id,
      label: name ?? 'Warehouse',
      meta: dotted(scope_tag, is_default ? 'Default warehouse' : code || 'Warehouse'),
    })),
    choose: (id: string) => setChosen({ id, linkedId }),
  };
}
