// The page's side of web push: the subscription, its token at the cloud, and what the service worker forwards.
import { isRecord } from '#lib/values.ts';
import { findCloud } from '#platform/api-base-url.ts';
import { BUILD_SETTINGS, getRuntimeConfig } from '#platform/deployment.ts';
import { DeviceLabelRequiredError, ensureDeviceLabel, getOrCreateDeviceId } from '#platform/device-identity.ts';
import { type PushSubscriptionHandle, pushPlatform } from '#platform/push.ts';
import { secureStorage } from '#platform/secure-storage.ts';
import { deviceService } from '#services/auth/devices/device-service.ts';
import { apiClient } from '#services/cloud/api-client.ts';
import { hasApiStatus } from '#services/cloud/api-error.ts';
import { apiPath } from '#services/cloud/api-request.ts';
import type { PushContext, SyncPushMessage } from './sync-push-message.ts';

const TAG = '[Push Web]';
const ICON = '/icon-192.png';

/**
 * Null until registerForPushNotifications succeeds on this page. A later attempt that fails leaves
 * the earlier handle in place.
 */
let subscription: PushSubscriptionHandle | null = null;
/**
 * Filled only after the cloud has accepted the token, so it can still be null while a subscription
 * exists.
 */
let registeredDeviceId: string | null = null;
let stopListening: (() => void) | undefined;

function resolveVapidKey(): string | null {
  const config = getRuntimeConfig();
  // With || an empty string falls through to the next source, and a key from the runtime config
  // wins over the one set at build time.
  const key = (config.VAPID_PUBLIC_KEY || config.vapidPublicKey || BUILD_SETTINGS.vapidPublicKey).trim();
  return key && key !== 'PLACEHOLDER_VAPID_KEY' ? key : null;
}

function urlBase64ToUint8Array(text: string): Uint8Array<ArrayBuffer> {
  // The key comes in the URL alphabet and without padding, neither of which atob reads as meant.
  // For example '-_8' is padded to '-_8=', becomes '+/8=' and decodes to the bytes 251 and 255.
  const base64 = text
    .padEnd(Math.ceil(text.length / 4) * 4, '=')
    .replaceAll('-', '+')
    .replaceAll('_', '/');
  // atob gives one character for each byte, so every character code is between 0 and 255 and fits.
  // On malformed text it throws, which registerForPushNotifications catches.
  return Uint8Array.from(atob(base64), (letter) => letter.charCodeAt(0));
}

/**
 * The token is the whole subscription as JSON text, not an id. Without a subscription it is null.
 */
const getToken = (): string | null => subscription && JSON.stringify(subscription.toJSON());

function notifications() {
  const facility = pushPlatform().notifications;
  if (!facility) console.log(`${TAG} Notifications not supported`);
  return facility;
}

async function registerForPushNotifications(): Promise<string | null> {
  const { worker } = pushPlatform();
  if (!worker) {
    console.log(`${TAG} Service Worker not supported`);
    return null;
  }
  try {
    // The key is the cloud's: a subscription made with another one never brings a message.
    await findCloud();
    const key = resolveVapidKey();
    if (!key) {
      console.warn(`${TAG} VAPID key not configured - push notifications disabled`);
      return null;
    }
    // Decoding and subscribing can both throw. The assignment is then skipped, and the caller gets
    // null instead of an error.
    subscription = await worker.subscribe(urlBase64ToUint8Array(key));
    return getToken();
  } catch (error) {
    console.error(`${TAG} Failed to register:`, error);
    return null;
  }
}

/**
 * Puts the token and, if the cloud does not know the device, registers the device and puts it once
 * more. False means that a device label is missing; any other failure is thrown and ends in the
 * catch of registerWithServer.
 */
async function sendToken(storeId: string, deviceId: string, push_token: string): Promise<boolean> {
  const put = () => apiClient.put(apiPath`/stores/${storeId}/devices/${deviceId}/push-token`, { push_token });
  try {
    await put();
    return true;
  } catch (error) {
    if (!hasApiStatus(error, 404)) throw error;
  }
  console.warn(`${TAG} Device not found for push-token; attempting device register then retry`);
  try {
    await deviceService.registerCurrentDevice(storeId);
  } catch (error) {
    if (!(error instanceof DeviceLabelRequiredError)) throw error;
    console.warn(`${TAG} Retry after device register skipped: device label required`);
    return false;
  }
  // Stands outside any try, so a second 404 is thrown and cannot start another round of
  // registering.
  await put();
  return true;
}

/** Never throws. */
async function registerWithServer(): Promise<boolean> {
  try {
    const token = await registerForPushNotifications();
    if (!token) return false;
    const deviceId = (await ensureDeviceLabel()).deviceId ?? (await getOrCreateDeviceId());
    const storeId = await secureStorage.getCurrentStoreId();
    if (!storeId) {
      console.log(`${TAG} No store ID available, skipping server registration`);
      return false;
    }
    // By now the browser is subscribed, so a false here, like a missing store ID above, leaves a
    // subscription that the cloud has no token for.
    if (!(await sendToken(storeId, deviceId, token))) return false;
    registeredDeviceId = deviceId;
    console.log(`${TAG} Token registered with server for device:`, deviceId);
    return true;
  } catch (error) {
    if (error instanceof DeviceLabelRequiredError) {
      console.warn(`${TAG} Skipping token registration: device label required`);
    } else console.error(`${TAG} Failed to register token with server:`, error);
    return false;
  }
}

function removeListeners(): void {
  stopListening?.();
  // Cleared so that calling removeListeners again does not stop the same listener twice.
  stopListening = undefined;
}

export const pushService = {
  resolveVapidKey,
  urlBase64ToUint8Array,
  registerForPushNotifications,
  registerWithServer,
  removeListeners,
  getToken,
  getPushToken: async (): Promise<string | null> => getToken(),
  // Tells of the browser's subscription alone: it can be true although registerWithServer returned
  // false.
  isRegistered: (): boolean => subscription !== null,
  getDeviceId: (): string | null => registeredDeviceId,
  // Where notifications are not supported, the optional call gives undefined, which is not
  // 'granted', so the answer is false.
  requestPermissions: async (): Promise<boolean> => (await notifications()?.request()) === 'granted',

  /** The cloud is not told; its next push to the token fails. */
  async unregisterForPushNotifications(): Promise<void> {
    // If this rejects, the handle below is not cleared, and the call can be made again.
    await subscription?.unsubscribe();
    subscription = null;
  },

  /** There is one handler: a new one replaces the last. */
  onSyncNotification(handler: (message: SyncPushMessage, context: PushContext) => void): void {
    // Must come before the assignment below, which would otherwise overwrite the only means of
    // stopping the earlier listener.
    removeListeners();
    stopListening = pushPlatform().worker?.listen((data) => {
      if (!isRecord(data) || data.type !== 'sync') return;
      const { tapped, ...message } = data;
      // The fields type and scope come after the spread so that they replace the raw ones, and
      // scope is text whatever was sent. The flag tapped is left out of the message and becomes
      // the source in the context.
      handler({ ...message, type: 'sync', scope: String(data.scope) }, { source: tapped ? 'tap' : 'receive' });
    });
  },

  // Does not ask for permission: without it the call only logs and resolves, so requestPermissions
  // has to have been granted before.
  async showLocalNotification(title: string, body: string): Promise<void> {
    const facility = notifications();
    if (facility?.isGranted()) await facility.show(title, { body, icon: ICON, badge: ICON });
    else if (facility) console.log(`${TAG} Notification permission not granted`);
  },
};
