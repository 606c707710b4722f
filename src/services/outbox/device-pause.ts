// Stops automatic syncs once the cloud has refused this device, since they would only be refused again.
const BYPASS_TRIGGERS = ['manual', 'desktop-focus', 'desktop-online', 'desktop-wake', 'network-online'];

/** Triggers that bypass the pause: the user acted or the network returned, so the cloud's answer may have changed. */
export const isBypassTrigger = (trigger: string): boolean => BYPASS_TRIGGERS.includes(trigger);

let pauseReason: string | null = null;

export function noteDeviceSyncDenial(reason?: string | null): void {
  pauseReason = reason || 'device_unknown';
}

export function clearDeviceSyncPause(): void {
  pauseReason = null;
}

export const deviceSyncPauseReason = (): string | null => pauseReason;

export const isDeviceSyncPaused = (): boolean => pauseReason !== null;

export const shouldSkipAutomaticSync = (trigger: string): boolean => isDeviceSyncPaused() && !isBypassTrigger(trigger);
