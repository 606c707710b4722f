import { connect, type Socket } from 'node:net';

/** Also for an open connection: many printers serve one till at a time. */
const IDLE_TIMEOUT_MS = 8000;

const sockets = new Map<string, Socket>();
let lastIdTime = 0;

export function connectTcp(host: string, port: number): Promise<string> {
  lastIdTime = Math.max(Date.now(), lastIdTime + 1);
  const id = `tcp_${host}_${port}_${lastIdTime}`;
  return new Promise((resolve, reject) => {
    const socket = connect({ host, port, timeout: IDLE_TIMEOUT_MS }, () => {
      sockets.set(id, socket);
      resolve(id);
    });
    socket.on('timeout', () => socket.destroy(new Error('TCP connection timeout')));
    socket.on('error', reject);
    socket.on('close', () => sockets.delete(id));
    // Status bytes are thrown away. Left unread, they would turn the close into a reset that cuts the receipt short.
    socket.resume();
  });
}

export function writeTcp(id: string, bytes: Buffer): Promise<true> {
  return new Promise((resolve, reject) => {
    const socket = sockets.get(id);
    if (!socket?.writable) return reject(new Error('TCP socket not connected'));
    socket.write(bytes, (error) => {
      // Node reports a write that was cut off by a destroy as done.
      if (error || socket.destroyed) reject(error ?? socket.errored ?? new Error('TCP socket not connected'));
      else resolve(true);
    });
  });
}

export function closeTcp(id: string): true {
  sockets.get(id)?.destroy();
  sockets.delete(id);
  return true;
}

export function closeAllTcp(): void {
  for (const id of sockets.keys()) closeTcp(id);
}
