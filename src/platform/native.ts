// What a phone app offers and a page does not. In the browser and the desktop host there is none.
import { UserError } from '#lib/user-error.ts';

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

export type AppState = 'active' | 'inactive' | 'background';

/** All that is needed to take a download up again. */
export interface SavedDownload {
  url: string;
  fileUri: string;
  options: object;
  /** How many bytes are on disk, as text. */
  resumeData?: string;
}

/** A transfer that is paused or cancelled ends without a result. */
export interface ResumableDownload {
  start(): Promise<{ uri: string } | undefined>;
  resume(): Promise<{ uri: string } | undefined>;
  pause(): Promise<SavedDownload | undefined>;
  cancel(): Promise<void>;
  savable(): SavedDownload;
}

export interface NativeFiles {
  /** Both end with a slash. Null where the phone has none to give. */
  documentFolder: string | null;
  cacheFolder: string | null;
  info(path: string): Promise<{ exists: boolean; size: number }>;
  /** A file that is not there is no error. */
  remove(path: string): Promise<void>;
  copy(from: string, to: string): Promise<void>;
  readBase64(path: string, position: number, length: number): Promise<string>;
  /** The address under which another app may read the file. */
  contentUri(path: string): Promise<string>;
  createDownload(download: SavedDownload, onProgress: (written: number, expected: number) => void): ResumableDownload;
}

export interface Intent {
  data: string;
  type: string;
  flags: number;
  extra: Record<string, unknown>;
}

export interface NativePlatform {
  applicationId: string | null;
  /** From the app's configuration. */
  extra: { updateChannel?: string; releaseChannel?: string };
  overTheAir: OverTheAirClient;
  /** Set by a build that is not handed out through the store. */
  installSource?: 'sideload' | 'unknown';
  files: NativeFiles;
  getAppState(): AppState;
  /** Returns the function that removes the listener. */
  onAppState(listener: (state: AppState) => void): () => void;
  /** Ends when the activity has returned; fails when no app takes the intent. */
  startActivity(action: string, intent: Intent): Promise<void>;
  getInstalledVersion(): Promise<string>;
  canOpenUrl(url: string): Promise<boolean>;
  openUrl(url: string): Promise<void>;
}

let platform: NativePlatform | null = null;

export const getNativePlatform = (): NativePlatform | null => platform;

export function setNativePlatform(next: NativePlatform | null): void {
  platform = next;
}

/** For code that only a phone app reaches. */
export function requireNativePlatform(): NativePlatform {
  if (!platform) throw new UserError('This needs the phone app');
  return platform;
}

/** Returns the function that removes the listener. */
export const onNativeForeground = (listener: () => void): (() => void) =>
  platform?.onAppState((state) => state === 'active' && listener()) ?? (() => {});
