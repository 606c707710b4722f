/*
 * Settles whether a feature may use a permission, and explains the way out when it was refused for
 * good. The state is read first, a request follows only if asking can still change something, and
 * a final refusal leads to an alert whose button shows where the setting is. Callers get a plain
 * boolean, also when a check fails. The camera plugs into this flow with its own read and request,
 * both translated into the common response shape.
 */
import { showAlert } from '../alerts.ts';
import { isDesktopHost } from '../runtime.ts';

interface PermissionCopy {
  title: string;
  message: string;
  settingsHint?: string;
}

export const PERMISSION_COPY = {
  camera: {
    title: 'Camera access needed',
    message: 'Tavo POS needs camera access for this feature.',
    settingsHint: 'Open Settings, enable Camera for Tavo POS, then try again.',
  },
  bluetooth: {
    title: 'Bluetooth access needed',
    message: 'Tavo POS needs Bluetooth permission to find and connect to receipt printers.',
    settingsHint: 'Open Settings, enable Nearby devices and Location for Tavo POS, then try again.',
  },
  location: {
    title: 'Location access needed',
    message: 'Tavo POS needs location access to discover nearby Bluetooth printers.',
    settingsHint: 'Open Settings, enable Location for Tavo POS, then try again.',
  },
} satisfies Record<string, PermissionCopy>;

interface PermissionResponse {
  granted: boolean;
  status: string;
  canAskAgain: boolean;
}

/**
 * The status counts beside the flag, because a limited permission can arrive with `granted` false
 * and is still usable.
 */
export const isPermissionGranted = ({ granted, status }: PermissionResponse): boolean =>
  granted || status === 'granted' || status === 'limited';

/**
 * The grant is tested first: a limited permission that can't be asked for again is usable, not
 * denied.
 */
export const isPermanentlyDenied = (response: PermissionResponse): boolean =>
  !isPermissionGranted(response) && !response.canAskAgain;

/** No page may open the settings of its browser or system, so this shows the way there. */
export function openAppPermissionSettings(): void {
  showAlert(
    'Where to allow it',
    isDesktopHost()
      ? "Open this computer's Settings, go to Privacy, and allow it for Tavo POS."
      : "Select the icon to the left of your browser's address bar, open the site settings, and allow it there.",
  );
}

export function showPermissionRecoveryAlert(
  { title, message, settingsHint }: PermissionCopy,
  { onOpenSettings = openAppPermissionSettings }: { onOpenSettings?: () => void } = {},
): void {
  showAlert(title, settingsHint ? `${message}\n\n${settingsHint}` : message, [
    { text: 'Not now', style: 'cancel' },
    { text: 'Open Settings', onPress: onOpenSettings },
  ]);
}

/** Asks for a permission. One that was refused for good gets an alert instead of a silent failure. */
export async function ensurePlatformPermissionWithRecovery(
  read: () => Promise<PermissionResponse>,
  request: () => Promise<PermissionResponse>,
  copy: PermissionCopy,
): Promise<boolean> {
  try {
    const current = await read();
    // A request is made only from the open state. A settled answer passes through unchanged, so a
    // permission that was already blocked still reaches the alert below without a prompt.
    const response = isPermissionGranted(current) || isPermanentlyDenied(current) ? current : await request();
    if (isPermanentlyDenied(response)) showPermissionRecoveryAlert(copy);
    return isPermissionGranted(response);
  } catch (error) {
    // A read or request that throws counts as not granted, and shows no recovery alert, since
    // nothing is known about a refusal.
    console.warn('[PermissionRecovery] Permission check failed', error);
    return false;
  }
}

/**
 * Only "denied" rules out asking again: "prompt" becomes not granted but askable, which sends the
 * flow on to a request.
 */
const toResponse = (status: PermissionState): PermissionResponse => ({
  granted: status === 'granted',
  status,
  canAskAgain: status !== 'denied',
});

export async function readCameraPermission(): Promise<PermissionResponse> {
  // Not every browser can be asked about the camera without opening it.
  const permission = await navigator.permissions?.query({ name: 'camera' }).catch(() => undefined);
  // Without an answer the state is taken as "prompt", so the flow goes on to ask by opening the
  // camera instead of giving up.
  return toResponse(permission?.state ?? 'prompt');
}

async function requestCameraPermission(): Promise<PermissionResponse> {
  try {
    const stream = await navigator.mediaDevices.getUserMedia({ video: true });
    // The stream was opened only to bring up the browser's prompt. Its tracks must be stopped, or
    // the camera would stay on.
    for (const track of stream.getTracks()) track.stop();
    return toResponse('granted');
  } catch {
    // Opening can fail for other reasons than a refusal, so the state is read again. A dismissed
    // prompt that still reads "prompt" gives false without an alert; "denied" gives the alert.
    return readCameraPermission();
  }
}

export const ensureCameraPermissionWithRecovery = (): Promise<boolean> =>
  ensurePlatformPermissionWithRecovery(readCameraPermission, requestCameraPermission, PERMISSION_COPY.camera);
