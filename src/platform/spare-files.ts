import { withTimeoutOr } from '#lib/async.ts';
import { SECOND_MS } from '#lib/time.ts';

const PATIENCE_MS = 10 * SECOND_MS;

/** Drops the pictures and the app's previous version, as far as no open page needs it. False when there was nothing. */
export async function dropSpareFiles(): Promise<boolean> {
  const worker = globalThis.navigator?.serviceWorker?.controller;
  if (!worker) return false;
  const { port1, port2 } = new MessageChannel();
  const answer = new Promise<boolean>((resolve) => {
    port1.onmessage = ({ data }) => resolve(data === true);
  });
  worker.postMessage({ type: 'MAKE_ROOM' }, [port2]);
  return withTimeoutOr(answer, PATIENCE_MS, false);
}
