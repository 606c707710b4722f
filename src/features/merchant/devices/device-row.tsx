/*
 * Shows one device of an outlet with its last account, last use and a button that blocks or
 * unblocks it. The button writes the opposite of the current status through the device service and
 * names the devices query for refreshing, so the row takes its new look from the list and not from
 * state of its own.
 */
import { useCloudWrite } from '#features/shared/use-cloud-write.ts';
import { formatStoreDateTime } from '#lib/calendar/index.ts';
import { parseTimeMs } from '#lib/time.ts';
import { deviceService } from '#services/auth/devices/device-service.ts';
import type { StoreDevice } from '#services/auth/devices/store-device.ts';
import { ApiError, apiErrorMessage } from '#services/cloud/api-error.ts';
import { devicesQuery } from '#services/merchant/queries.ts';
import { inDeviceWords } from '#services/sync/health/device-words.ts';
import { Button, ListRow, showInfo } from '#ui/index.ts';
import { MerchantStatusPill } from '../kit/index.ts';

/**
 * The refusal to block the current device gets its own words, since it can still be asked for:
 * isOwn is false until the list has read this device's id. Other errors share one fallback text.
 */
function showFailure(error: unknown): void {
  if (error instanceof ApiError && error.reason === 'cannot_block_current_device')
    showInfo('Not allowed', "You can't block the phone you're using.");
  else showInfo('Action failed', apiErrorMessage(error, 'Unable to update this device.'));
}

function lastSeen({ lastSeenAt }: StoreDevice): string {
  // No time at all reads "Never seen"; a time that cannot be parsed reads "Unknown" and is never
  // passed to the formatter.
  if (!lastSeenAt) return 'Never seen';
  return parseTimeMs(lastSeenAt) === null ? 'Unknown' : formatStoreDateTime(lastSeenAt);
}

interface DeviceRowProps {
  storeId: string;
  device: StoreDevice;
  isOwn: boolean;
  disabled: boolean;
}

export function DeviceRow({ storeId, device, isOwn, disabled }: DeviceRowProps) {
  // Only 'blocked' counts; any other status offers "Block".
  const blocked = device.status === 'blocked';
  const title = device.hardwareLabel ?? 'Device';
  const action = blocked ? 'Unblock' : 'Block';
  const toggle = useCloudWrite(
    () => deviceService.updateStatus(storeId, device.deviceId, blocked ? 'active' : 'blocked'),
    {
      refreshes: [devicesQuery],
      onError: showFailure,
    },
  );
  // The own device has no button unless it is blocked, so it can be unblocked here but not
  // blocked.
  return (
    <ListRow
      title={title}
      titleBadge={isOwn && <MerchantStatusPill label={inDeviceWords('This phone')} />}
      subtitle={device.lastUsedBy?.name ?? 'No account yet'}
      detail={lastSeen(device)}
      muted={blocked}
      trailing={
        (!isOwn || blocked) && (
          <Button
            size="sm"
            variant={blocked ? 'primary' : 'dangerSoft'}
            style={{ minWidth: 88 }}
            title={action}
            aria-label={`${action} ${title}`}
            loading={toggle.busy}
            disabled={disabled}
            onPress={toggle.run}
          />
        )
      }
    />
  );
}
