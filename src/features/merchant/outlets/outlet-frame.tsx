import type { ReactNode } from 'react';
import { PermissionGate } from '#features/shared/permission-gate.tsx';
import { router } from '#features/shell/navigation.tsx';
import { OUTLET_SETTINGS } from '#features/shell/routing/route-rights.ts';
import { useNetworkStatus } from '#platform/use-network-status.ts';
import type { OutletKey } from '#services/merchant/outlet-config/queries.ts';
import { Banner, Button, EmptyState, ListSkeleton, type Loadable } from '#ui/index.ts';
import { MerchantPage } from '../kit/index.ts';
import { useMerchantOutletPicker } from '../use-outlet-picker.ts';

interface ChosenOutletProps {
  title: string;
  /** From the address. Without it: the open outlet, or the first. */
  requestedId: string | undefined;
  children(outlet: OutletKey): ReactNode;
}

/** Lets through only an outlet of the active business whose settings the user may see. */
export function ChosenOutlet({ title, requestedId, children }: ChosenOutletProps) {
  const { outlets, storeId: usualId, merchantId, loading } = useMerchantOutletPicker();
  const storeId = outlets.find(({ id }) => id === (requestedId || usualId))?.id;
  const frame = (state: ReactNode) => <MerchantPage title={title}>{state}</MerchantPage>;
  if (merchantId && storeId) {
    return (
      <PermissionGate key={storeId} right={OUTLET_SETTINGS} storeId={storeId} frame={frame}>
        {children({ merchantId, storeId })}
      </PermissionGate>
    );
  }
  if (loading) return frame(<ListSkeleton />);
  return frame(
    <EmptyState
      icon="storefront-outline"
      title={requestedId ? 'This outlet is not in this organisation' : 'No outlets yet'}
      actionLabel="See all outlets"
      onAction={() => router.replace('/merchant/outlets')}
    />,
  );
}

/** Over a form that is on the screen already, and stays. */
export function ConnectionNotice({ of }: { of: Loadable<unknown> }) {
  const { isOnline } = useNetworkStatus();
  if (!isOnline) {
    return (
      <Banner icon="cloud-offline-outline">You are offline. Saving needs the network; what you type is kept.</Banner>
    );
  }
  if (!of.error) return null;
  return (
    <Banner
      tone="danger"
      action={<Button size="sm" variant="secondary" title="Try again" onPress={() => void of.reload()} />}
    >
      {of.error.message}
    </Banner>
  );
}
