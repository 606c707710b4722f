import { useRouteParams } from '#features/shell/navigation.tsx';
import { CreateWarehouseScreen } from '#features/warehouse/create-warehouse-screen.tsx';
import { WithMerchant } from '../kit/index.ts';
import { useMerchantOutletPicker } from '../use-outlet-picker.ts';

export function CreateWarehouseRoute() {
  const picker = useMerchantOutletPicker();
  const params = useRouteParams();
  const outlet = picker.outlets.find(({ id }) => id === params.storeId);
  const storeId = outlet?.id ?? picker.storeId;
  return (
    <WithMerchant>
      {(merchantId) => <CreateWarehouseScreen merchantId={merchantId} storeId={storeId} outlet={outlet} />}
    </WithMerchant>
  );
}
