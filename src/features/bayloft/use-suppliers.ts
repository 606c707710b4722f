import { useCloudQuery } from '#features/shared/use-cloud-query.ts';
import type { BayloftSupplier } from '#services/bayloft/model.ts';
import { outletSuppliersQuery } from '#services/warehouse/queries.ts';
import { useBayloft } from './bayloft-provider.tsx';

/** Only the cloud knows them. They are no part of the snapshot, which would wait for them after every sale. */
export function useSuppliers(wanted = true) {
  const { storeId } = useBayloft();
  const { data, ...state } = useCloudQuery(outletSuppliersQuery, wanted && storeId ? { storeId } : null);
  const suppliers = (data ?? []).map(({ id, vendor_name }): BayloftSupplier => ({ id, name: vendor_name, area: '' }));
  return { ...state, data, suppliers };
}
