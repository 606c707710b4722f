/*
 * Lists the devices that signed in to the chosen outlet and marks the one in use. The page hands
 * down the store id, the list joins the cloud rows with the device id kept locally, and each row
 * does its own blocking. Refreshing the page reloads the same query that the list reads.
 */
import { refreshQueries, useCloudQuery } from '#features/shared/use-cloud-query.ts';
import { useLocalQuery } from '#features/shared/use-local-query.ts';
import { attempt } from '#lib/attempt.ts';
import { getOrCreateDeviceId } from '#platform/device-identity.ts';
import { useNetworkStatus } from '#platform/use-network-status.ts';
import { devicesQuery } from '#services/merchant/queries.ts';
import { LoadState, OfflineNotice, VirtualList } from '#ui/index.ts';
import { MerchantOutletPage } from '../kit/index.ts';
import { DeviceRow } from './device-row.tsx';

/**
 * Read through attempt, with a label that names this screen if the id cannot be read.
 */
const readOwnDeviceId = () => attempt('[DevicesScreen] Failed to read this device id', getOrCreateDeviceId);

export function DevicesScreen() {
  return (
    <MerchantOutletPage
      subtitle="Phones and browsers that signed in. Block one to stop it."
      keepSubtitle
      onRefresh={() => refreshQueries(devicesQuery)}
    >
      {(storeId) => <DeviceList storeId={storeId} />}
    </MerchantOutletPage>
  );
}

/**
 * The page may give a null storeId; rows are then rendered as nothing, since DeviceRow needs an id
 * to write with.
 */
function DeviceList({ storeId }: { storeId: string | null }) {
  const devices = useCloudQuery(devicesQuery, { storeId });
  // Undefined until the local read is done, and until then no row is marked as this phone.
  const ownDeviceId = useLocalQuery(readOwnDeviceId, []).data;
  // Going offline disables the buttons of the rows but leaves the list readable.
  const { isOnline } = useNetworkStatus();
  return (
    <>
      <OfflineNotice>Connect to block or unblock.</OfflineNotice>
      <LoadState of={devices} empty="No devices have signed in to this outlet yet.">
        {(rows) => (
          <VirtualList
            surface
            label="Devices"
            rows={rows}
            renderRow={(device) =>
              storeId && (
                <DeviceRow
                  storeId={storeId}
                  device={device}
                  isOwn={device.deviceId === ownDeviceId}
                  disabled={!isOnline}
                />
              )
            }
          />
        )}
      </LoadState>
    </>
  );
}
