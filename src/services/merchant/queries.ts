import { deviceService } from '#services/auth/devices/device-service.ts';
import { listMyMerchants } from '#services/cloud/business/profile.ts';
import { cloudQuery } from '#services/cloud/query.ts';
import { listUserOutlets, loadMerchantChromeHints } from './outlets.ts';

export const devicesQuery = cloudQuery({
  name: 'merchant/devices',
  fetch: ({ storeId }: { storeId: string | null }, signal) => deviceService.listDevices(storeId, signal),
  offline: ({ storeId }) => deviceService.listCachedDevices(storeId),
  failure: 'Unable to load devices right now.',
});

export const myMerchantsQuery = cloudQuery({
  name: 'merchant/mine',
  fetch: (_, signal) => listMyMerchants({ signal, suppressPermissionDenied: true }),
});

export const userOutletsQuery = cloudQuery({
  name: 'merchant/outlets',
  fetch: listUserOutlets,
  offline: listUserOutlets,
});

export const chromeHintsQuery = cloudQuery({
  name: 'merchant/chrome-hints',
  fetch: loadMerchantChromeHints,
  offline: loadMerchantChromeHints,
});
