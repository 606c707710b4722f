import { createFollower } from '#db/following.ts';
import { dbHooks } from '#db/hooks.ts';
import { attempt } from '#lib/attempt.ts';
import { deviceDateSettings, setOpenOutletTimezone } from '#lib/time-zone.ts';
import { loadStoreTimezone } from '#services/reports/store-timezone.ts';
import { activeStoreId, useAuthStore } from '#state/auth-store.ts';
import { isOutletLaunchActive } from '#state/outlet-launch-store.ts';

const settings = createFollower();

/** Times are shown by the outlet's clock, wherever the device thinks it is; by the device's own while no outlet is open. */
async function followOutletClock(): Promise<void> {
  const storeId = activeStoreId();
  const timezone = storeId
    ? await attempt('[outlets] Time zone not read', () => settings.read((db) => loadStoreTimezone(storeId, db)))
    : deviceDateSettings().timeZone;
  if (activeStoreId() === storeId) setOpenOutletTimezone(timezone);
}

export function wireOutlets(): void {
  dbHooks.hang({ isOutletLaunchActive });
  void followOutletClock();
  useAuthStore.subscribe((state, before) => {
    if (activeStoreId(state) !== activeStoreId(before)) void followOutletClock();
  });
  settings.changed.subscribe(followOutletClock);
}
