// The browser's push manager, service worker messages and notifications.

export type PushSubscriptionHandle = Pick<PushSubscription, 'toJSON' | 'unsubscribe'>;

export interface PushPlatform {
  /** Null where the page has no service workers. */
  worker: {
    /** Waits for an active worker, however long that takes. Asks for permission where that is still open. */
    subscribe(applicationServerKey: Uint8Array<ArrayBuffer>): Promise<PushSubscriptionHandle>;
    /** Returns how to stop. */
    listen(listener: (data: unknown) => void): () => void;
  } | null;
  notifications: {
    isGranted(): boolean;
    request(): Promise<NotificationPermission>;
    show(title: string, options: NotificationOptions): Promise<void>;
  } | null;
}

function browserPlatform(): PushPlatform {
  const container: ServiceWorkerContainer | undefined = globalThis.navigator?.serviceWorker;
  return {
    worker: container
      ? {
          subscribe: async (applicationServerKey) =>
            (await container.ready).pushManager.subscribe({ userVisibleOnly: true, applicationServerKey }),
          listen(listener) {
            const onMessage = ({ data }: MessageEvent) => listener(data);
            container.addEventListener('message', onMessage);
            return () => container.removeEventListener('message', onMessage);
          },
        }
      : null,
    notifications:
      typeof Notification === 'undefined'
        ? null
        : {
            isGranted: () => Notification.permission === 'granted',
            request: () => Notification.requestPermission(),
            async show(title, options) {
              // Phones refuse a notification that the page makes by itself.
              const registration = await container?.getRegistration();
              if (registration?.active) await registration.showNotification(title, options);
              else new Notification(title, options);
            },
          },
  };
}

let replacement: PushPlatform | undefined;

export const pushPlatform = (): PushPlatform => replacement ?? browserPlatform();

/** For tests, which can reach no push service. Without an argument the browser's is back. */
export function setPushPlatform(next?: PushPlatform): void {
  replacement = next;
}
