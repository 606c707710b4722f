import { CreateWarehouseScreen } from '#features/warehouse/create-warehouse-screen.tsx';
import { WithMerchant } from '../kit/index.ts';
import { useMerchantOutletPicker } from '../use-outlet-picker.ts';

export function CreateWarehouseRoute() {
  const { storeId } = useMerchantOutletPicker();
  return (
    <WithMerchant>{(merchantId) => <CreateWarehouseScreen merchantId={merchantId} storeId={storeId} />}</WithMerchant>
  );
}
