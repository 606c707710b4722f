// What a phone app offers and a page does not. In the browser and the desktop host there is none.

/** Replaces the app's code without an installer. */
export interface OverTheAirClient {
  isEnabled: boolean;
  channel: string | null;
  runtimeVersion: string | null;
  updateId: string | null;
  isEmbeddedLaunch: boolean;
  isEmergencyLaunch: boolean;
  manifest: unknown;
  check(): Promise<{ isAvailable: boolean }>;
  fetch(): Promise<{ isNew: boolean }>;
  reload(): Promise<void>;
}

export interface NativePlatform {
  applicationId: string | null;
  /** From the app's configuration. */
  extra: { updateChannel?: string; releaseChannel?: string };
  overTheAir: OverTheAirClient;
  /** Returns the function that removes the listener. */
  onForeground(listener: () => void): () => void;
  canOpenUrl(url: string): Promise<boolean>;
  openUrl(url: string): Promise<void>;
}

let platform: NativePlatform | null = null;

export const getNativePlatform = (): NativePlatform | null => platform;

export function setNativePlatform(next: NativePlatform | null): void {
  platform = next;
}
