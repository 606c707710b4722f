/*
 * Keeps a Socket.IO connection to the cloud for the present user and outlet, and passes its events
 * on to listeners in the app. Connecting reads the session from storage, drops the old socket and
 * opens a new one; once that is up, the device registers, a heartbeat starts and missed changes
 * are asked for, both over the socket and by an HTTP pull. The client retries broken links, while
 * a timer here retries after a refusal. Waking and regaining the network also reconnect, until
 * disconnect() ends it all.
 */
import type { Socket } from 'socket.io-client';
import { debounce } from '#lib/async.ts';
import { SECOND_MS } from '#lib/time.ts';
import { asRecord, asRecords, firstText, type JsonRecord } from '#lib/values.ts';
import { API_BASE_URL, findCloud } from '#platform/api-base-url.ts';
import { getOrCreateDeviceId } from '#platform/device-identity.ts';
import { subscribeToNetworkStatus } from '#platform/network.ts';
import { secureStorage } from '#platform/secure-storage.ts';
import { isSessionTokenExpired } from '#services/auth/session/session-token.ts';
import { activeStoreId } from '#state/auth-store.ts';
import { addBreadcrumb, addDebugEvent } from '../signals.ts';
import { persistCatchupCursor, readCatchupCursor } from './catchup-cursor.ts';
import { RealtimeEventEmitter } from './emitter.ts';
import { RELAYED_EVENTS } from './events.ts';
import { askServer, registerDevice } from './registration.ts';
import { syncForEvent } from './sync-for-event.ts';

/**
 * The last state means that the socket is connected; whether the device's registration was
 * accepted doesn't count.
 */
type SocketState = 'disconnected' | 'connecting' | 'authenticated';

const TAG = '[Socket]';
const HEARTBEAT_MS = 30 * SECOND_MS;
const FIRST_RETRY_MS = SECOND_MS;
const LONGEST_RETRY_MS = 30 * SECOND_MS;
const DURABLE_PULL_DELAY_MS = 300;

type Timer = ReturnType<typeof setTimeout>;

const breadcrumb = (message: string, data?: JsonRecord, level: 'info' | 'warning' = 'info') =>
  addBreadcrumb({ category: 'socket', message, level, data });

const logFailure = (what: string) => (error: unknown) => console.warn(`${TAG} ${what}:`, error);

const requestSync = (failure: string) => void syncForEvent().catch(logFailure(failure));

/** The one real-time connection of this device, for the outlet it works in. Nothing here raises to its caller. */
class SocketService extends RealtimeEventEmitter {
  #socket?: Socket;
  #state: SocketState = 'disconnected';
  /**
   * The outlet, user and device stay set after a disconnect, so getStoreId() then still names the
   * last outlet. Check the state as well before relying on it.
   */
  #storeId: string | null = null;
  #userId: string | null = null;
  #deviceId: string | null = null;
  /** Incremented by each connect and disconnect, so that an outdated connect attempt gives up. */
  #generation = 0;
  #reconnectAttempts = 0;
  #heartbeat?: Timer;
  #manualReconnect?: Timer;
  /**
   * Set when a socket is first opened and cleared only by disconnect(), so it also marks that a
   * connection is wanted.
   */
  #stopWatchingForWake?: () => void;

  /**
   * Arrow fields, so that they can be handed over as plain functions without losing `this`.
   */
  getState = (): SocketState => this.#state;
  isConnected = (): boolean => this.#state === 'authenticated';
  getStoreId = (): string | null => this.#storeId;
  getDeviceId = (): string | null => this.#deviceId;

  /** Opens the connection unless it is up for the present user and outlet; so it also follows a change of either. */
  connect = (): Promise<void> => this.#connect().catch(logFailure('Connect failed'));

  disconnect(): void {
    this.#stopWatchingForWake?.();
    this.#stopWatchingForWake = undefined;
    this.#reconnectAttempts = 0;
    // Makes a connect that is still reading storage give up, or it would open a socket after this
    // call.
    this.#generation++;
    this.#scheduleDurablePull.cancel();
    this.#tearDown();
  }

  reconnect(): Promise<void> {
    console.info(`${TAG} Reconnect requested`);
    return this.recoverFromWake('explicit-reconnect');
  }

  async recoverFromWake(reason: string): Promise<void> {
    breadcrumb('recover-from-wake', { reason });
    // Scheduled before connecting, so that the pull takes place even if no connection can be made.
    this.#scheduleDurablePull(`wake:${reason}`);
    await this.connect();
    // Of use when the socket was already up. A new one is still shaking hands here, and asks for
    // itself once connected.
    await this.#requestCatchup();
  }

  async getOnlineDevices(): Promise<JsonRecord[]> {
    if (!this.#socket?.connected || !this.#storeId) return [];
    const { success, devices } = await askServer(this.#socket, 'device:list', { storeId: this.#storeId });
    return success ? asRecords(devices) : [];
  }

  /** Notes that the changes up to `cursor` are applied. Name the outlet where it may have changed meanwhile. */
  async persistAppliedCatchupCursor(cursor: string | null | undefined, storeId = this.#storeId): Promise<void> {
    // Before the first connection no outlet is held in memory, so the stored one is used. Without
    // a cursor or an outlet nothing is written.
    const outlet = storeId ?? (await secureStorage.getCurrentStoreId());
    if (cursor && outlet) await persistCatchupCursor(outlet, cursor);
  }

  async #connect(): Promise<void> {
    // Taken before the first await. If three calls overlap they hold 1, 2 and 3, and only the one
    // with 3 gets past the check below.
    const generation = ++this.#generation;
    // The result of findCloud() is dropped, but it must have finished before API_BASE_URL is read
    // below.
    const [token, userId, storeId, deviceId, { io }] = await Promise.all([
      secureStorage.getAuthToken(),
      secureStorage.getUserId(),
      activeStoreId() ?? secureStorage.getCurrentStoreId(),
      getOrCreateDeviceId(),
      import('socket.io-client'),
      findCloud(),
    ]);
    if (generation !== this.#generation) return;
    // Only a finished connection is kept. One that is still connecting is torn down and begun
    // again.
    if (this.isConnected() && storeId === this.#storeId && userId === this.#userId) return;
    // Done before the token is checked, so that a socket of the former user or outlet doesn't stay
    // open when there is no valid session.
    this.#tearDown();
    if (!token || isSessionTokenExpired(token)) {
      console.info(`${TAG} Skipping connection - no active server session`);
      // A connection that was wanted comes back once the token has been refreshed.
      if (token && this.#stopWatchingForWake) this.#scheduleManualReconnect('session_expired');
      return;
    }

    this.#storeId = storeId;
    this.#userId = userId;
    this.#deviceId = deviceId;
    this.#state = 'connecting';
    // Assigned only once, so that reconnecting doesn't add a second set of watchers.
    this.#stopWatchingForWake ??= this.#watchForWake();
    // Socket.IO takes a path in the address for a namespace, so a trailing /api is cut off. With
    // forceNew the socket gets a manager of its own, not the cached one of an earlier connection
    // to the same host.
    this.#socket = io(API_BASE_URL.replace(/\/api\/?$/, ''), {
      // Read at every attempt: the token of the first one expires long before a working day ends.
      auth: (send) => void secureStorage.getAuthToken().then((current) => send({ token: current, storeId })),
      transports: ['websocket'],
      reconnectionDelay: FIRST_RETRY_MS,
      reconnectionDelayMax: LONGEST_RETRY_MS,
      forceNew: true,
    });
    this.#followConnection(this.#socket);
    this.#relayEvents(this.#socket);
  }

  #followConnection(socket: Socket): void {
    // The client retries a broken link by itself, but not after the server has turned it away.
    const markDown = (reason: string) => {
      this.#state = 'disconnected';
      clearInterval(this.#heartbeat);
      // `active` is false when the client won't retry by itself. Scheduling in the other case too
      // would have both retrying at once.
      if (!socket.active) this.#scheduleManualReconnect(reason);
    };
    socket.on('connect', () => void this.#onConnected(socket));
    socket.on('disconnect', (reason) => {
      breadcrumb('disconnect', { reason });
      markDown(reason);
    });
    socket.on('connect_error', ({ message }) => {
      console.warn(`${TAG} Connection error:`, message);
      breadcrumb('connect_error', { message }, 'warning');
      markDown('connect_error');
    });
  }

  async #onConnected(socket: Socket): Promise<void> {
    this.#state = 'authenticated';
    this.#reconnectAttempts = 0;
    breadcrumb('connect');
    // A refused or failed registration costs only the heartbeat; the events, the pull and the
    // catch-up go on.
    const registered =
      this.#storeId && (await registerDevice(socket, this.#storeId).catch(logFailure('Device registration failed')));
    // The link may have dropped while the registration was awaited.
    if (!socket.connected) return;
    clearInterval(this.#heartbeat);
    if (registered) this.#heartbeat = setInterval(() => socket.emit('device:heartbeat'), HEARTBEAT_MS);
    this.emit('connected');
    this.#scheduleDurablePull('connect');
    await this.#requestCatchup();
  }

  #relayEvents(socket: Socket): void {
    for (const event of RELAYED_EVENTS) socket.on(event, (payload) => this.emit(event, asRecord(payload)));
    socket.on('device:removed', () => {
      // Disconnecting first means that listeners find the state already down, and that neither the
      // timer nor a wake signal brings the removed device back.
      this.disconnect();
      this.emit('device:removed');
    });
    socket.on('sync:start', () => requestSync('Sync asked for by the server failed'));
    socket.on('sync:catchup', (payload) => {
      const batch = asRecord(payload);
      // Anything but a literal true counts as an ordinary batch. The whole payload is passed on in
      // both cases.
      this.emit(batch.bootstrap_required === true ? 'sync:bootstrap_required' : 'sync:catchup', batch);
    });
    socket.on('sync:current', (payload) => {
      // A payload without a cursor writes nothing, but the pull is still scheduled.
      void this.persistAppliedCatchupCursor(firstText(asRecord(payload).cursor));
      this.#scheduleDurablePull('sync:current');
    });
  }

  async #requestCatchup(): Promise<void> {
    const socket = this.#socket;
    if (!socket?.connected || !this.#storeId) return;
    const since = await readCatchupCursor(this.#storeId);
    // Without a cursor there is no point to catch up from, and the HTTP pull is left to do the
    // work. The link is checked again because it may have gone during the read.
    if (!since || !socket.connected) return;
    socket.emit('sync:request', { since });
    const data = { cursor: since, storeId: this.#storeId };
    addDebugEvent('socket:last_sync:hydrated', `cursor=${since}`, data);
  }

  /** A socket misses events while it is down, so every return is followed by a pull over HTTP. */
  readonly #scheduleDurablePull = debounce((reason: string) => {
    breadcrumb('http-catchup-scheduled', { reason });
    requestSync(`Durable HTTP catch-up failed (${reason})`);
  }, DURABLE_PULL_DELAY_MS);

  #scheduleManualReconnect(reason: string): void {
    // One retry waits at a time, so a burst of failures neither adds timers nor lengthens the
    // delay.
    if (this.#manualReconnect) return;
    // The count is raised after use, so the delays run 1, 2, 4, 8 and 16 seconds, then stay at 30
    // because 32 is over the limit. A successful connection or disconnect() starts them over.
    const delayMs = Math.min(LONGEST_RETRY_MS, FIRST_RETRY_MS * 2 ** this.#reconnectAttempts++);
    breadcrumb('reconnect-scheduled', { reason, delayMs, attempt: this.#reconnectAttempts }, 'warning');
    this.#manualReconnect = setTimeout(() => {
      // Cleared first, so that the guard above lets the next failure schedule a retry.
      this.#manualReconnect = undefined;
      void this.connect();
    }, delayMs);
  }

  #watchForWake(): () => void {
    // Undefined outside a browser, where only the network is watched.
    const page: Document | undefined = globalThis.document;
    const onVisibility = () => page?.visibilityState === 'visible' && this.recoverFromWake('visibility');
    page?.addEventListener('visibilitychange', onVisibility);
    const stopWatchingNetwork = subscribeToNetworkStatus(({ isOnline }) => {
      if (!isOnline) return;
      addBreadcrumb({ category: 'network', message: 'online', level: 'info' });
      void this.recoverFromWake('online');
    });
    return () => {
      page?.removeEventListener('visibilitychange', onVisibility);
      stopWatchingNetwork();
    };
  }

  /**
   * Closes the socket but leaves the wake watchers, the retry count and a scheduled pull, since
   * connecting passes through here too.
   */
  #tearDown(): void {
    clearInterval(this.#heartbeat);
    clearTimeout(this.#manualReconnect);
    this.#manualReconnect = undefined;
    // Listeners go before the disconnect, or the old socket's own handler would mark the service
    // down and schedule a retry.
    this.#socket?.removeAllListeners().disconnect();
    this.#socket = undefined;
    this.#state = 'disconnected';
  }
}

/**
 * Listeners are held by this object and not by the socket, so they survive each reconnect and need
 * registering only once.
 */
export const socketService = new SocketService();
