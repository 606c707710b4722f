/*
 * Tells the open sockets of an outlet what has been committed, and answers their own requests. The
 * handshake leaves user, session, outlet and device on the socket as its seat; `serve` then
 * handles what the client sends, and `tell` runs every commit past every open socket. The
 * handshake doesn't settle access for good: heartbeats, lists, catch-ups and commits ask
 * `admittedActor` again. `cloud.online` ties a socket to its device's record from registration to
 * disconnect.
 */
import type { Server as HttpServer } from 'node:http';
import { Server, type Socket } from 'socket.io';
import { parseTimeMs, toIso } from '#lib/time.ts';
import { asRecord, firstText, type JsonRecord } from '#lib/values.ts';
import { deviceOfSession, requireCaller, requireSession } from '../auth/sessions.ts';
import { audiencesOfOutlet } from '../core/audiences.ts';
import type { Cloud, Commit } from '../core/cloud.ts';
import { requireText } from '../core/input.ts';
import { Refusal } from '../core/refusal.ts';
import { admitDevice, denialOf, deviceKeyOf, findDevice, MANAGE_DEVICES, seeDevice } from '../devices/admission.ts';
import { deviceRecord, devicesFor } from '../devices/devices.ts';
import { type Actor, activeActor, can, holdsAnyRight } from '../members/access.ts';
import { pageSince, readerOf, timeRefusal, toChange } from '../sync/feed.ts';
import { eventsOf } from './events.ts';

/** Who is behind a socket. */
interface Seat {
  userId: string;
  sessionId: string;
  storeId: string;
  /**
   * May be null until `device:register`; once set, it stays the same for the life of the socket.
   */
  deviceId: string | null;
}

/**
 * Hands out the socket's own object, not a copy: the device that `device:register` writes into it
 * is seen by later commits.
 */
const seatOf = (socket: Socket): Seat => socket.data as Seat;

/** Judged anew each time: a session, a membership or a device can end while its socket is open. */
function admittedActor(cloud: Cloud, { userId, sessionId, storeId, deviceId }: Seat): Actor | null {
  const isLive = cloud.db.find('sessions', { id: sessionId, revoked_at: null });
  if (!isLive || !cloud.db.find('store_members', { store_id: storeId, user_id: userId, status: 'active' })) return null;
  const actor = activeActor(cloud, storeId, userId);
  return denialOf(cloud, actor, deviceId) || !holdsAnyRight(actor) ? null : actor;
}

/**
 * Sends what is newer than `since`, portion by portion. Where no time can be read from `since`,
 * now is taken. A time that is refused is answered on `sync:catchup` as well, with the refusal in
 * place of events.
 */
function catchUp(cloud: Cloud, socket: Socket, actor: Actor, since: unknown): void {
  const reader = readerOf(actor, seatOf(socket).deviceId);
  let sinceMs = parseTimeMs(since) ?? cloud.now();
  const refusal = timeRefusal(cloud, sinceMs);
  if (refusal) return void socket.emit('sync:catchup', refusal);

  // Each round starts where the last portion ended. With three entries and pages of two, the first
  // portion says `hasMore: true`, the second `false`, and the loop ends without a `sync:current`.
  for (let more = true; more; ) {
    const { entries, hasMore, untilMs } = pageSince(cloud, reader, sinceMs);
    const cursor = toIso(untilMs);
    if (entries.length === 0) return void socket.emit('sync:current', { cursor });
    const events = entries
      .map((entry) => toChange(cloud, reader, entry))
      .map(({ table, operation, data, entity_id, server_timestamp }) => ({
        table,
        operation,
        data,
        rowId: entity_id,
        timestamp: server_timestamp,
      }));
    socket.emit('sync:catchup', { events, cursor, hasMore });
    [more, sinceMs] = [hasMore, untilMs];
  }
}

function serve(cloud: Cloud, socket: Socket): void {
  const seat = seatOf(socket);
  // Tells the outlet's other sockets of a device, but only those whose user is still admitted and
  // may manage devices. Nothing is sent where no record is found.
  const tellOthers = (event: string, recordId: string | undefined) => {
    const device = cloud.db.get('store_devices', recordId);
    if (!device) return;
    for (const other of socket.nsp.sockets.values()) {
      const neighbour =
        other !== socket && seatOf(other).storeId === seat.storeId && admittedActor(cloud, seatOf(other));
      if (neighbour && can(neighbour, MANAGE_DEVICES)) other.emit(event, deviceRecord(cloud, device));
    }
  };

  /** Answers with what `handle` returns, where the client waits for an answer. */
  const on = (event: string, handle: (payload: JsonRecord, actor: Actor) => JsonRecord | undefined) =>
    socket.on(event, (...args: unknown[]) => {
      // socket.io passes the client's callback as the last argument, which is the first one if no
      // payload was sent, so it is looked for by type.
      const acknowledge = args.find((arg) => typeof arg === 'function');
      try {
        const answer = cloud.write(() => handle(asRecord(args[0]), activeActor(cloud, seat.storeId, seat.userId)));
        acknowledge?.({ success: true, ...answer });
      } catch (error) {
        // Only the message of a `Refusal` goes out to the client. Anything else is logged here and
        // answered in general words, and the socket stays open.
        if (!(error instanceof Refusal)) console.error(`[cloud] ${event} failed:`, error);
        acknowledge?.({ success: false, error: error instanceof Refusal ? error.message : 'Something went wrong.' });
      }
    });

  on('device:register', (payload, actor) => {
    const details = { metadata: payload.platformDetails };
    // `??=` keeps the first device: a second registration on this socket that names another one is
    // handled as the device already seated.
    seat.deviceId ??= deviceOfSession(cloud, requireSession(cloud, seat.sessionId), requireText(payload, 'deviceId'));
    admitDevice(cloud, actor, seat.deviceId);
    const device = seeDevice(cloud, actor, seat.deviceId, details);
    // The client still gets a success, but the socket isn't entered as online and nobody is told.
    if (!device) return;
    cloud.online.set(socket.id, device.id);
    tellOthers('device:connected', device.id);
  });
  on('device:heartbeat', (_, actor) => {
    if (!admittedActor(cloud, seat)) return;
    // A heartbeat refreshes a device that is on record and never registers a new one.
    if (seat.deviceId && findDevice(cloud, seat.storeId, seat.deviceId)) seeDevice(cloud, actor, seat.deviceId);
  });
  on('device:list', (_, actor) => ({
    devices: (admittedActor(cloud, seat) ? devicesFor(cloud, actor, seat.deviceId) : [])
      .map((device) => deviceRecord(cloud, device))
      .filter(({ isOnline }) => isOnline),
  }));
  on('sync:request', ({ since }, actor) => {
    if (admittedActor(cloud, seat)) catchUp(cloud, socket, actor, since);
  });
  // The record's id is read before the entry is deleted, since the others are told by it. When the
  // server itself stops, nobody is told.
  socket.on('disconnect', (reason) => {
    const recordId = cloud.online.get(socket.id);
    cloud.online.delete(socket.id);
    if (reason !== 'server shutting down') tellOthers('device:disconnected', recordId);
  });
}

/**
 * The order counts. Announcements go first and also reach the device that made the commit; then
 * those without access are sorted out, then that device, and only the rest hear of rows.
 */
function tell(cloud: Cloud, socket: Socket, { changes, announcements, deviceKey }: Commit): void {
  const seat = seatOf(socket);
  const ownKey = seat.deviceId && deviceKeyOf(seat.deviceId);
  const audiences = audiencesOfOutlet(cloud.db, seat.storeId);
  const isAdmitted = admittedActor(cloud, seat) !== null;

  for (const { audience, deviceKey: addressee, event, payload } of announcements) {
    // An announcement addressed to one device goes by its key alone, so it arrives even when that
    // device is no longer admitted. Without an addressee, admission is required.
    if (audiences.includes(audience) && (addressee ? addressee === ownKey : isAdmitted)) socket.emit(event, payload);
  }
  const all = changes.filter((change) => change.audiences.some((audience) => audiences.includes(audience)));
  if (!isAdmitted) {
    // Somebody who has just lost the outlet is told no rows, but learns of it at the sync that this starts.
    if (all.some(({ table }) => table === 'store_members' || table === 'store_devices')) socket.emit('sync:start');
    return;
  }
  // The check for a key of its own matters: a socket without a device would otherwise equal a
  // commit without one and miss its events.
  if (ownKey && ownKey === deviceKey) return;
  for (const [event, ...payload] of eventsOf({ cloud, storeId: seat.storeId, all })) {
    socket.emit(event, ...payload);
  }
}

export function attachSockets(cloud: Cloud, httpServer: HttpServer): Server {
  // Other upgrades are left alone: the pages' development server has a WebSocket of its own here.
  const io = new Server(httpServer, { transports: ['websocket'], serveClient: false, destroyUpgrade: false });

  io.use((socket, next) => {
    const { token, storeId: named } = socket.handshake.auth;
    try {
      const caller = requireCaller(cloud, token, null);
      // The outlet that the client names goes before that of its session.
      const storeId = requireText({ storeId: firstText(named, caller.storeId) }, 'storeId');
      // Called only for the refusal it may throw; the actor itself is looked up anew for each
      // event.
      activeActor(cloud, storeId, caller.userId);
      socket.data = { ...caller, storeId } satisfies Seat;
    } catch (error) {
      if (!(error instanceof Refusal)) throw error;
      // The client gets the same word for any refusal, not the reason.
      return next(new Error('unauthorized'));
    }
    next();
  });
  io.on('connection', (socket) => serve(cloud, socket));
  cloud.committed.subscribe((commit) => {
    for (const socket of io.sockets.sockets.values()) tell(cloud, socket, commit);
  });
  return io;
}
