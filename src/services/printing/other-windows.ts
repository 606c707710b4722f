// A printer's port belongs to one window at a time. Whoever holds it prints for the others, and opens the drawer.
import { newSyncUuid } from '#lib/ids.ts';
import { SECOND_MS } from '#lib/time.ts';
import { errorMessage } from '#lib/values.ts';
import type { PrintOptions, PrintResult } from './types.ts';

interface Order {
  printerId: string;
  payload: string;
  options: Pick<PrintOptions, 'copies' | 'openCashDrawer' | 'beep'>;
}

type Message = ({ id: string } & Order) | { answerTo: string; result?: PrintResult; error?: string };

/** A long slip on a slow printer, with its copies. */
const PATIENCE_MS = 40 * SECOND_MS;

const locks = () => globalThis.navigator?.locks;
const lockOf = (printerId: string) => `printing:holder:${printerId}`;
const openChannel = () => new BroadcastChannel('printing:for-other-windows');

const held = new Map<string, { isOurs: boolean; letGo(): void }>();

/** Tells the other windows whether this one has the printer. */
export function noteHolding(printerId: string, isConnected: boolean): void {
  if (isConnected === held.has(printerId) || !locks()) return;
  if (!isConnected) {
    held.get(printerId)?.letGo();
    held.delete(printerId);
    return;
  }
  const until = Promise.withResolvers<void>();
  const holding = { isOurs: false, letGo: until.resolve };
  held.set(printerId, holding);
  void locks()?.request(lockOf(printerId), () => {
    holding.isOurs = held.get(printerId) === holding;
    return holding.isOurs ? until.promise : undefined;
  });
}

export const isHeldElsewhere = async (printerId: string): Promise<boolean> =>
  (await locks()?.request(lockOf(printerId), { ifAvailable: true }, (lock) => lock === null)) ?? false;

export function printForOthers(print: (order: Order) => Promise<PrintResult>): void {
  if (!locks()) return;
  const channel = openChannel();
  channel.onmessage = async ({ data }: MessageEvent<Message>) => {
    if (!('payload' in data) || !held.get(data.printerId)?.isOurs) return;
    const answer: Message = await print(data).then(
      (result) => ({ answerTo: data.id, result }),
      (error) => ({ answerTo: data.id, error: errorMessage(error, 'Print failed') }),
    );
    channel.postMessage(answer);
  };
}

/** Throws what the holder's printer says, and when nobody answers. */
export async function printInHolder(order: Order): Promise<PrintResult> {
  const channel = openChannel();
  const id = newSyncUuid();
  const answered = Promise.withResolvers<PrintResult>();
  const timer = setTimeout(() => answered.reject(new Error('The printer takes no more data')), PATIENCE_MS);
  channel.onmessage = ({ data }: MessageEvent<Message>) => {
    if (!('answerTo' in data) || data.answerTo !== id) return;
    if (data.result) answered.resolve(data.result);
    else answered.reject(new Error(data.error));
  };
  channel.postMessage({ id, ...order } satisfies Message);
  try {
    return await answered.promise;
  } finally {
    clearTimeout(timer);
    channel.close();
  }
}
