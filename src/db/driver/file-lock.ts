// The file belongs to one tab's worker at a time. The others ask for it until its owner lets go, or dies.
import { holdLock } from '#platform/tabs/hold-lock.ts';
import { createDbBusyError } from '../errors.ts';
import { BUSY_TIMEOUT_MS } from './protocol.ts';

const NAME = 'vuno_pos.db';
const ASK_EVERY_MS = 25;

const channel = new BroadcastChannel(NAME);
const workListeners = new Set<() => void>();

/** Calls `listener` again and again while another tab waits for the file. */
export function onFileWanted(listener: () => void): void {
  channel.onmessage = ({ data }: MessageEvent<'wanted' | 'working'>) => {
    if (data === 'wanted') listener();
    else for (const heard of workListeners) heard();
  };
}

/** Tells those who wait that the owner is in a long transaction and not hung, so that they wait on. */
export const sayStillWorking = (): void => channel.postMessage('working');

/** Resolves with the function that lets go. */
export function lockFile(): Promise<() => void> {
  const patience = new AbortController();
  let unanswered = 0;
  const heard = () => {
    unanswered = 0;
  };
  const ask = () => {
    if (++unanswered * ASK_EVERY_MS > BUSY_TIMEOUT_MS) patience.abort(createDbBusyError());
    else channel.postMessage('wanted');
  };
  const asking = setInterval(ask, ASK_EVERY_MS);
  workListeners.add(heard);
  ask();

  return holdLock(NAME, { signal: patience.signal }).finally(() => {
    clearInterval(asking);
    workListeners.delete(heard);
  });
}
