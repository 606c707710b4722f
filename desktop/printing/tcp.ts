import { once } from 'node:events';
import { connect, type Socket } from 'node:net';
import { setTimeout as pause } from 'node:timers/promises';

/** Also for an open connection: many printers serve one till at a time. */
const IDLE_TIMEOUT_MS = 8000;
/** A long slip takes a slow printer a while, and it answers only when it has read all of it. */
const CONFIRM_MS = 15_000;
/** Asks for the status byte. All control characters: a printer that does not know the question prints nothing. */
const STATUS_REQUEST = Buffer.from([16, 4, 1]);
const GREETING_MS = 200;
const ANSWER_MS = 500;

const sockets = new Map<string, Socket>();
/** By address, whether the printer answers. One that does must confirm each job: the network takes them either way. */
const answers = new Map<string, boolean>();
let lastIdTime = 0;

const addressOf = ({ remoteAddress, remotePort }: Socket) => `${remoteAddress}:${remotePort}`;

async function learnWhetherItAnswers(socket: Socket): Promise<void> {
  const address = addressOf(socket);
  if (answers.has(address)) return;
  // Some greet whoever connects, and answer nothing.
  await pause(GREETING_MS);
  if (!socket.writable) return;
  // A line that breaks gives no answer either.
  const answered = once(socket, 'data').then(
    () => true,
    () => false,
  );
  socket.write(STATUS_REQUEST);
  answers.set(address, await Promise.race([answered, pause(ANSWER_MS, false)]));
}

export function connectTcp(host: string, port: number): Promise<string> {
  lastIdTime = Math.max(Date.now(), lastIdTime + 1);
  const id = `tcp_${host}_${port}_${lastIdTime}`;
  return new Promise((resolve, reject) => {
    const socket = connect({ host, port, timeout: IDLE_TIMEOUT_MS }, async () => {
      sockets.set(id, socket);
      await learnWhetherItAnswers(socket);
      resolve(id);
    });
    socket.on('timeout', () => socket.destroy(new Error('TCP connection timeout')));
    socket.on('error', reject);
    socket.on('close', () => sockets.delete(id));
    // Status bytes are thrown away. Left unread, they would turn the close into a reset that cuts the receipt short.
    socket.resume();
  });
}

export async function writeTcp(id: string, bytes: Buffer): Promise<true> {
  const socket = sockets.get(id);
  if (!socket?.writable) throw new Error('TCP socket not connected');
  const mustConfirm = answers.get(addressOf(socket));
  let problem = 'The TCP connection broke in the middle of the job';
  function giveUp(): void {
    problem = 'The printer takes no more data';
    if (socket) answers.delete(addressOf(socket));
    // What it has not read yet must not come out later: the page prints the whole job again.
    socket?.resetAndDestroy();
  }
  const ended = Promise.withResolvers<never>();
  const end = () => ended.reject(socket.errored ?? new Error(problem));
  socket.prependListener('timeout', giveUp).once('close', end);
  if (mustConfirm) socket.setTimeout(CONFIRM_MS);
  try {
    const taken = new Promise<unknown>((resolve, reject) => {
      socket.write(mustConfirm ? Buffer.concat([bytes, STATUS_REQUEST]) : bytes, (error) => {
        if (error) reject(error);
        else if (mustConfirm) socket.once('data', resolve);
        // Node reports a write that was cut off by a destroy as done.
        else if (!socket.destroyed) resolve(true);
      });
    });
    await Promise.race([taken, ended.promise]);
    return true;
  } finally {
    socket.off('timeout', giveUp).off('close', end).setTimeout(IDLE_TIMEOUT_MS);
  }
}

export function closeTcp(id: string): true {
  sockets.get(id)?.destroy();
  sockets.delete(id);
  return true;
}

export function closeAllTcp(): void {
  for (const id of sockets.keys()) closeTcp(id);
}
