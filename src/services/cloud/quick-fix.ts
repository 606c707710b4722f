import { StorageError, type StorageTrouble } from '#db/storage-trouble.ts';
import { openQuickFixAssistant, type QuickFixKind } from '#state/quick-fix-store.ts';

/** What the cloud may ask of a device, the most urgent first. Each is also a kind of quick fix. */
export const DEVICE_ACTIONS = [
  'update_app',
  'repair_device',
  'upgrade_outlet',
  'wait_for_owner',
  'refresh_device',
] as const;

export type DeviceAction = (typeof DEVICE_ACTIONS)[number];
export type RecommendedAction = DeviceAction | 'none';

export const mapDeviceActionToQuickFixKind = (action: unknown): DeviceAction | null =>
  DEVICE_ACTIONS.find((known) => known === action) ?? null;

export interface QuickFixOptions {
  /** An automatic opening stays away once the user has dismissed one. */
  auto?: boolean;
  fallback?: DeviceAction;
}

export function openRecommendedQuickFix(
  report: { recommended_action?: unknown },
  { auto = true, fallback }: QuickFixOptions = {},
): boolean {
  const kind = mapDeviceActionToQuickFixKind(report.recommended_action) ?? fallback;
  if (kind) openQuickFixAssistant(kind, { auto });
  return kind !== undefined;
}

const STORAGE_FIXES: Record<StorageTrouble, QuickFixKind> = { damaged: 'storage_failed', full: 'storage_full' };

/** For a trouble that nobody has met yet: it waits until hands are free. */
export const announceStorageTrouble = (trouble: StorageTrouble): void =>
  openQuickFixAssistant(STORAGE_FIXES[trouble], { auto: true });

/** For what the user has just tried: says what is wrong with the device's storage, and mends it. False when nothing is. */
export function offerStorageFix(error: unknown): boolean {
  if (!(error instanceof StorageError)) return false;
  openQuickFixAssistant(STORAGE_FIXES[error.trouble]);
  return true;
}
