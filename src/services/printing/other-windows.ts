// A printer serves one window at a time. Whoever holds it prints for the others, and opens the drawer.
import { sleep } from '#lib/async.ts';
import { type FailureReport, failureReport, reportedError } from '#lib/failure-report.ts';
import { newSyncUuid } from '#lib/ids.ts';
import { createSignal } from '#lib/signal.ts';
import { nowMs, SECOND_MS } from '#lib/time.ts';
import { printerTrouble } from '#platform/bridge/printer-trouble.ts';
import { slowestPrintMs } from '#platform/bridge/slowest-print.ts';
import { asPrinterError } from './advice.ts';
import type { PrintOptions, PrintResult } from './types.ts';

interface Order {
  printerId: string;
  payload: string;
  options: Pick<PrintOptions, 'copies' | 'openCashDrawer' | 'beep'>;
}

/** What became of an order. After a failure, `copiesLeft` are still to come. Windows of older builds send its text alone. */
type Outcome = { result: PrintResult } | ({ error: string; copiesLeft: number } & Partial<FailureReport>);

type Message =
  | ({ orderId: string; until: number } & Order)
  | ({ answerTo: string } & Outcome)
  | { holds: string }
  | { hasFreed: string }
  | { letGoOf: string };

interface Claim {
  isOurs: Promise<boolean>;
  letGo(): void;
}

/** The printer may be stuck, or serve another till. A long slip on a slow one takes longer, by its lines and copies. */
const PATIENCE_MS = 40 * SECOND_MS;
/** For what a window says that has let its printer go. */
const LAST_WORD_MS = SECOND_MS;
const LET_GO_MS = 5 * SECOND_MS;

const locks = () => globalThis.navigator?.locks;
const lockOf = (printerId: string) => `printing:holder:${printerId}`;
const openChannel = () => new BroadcastChannel('printing:for-other-windows');

function tell(message: Message): void {
  if (!locks()) return;
  const channel = openChannel();
  channel.postMessage(message);
  channel.close();
}

const claims = new Map<string, Claim>();
const heldElsewhere = new Set<string>();
/** By a window that is still there, as after a failure. */
const freed = new Set<string>();

/** Another window has taken a printer, or let it go. */
export const holderChanged = createSignal<string>('[OtherWindows]');

/** The window that held a printer was closed. */
export const holderGone = createSignal<string>('[OtherWindows]');

export const isKnownElsewhere = (printerId: string): boolean => heldElsewhere.has(printerId);

const whenFree = (printerId: string, signal?: AbortSignal) =>
  locks()?.request(lockOf(printerId), { mode: 'shared', signal }, () => {});

function noteElsewhere(printerId: string): void {
  if (heldElsewhere.has(printerId)) return;
  heldElsewhere.add(printerId);
  freed.delete(printerId);
  holderChanged.emit(printerId);
  void whenFree(printerId)?.then(async () => {
    heldElsewhere.delete(printerId);
    holderChanged.emit(printerId);
    await sleep(LAST_WORD_MS);
    if (!freed.delete(printerId)) holderGone.emit(printerId);
  });
}

const isLocked = async (printerId: string): Promise<boolean> =>
  (await locks().query()).held?.some(({ name, mode }) => name === lockOf(printerId) && mode === 'exclusive') ?? false;

/** Answers whether it got the lock, which it then keeps `until` that resolves. */
async function takeLock(printerId: string, until: Promise<void>): Promise<boolean> {
  const granted = Promise.withResolvers<boolean>();
  void locks().request(lockOf(printerId), { ifAvailable: true }, (lock) => {
    granted.resolve(lock !== null);
    return lock && until;
  });
  // Somebody who waited for it to be free may have had it for a moment.
  return (await granted.promise) || (!(await isLocked(printerId)) && takeLock(printerId, until));
}

/** False when another window has the printer. Ask before connecting: many take one connection only. */
export function claimPrinter(printerId: string): Promise<boolean> {
  const known = claims.get(printerId);
  if (known || !locks()) return known?.isOurs ?? Promise.resolve(true);
  const until = Promise.withResolvers<void>();
  const isOurs = takeLock(printerId, until.promise).then((isOurs) => {
    if (isOurs) tell({ holds: printerId });
    else {
      if (claims.get(printerId) === claim) claims.delete(printerId);
      noteElsewhere(printerId);
    }
    return isOurs;
  });
  const claim = { isOurs, letGo: until.resolve };
  claims.set(printerId, claim);
  return isOurs;
}

export function releasePrinter(printerId: string): void {
  const claim = claims.get(printerId);
  if (!claim) return;
  tell({ hasFreed: printerId });
  claim.letGo();
  claims.delete(printerId);
}

export async function isHeldElsewhere(printerId: string): Promise<boolean> {
  if (!locks() || (await claims.get(printerId)?.isOurs)) return false;
  const isHeld = await isLocked(printerId);
  if (isHeld) noteElsewhere(printerId);
  return isHeld;
}

/** Resolves once the printer is free. */
export async function takeFromOthers(printerId: string): Promise<void> {
  if (!(await isHeldElsewhere(printerId))) return;
  tell({ letGoOf: printerId });
  await whenFree(printerId, AbortSignal.timeout(LET_GO_MS));
}

interface Service {
  print(order: Order, onCopy: (copiesLeft: number) => void): Promise<PrintResult>;
  letGo(printerId: string): unknown;
}

export function serveOtherWindows({ print, letGo }: Service): void {
  if (!locks()) return;
  const channel = openChannel();

  async function carryOut(order: Order): Promise<Outcome> {
    let copiesLeft = order.options.copies ?? 1;
    try {
      return { result: await print(order, (left) => (copiesLeft = left)) };
    } catch (error) {
      const report = failureReport(error);
      return { ...report, error: report.message, copiesLeft };
    }
  }

  channel.onmessage = async ({ data }: MessageEvent<Message>) => {
    if ('holds' in data) return void (!claims.has(data.holds) && noteElsewhere(data.holds));
    if ('hasFreed' in data) return void freed.add(data.hasFreed);
    if ('letGoOf' in data) return void (claims.has(data.letGoOf) && letGo(data.letGoOf));
    // After a sleep, whoever asked has long found another way.
    if ('answerTo' in data || nowMs() > data.until || !(await claims.get(data.printerId)?.isOurs)) return;
    channel.postMessage({ answerTo: data.orderId, ...(await carryOut(data)) } satisfies Message);
  };
}

/** Throws what the holder's printer says, and when nobody answers. */
export async function printInHolder(order: Order, onCopy: (copiesLeft: number) => void): Promise<PrintResult> {
  const channel = openChannel();
  const orderId = newSyncUuid();
  const answered = Promise.withResolvers<PrintResult>();
  const giveUp = () => answered.reject(asPrinterError(printerTrouble('stalled')));
  const patienceMs = PATIENCE_MS + slowestPrintMs(order.payload) * (order.options.copies ?? 1);
  const timers = [setTimeout(giveUp, patienceMs)];
  const isOver = new AbortController();
  channel.onmessage = ({ data }: MessageEvent<Message>) => {
    if (!('answerTo' in data) || data.answerTo !== orderId) return;
    const copiesLeft = 'result' in data ? 0 : data.copiesLeft;
    if (copiesLeft < (order.options.copies ?? 1)) onCopy(copiesLeft);
    if ('result' in data) answered.resolve(data.result);
    else answered.reject(asPrinterError(reportedError({ ...data, message: data.error })));
  };
  channel.postMessage({ orderId, until: nowMs() + patienceMs, ...order } satisfies Message);
  whenFree(order.printerId, isOver.signal)?.then(
    () => timers.push(setTimeout(giveUp, LAST_WORD_MS)),
    () => {},
  );
  try {
    return await answered.promise;
  } finally {
    isOver.abort();
    timers.forEach(clearTimeout);
    channel.close();
  }
}
