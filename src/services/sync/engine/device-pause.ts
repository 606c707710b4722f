// Once the cloud has refused this device, asking again by the clock only makes noise.
const BYPASS_TRIGGERS = ['manual', 'desktop-focus', 'desktop-online', 'desktop-wake', 'network-online'];

/** Something has changed for the person at the till, so it is worth asking the cloud whatever it said last. */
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
