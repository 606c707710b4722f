import type { ReactNode } from 'react';
import { useIsForAnotherBusiness, useMerchantOutletPicker } from '#features/merchant/use-outlet-picker.ts';
import { GateContext, type GateProps, OutletGate } from '#features/shell/routing/route-gate.tsx';

function BusinessGate(props: GateProps) {
  const { storeId, loading } = useMerchantOutletPicker();
  return loading ? null : <OutletGate {...props} storeId={storeId} />;
}

/** Whoever owns one business may be a cashier at the outlet that is open. */
const ProductGate = (props: GateProps) =>
  useIsForAnotherBusiness() ? <BusinessGate {...props} /> : <OutletGate {...props} />;

export const ProductLayout = ({ children }: { children?: ReactNode }) => (
  <GateContext value={ProductGate}>{children}</GateContext>
);
