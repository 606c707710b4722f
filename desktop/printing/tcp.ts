import { once } from 'node:events';
import { connect, type Socket } from 'node:net';
import { setTimeout as pause } from 'node:timers/promises';
import { type HostPrinterTrouble, printerTrouble } from '#platform/bridge/printer-trouble.ts';
import { slowestPrintMs } from '#platform/bridge/slowest-print.ts';

/** Also for an open connection: many printers serve one till at a time. */
const IDLE_TIMEOUT_MS = 8000;
/** It answers only when it has read all of the slip. A long one takes longer, by its lines. */
const CONFIRM_MS = 15_000;
const GREETING_MS = 200;
const ANSWER_MS = 500;
/** For a printer that is known to answer: it may be printing for another till, and then answers once that is done. */
const BUSY_MS = 6000;
/** For one that did not answer the last time either. */
const READY_MS = 3000;
/** One that was stuck when it was asked may answer by now. */
const ASK_AGAIN_MS = 600_000;

// Questions about its state. All control characters: a printer that does not know them prints nothing.
const HOW_IT_IS = Buffer.from([16, 4, 1]);
const WHY_IT_STOPPED = Buffer.from([16, 4, 2]);
const HOW_THE_PAPER_IS = Buffer.from([16, 4, 4]);

const OFFLINE = 0x08;
const LID_OPEN = 0x04;
const PAPER_ENDED = 0x20;
const PAPER_MISSING = 0x60;

const sockets = new Map<string, Socket>();
/** The addresses of printers that have ever answered. The network takes jobs either way, so these must confirm theirs. */
const answering = new Set<string>();
/** Keeps them for the next start: the paper may have ended at closing time. */
let keepAnswering = (_addresses: string[]): void => {};
/** Those of them that gave no answer when they were last asked. */
const silent = new Set<string>();
/** When each address was asked whether it answers. */
const askedAt = new Map<string, number>();
let lastIdTime = 0;

const addressOf = ({ remoteAddress, remotePort }: Socket) => `${remoteAddress}:${remotePort}`;

export function rememberAnswering(known: readonly string[], keep: typeof keepAnswering): void {
  for (const address of known) answering.add(address);
  keepAnswering = keep;
}

/** A byte of its state; null where none comes, as from a line that breaks. */
async function ask(socket: Socket, question: Buffer, waitMs: number): Promise<number | null> {
  if (!socket.writable) return null;
  const hungUp = new AbortController();
  const hangUp = () => hungUp.abort();
  socket.once('close', hangUp);
  const answer = once(socket, 'data', { signal: AbortSignal.any([hungUp.signal, AbortSignal.timeout(waitMs)]) });
  socket.write(question);
  return answer
    .then(
      ([bytes]: Buffer[]) => stateIn(bytes),
      () => null,
    )
    .finally(() => socket.off('close', hangUp));
}

/** Other bytes than a state say only that somebody is there. */
const stateIn = (bytes: Buffer | undefined): number => bytes?.findLast((byte) => (byte & 0x93) === 0x12) ?? 0;

async function learnWhetherItAnswers(socket: Socket, isNew: boolean): Promise<void> {
  const address = addressOf(socket);
  // Another printer may have got the address of one that answered.
  if (isNew) {
    askedAt.delete(address);
    answering.delete(address);
  }
  if (answering.has(address) || Date.now() - (askedAt.get(address) ?? 0) < ASK_AGAIN_MS) return;
  // Whoever sets it up may have met it while it printed for another till.
  if (!isNew) askedAt.set(address, Date.now());
  // Some greet whoever connects, and answer nothing.
  await pause(GREETING_MS);
  if ((await ask(socket, HOW_IT_IS, ANSWER_MS)) === null) return;
  answering.add(address);
  keepAnswering([...answering]);
}

async function troubleOf(socket: Socket, state: number): Promise<HostPrinterTrouble | null> {
  const paper = (await ask(socket, HOW_THE_PAPER_IS, ANSWER_MS)) ?? 0;
  if ((paper & PAPER_MISSING) !== 0) return 'no_paper';
  if ((state & OFFLINE) === 0) return null;
  const cause = (await ask(socket, WHY_IT_STOPPED, ANSWER_MS)) ?? 0;
  if ((cause & LID_OPEN) !== 0) return 'lid_open';
  return (cause & PAPER_ENDED) === 0 ? 'offline' : 'no_paper';
}

/** `isNew`: somebody is setting the printer up. */
export function connectTcp(host: string, port: number, isNew = false): Promise<string> {
  lastIdTime = Math.max(Date.now(), lastIdTime + 1);
  const id = `tcp_${host}_${port}_${lastIdTime}`;
  return new Promise((resolve, reject) => {
    const socket = connect({ host, port, timeout: IDLE_TIMEOUT_MS }, async () => {
      sockets.set(id, socket);
      await learnWhetherItAnswers(socket, isNew);
      resolve(id);
    });
    socket.on('timeout', () => socket.destroy(new Error('TCP connection timeout')));
    socket.on('error', reject);
    socket.on('close', () => sockets.delete(id));
    // What nobody waits for is thrown away. Left unread, it would turn the close into a reset that cuts the receipt short.
    socket.resume();
  });
}

/** Nothing is sent to a printer that has stopped: its memory would bring the slip out later, beside the one from another. */
async function requireReady(socket: Socket): Promise<void> {
  const address = addressOf(socket);
  const state = await ask(socket, HOW_IT_IS, silent.has(address) ? READY_MS : BUSY_MS);
  if (state === null) {
    if (!socket.writable) throw printerTrouble('hung_up');
    silent.add(address);
    throw printerTrouble('busy');
  }
  silent.delete(address);
  const trouble = await troubleOf(socket, state);
  if (trouble) throw printerTrouble(trouble);
}

export async function writeTcp(id: string, bytes: Buffer): Promise<true> {
  const socket = sockets.get(id);
  if (!socket?.writable) throw printerTrouble('hung_up');
  const mustConfirm = answering.has(addressOf(socket));
  if (mustConfirm) await requireReady(socket);
  let problem = new Error('The TCP connection broke in the middle of the job');
  function giveUp(): void {
    problem = printerTrouble('stalled');
    // What it has not read yet must not come out later: the page prints the whole job again.
    socket?.resetAndDestroy();
  }
  const ended = Promise.withResolvers<never>();
  const end = () => ended.reject(socket.errored ?? problem);
  socket.prependListener('timeout', giveUp).once('close', end);
  if (mustConfirm) socket.setTimeout(CONFIRM_MS + slowestPrintMs(bytes.toString('latin1')));
  try {
    const taken = new Promise<Buffer | undefined>((resolve, reject) => {
      socket.write(mustConfirm ? Buffer.concat([bytes, HOW_IT_IS]) : bytes, (error) => {
        if (error) reject(error);
        else if (mustConfirm) socket.once('data', resolve);
        // Node reports a write that was cut off by a destroy as done.
        else if (!socket.destroyed) resolve(undefined);
      });
    });
    const answer = await Promise.race([taken, ended.promise]);
    const trouble = mustConfirm && (await troubleOf(socket, stateIn(answer)));
    if (trouble) throw printerTrouble(trouble);
    return true;
  } finally {
    socket.off('timeout', giveUp).off('close', end).setTimeout(IDLE_TIMEOUT_MS);
  }
}

/** The printer hangs up once it has read all. Until then its words are heard, or they would cut the receipt short. */
export function closeTcp(id: string): true {
  sockets.get(id)?.end();
  sockets.delete(id);
  return true;
}

export function closeAllTcp(): void {
  for (const socket of sockets.values()) socket.destroy();
  sockets.clear();
}
