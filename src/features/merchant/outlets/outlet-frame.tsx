/*
 * Finds the outlet that a settings page is about, checks that the user may see its settings, and
 * reads them before the page is rendered. Once admitted, an outlet is remembered for the visit, so
 * an open form survives a loss of connection or a changing list of outlets. Until then a
 * placeholder, a refusal, an offline state or an empty state takes its place.
 */
import { Fragment, type ReactNode, useState } from 'react';
import { usePermission } from '#features/auth/use-permission.ts';
import { PermissionGate } from '#features/shared/permission-gate.tsx';
import { type CloudResult, useCloudQuery } from '#features/shared/use-cloud-query.ts';
import { router, useSafeBackHandler } from '#features/shell/navigation.tsx';
import { OUTLET_SETTINGS } from '#features/shell/routing/route-rights.ts';
import { useNetworkStatus } from '#platform/use-network-status.ts';
import type { CloudQuery } from '#services/cloud/query.ts';
import type { OutletKey } from '#services/merchant/outlet-config/queries.ts';
import { useAuthStore } from '#state/auth-store.ts';
import { EmptyState, type Loadable, LoadState, OfflineNotice, Placeholder, ReadNotice } from '#ui/index.ts';
import { MerchantPage } from '../kit/index.ts';
import { useMerchantOutletPicker } from '../use-outlet-picker.ts';

interface ChosenOutletProps {
  /** From the address. Without it: the open outlet, or the first. */
  requestedId: string | undefined;
  children(outlet: OutletKey): ReactNode;
}

/** Lets through only an outlet of the active business whose settings the user may see. */
function ChosenOutlet({ requestedId, children }: ChosenOutletProps) {
  const { outlets, storeId: usualId, merchantId, loading } = useMerchantOutletPicker();
  // Undefined if the wanted id is not among the user's outlets, also when the address names one of
  // another business.
  const storeId = outlets.find(({ id }) => id === (requestedId || usualId))?.id;
  const { can } = usePermission(storeId);
  const { isOnline } = useNetworkStatus();
  // Ties an admission to the user and the address, as in “u1:s5”. When either changes, the
  // remembered outlet no longer counts. A change of the usual outlet alone does not replace an
  // open form.
  const visit = `${useAuthStore((state) => state.user?.id)}:${requestedId}`;

  // Offline the device knows only the outlets that it has downloaded. A form that is open must outlast that.
  const [admitted, setAdmitted] = useState<{ visit: string; outlet: OutletKey }>();
  const open = admitted?.visit === visit ? admitted.outlet : null;
  // The business is compared only while online, because offline a differing or missing merchantId
  // does not show that the user has moved to another one.
  const isAnother = !open || (isOnline && open.merchantId !== merchantId);
  // Sets state during the render, which makes React render again at once. The new admission
  // matches both the visit and the business, so the condition is false the next time.
  if (isAnother && merchantId && storeId && OUTLET_SETTINGS.allows(can)) {
    setAdmitted({ visit, outlet: { merchantId, storeId } });
  }
  // Comes before the checks below, so an admitted form is not taken away by them. The key gives
  // another outlet fresh state instead of that of the one before.
  if (open) return <Fragment key={open.storeId}>{children(open)}</Fragment>;

  const frame = (state: ReactNode) => <MerchantPage>{state}</MerchantPage>;
  // The outlet is known but not admitted, so the gate decides what to show; the form itself never
  // appears from here.
  if (merchantId && storeId) {
    return (
      <PermissionGate right={OUTLET_SETTINGS} storeId={storeId} frame={frame}>
        {frame(<Placeholder of="form" />)}
      </PermissionGate>
    );
  }
  // Tested before loading and the empty state, because offline a missing outlet may merely not
  // have been downloaded. “No outlets yet” could then be untrue.
  if (!isOnline)
    return frame(
      <LoadState of={{ data: undefined, loading, error: null, needsNetwork: true, reload() {} }}>
        {() => null}
      </LoadState>,
    );
  if (loading) return frame(<Placeholder of="form" />);
  return frame(
    <EmptyState
      icon="storefront-outline"
      title={requestedId ? 'This outlet is not in this organisation' : 'No outlets yet'}
      actionLabel="See all outlets"
      onAction={() => router.replace('/merchant/outlets')}
    />,
  );
}

interface OutletReadProps<Data> {
  query: CloudQuery<OutletKey, Data>;
  children(outlet: OutletKey, query: CloudResult<Data>, loaded: Data): ReactNode;
}

function OutletRead<Data>({ outlet, query, children }: OutletReadProps<Data> & { outlet: OutletKey }) {
  const read = useCloudQuery(query, outlet);
  const back = useSafeBackHandler('/merchant/outlets');
  // Data that is there keeps the page on screen, also during a later read or after one that
  // failed. The load state below is therefore only for when there is nothing to show yet.
  if (read.data) return children(outlet, read, read.data);
  return (
    <MerchantPage onBack={back}>
      <LoadState shape="form" of={read}>
        {() => null}
      </LoadState>
    </MerchantPage>
  );
}

/** The settings of the chosen outlet, once they are read. */
export const LoadedOutlet = <Data,>({
  requestedId,
  ...props
}: OutletReadProps<Data> & Pick<ChosenOutletProps, 'requestedId'>) => (
  <ChosenOutlet requestedId={requestedId}>{(outlet) => <OutletRead outlet={outlet} {...props} />}</ChosenOutlet>
);

/** Over a form that is on the screen already, and stays. */
export const ConnectionNotice = ({ of }: { of: Loadable<unknown> }) => (
  <>
    <OfflineNotice />
    <ReadNotice of={of} />
  </>
);
