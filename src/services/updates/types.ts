import { APP_VERSION } from '#platform/version.ts';

export type UpdatePhase = 'idle' | 'checking' | 'available' | 'downloading' | 'downloaded' | 'error';

export interface UpdateInfo {
  updateAvailable: boolean;
  currentVersion: string;
  latestVersion: string;
  forceUpdate: boolean;
  /** It can be installed at once: an announced version need not be on the site yet. Until then a compulsory one does not stop the till from selling. */
  isHere?: boolean;
  releaseNotes?: string;
  /** On the desktop only. */
  phase?: UpdatePhase;
  downloadPercent?: number;
}

export const NO_UPDATE: UpdateInfo = {
  updateAvailable: false,
  currentVersion: APP_VERSION,
  latestVersion: APP_VERSION,
  forceUpdate: false,
};

export interface UpdateProgress {
  /** From 0 to 1. */
  progress: number;
  downloadedBytes: number;
  totalBytes: number;
}

export interface ApplyOptions {
  requiredUpdate?: boolean;
  onProgress?(progress: UpdateProgress): void;
  /** The update is there, and the till is about to go. */
  beforeInstall?(): Promise<void>;
}

export interface UpdateAdapter {
  name: string;
  /** Returns the function that stops them. */
  startBackgroundChecks(intervalMs?: number): () => void;
  checkForUpdate(): Promise<UpdateInfo>;
  onUpdateAvailable(listener: (info: UpdateInfo) => void): () => void;
  /** True when a reload or an install has begun. Throws the text for the user, or `ACTIVE_SALE_BLOCKS_UPDATE`. */
  applyUpdate(options?: ApplyOptions): Promise<boolean>;
}
