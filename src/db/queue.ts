// Who may use the connection. A transaction or an exclusive section holds it; everybody else waits, in order.
import { BUSY_TIMEOUT_MS, type Connection } from './driver/protocol.ts';
import { createDbBusyError } from './errors.ts';
import type { Send } from './handle.ts';

export interface Lease {
  label: string;
  isHeld(): boolean;
  /** The holder's way to the connection. It fails once the lease has ended. */
  attach(connection: Connection): Send;
  /** Rolls back what the holder left open and lets the next one in. A second call does nothing. */
  release(): void;
}

interface Holder extends Lease {
  /** Whether it has left the database alone since this was last asked. */
  stayedIdle(): boolean;
  isWriting(): boolean;
}

interface Waiter {
  label: string;
  resolve(lease: Lease): void;
  reject(error: Error): void;
}

const IDLE_CHECKS = 10;

let idleChecks = 0;
let holder: Holder | null = null;
const waiting: Waiter[] = [];
let watchdog: ReturnType<typeof setInterval> | undefined;

function createHolder(label: string): Holder {
  let attached: Connection | null = null;
  let inFlight = 0;
  let active = false;
  let mayBeInTransaction = false;

  const send: Send = async (request) => {
    if (holder !== self || !attached) {
      if (request.op === 'rollback') return;
      throw new Error(`The handle of "${label}" was used after its access to the database had ended`);
    }
    mayBeInTransaction = request.op === 'begin' || (request.inTransaction === true && request.op !== 'commit');
    inFlight++;
    try {
      return await attached.send(request);
    } finally {
      inFlight--;
      active = true;
    }
  };

  const self: Holder = {
    label,
    isHeld: () => holder === self,
    attach(connection) {
      attached = connection;
      return send;
    },
    release() {
      if (holder !== self) return;
      if (mayBeInTransaction)
        send({ op: 'rollback' }).catch((error) => console.error('[DBQueue] ROLLBACK failed:', error));
      admitNext();
    },
    isWriting: () => mayBeInTransaction || inFlight > 0,
    stayedIdle() {
      const idle = attached !== null && inFlight === 0 && !active;
      active = false;
      return idle;
    },
  };
  return self;
}

function admitNext(): void {
  const next = waiting.shift();
  holder = next ? createHolder(next.label) : null;
  if (holder) next?.resolve(holder);
  if (waiting.length > 0) return;
  clearInterval(watchdog);
  watchdog = undefined;
}

/**
 * A holder that does nothing while others wait is most likely waiting for one of them: a call of its own that was
 * not given `db`. Letting that call through would save it apart from its transaction, so all of them fail.
 */
function endStall(): void {
  if (!holder?.stayedIdle()) {
    idleChecks = 0;
    return;
  }
  if (++idleChecks < IDLE_CHECKS) return;
  const error = createDbBusyError(
    `database is locked: "${holder.label}" stalled. Inside a transaction, pass db to every call and await nothing else.`,
  );
  console.error('[DBQueue]', error.message);
  for (const waiter of waiting.splice(0)) waiter.reject(error);
  holder.release();
}

export function acquireLease(label: string): Promise<Lease> {
  return new Promise((resolve, reject) => {
    waiting.push({ label, resolve, reject });
    if (!holder) return admitNext();
    if (watchdog) return;
    idleChecks = 0;
    watchdog = setInterval(endStall, BUSY_TIMEOUT_MS / IDLE_CHECKS);
  });
}

export const dbQueue = {
  isBusy: (): boolean => holder !== null,
  isInTransaction: (): boolean => holder?.isWriting() ?? false,
  getQueueDepth: (): number => waiting.length,
  getCurrentOperation: (): string | null => holder?.label ?? null,
};
