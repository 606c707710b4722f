import { useNetworkStatus } from '#platform/use-network-status.ts';
import { Banner } from '#ui/index.ts';

/** For the top of a form that saves to the cloud. */
export const OfflineSaveNotice = () =>
  !useNetworkStatus().isOnline && (
    <Banner icon="cloud-offline-outline">You are offline. Saving needs the network; what you type is kept.</Banner>
  );
