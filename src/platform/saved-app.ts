// The copy of the app that the service worker keeps for work without a network.
import { withTimeoutOr } from '#lib/async.ts';
import { SECOND_MS } from '#lib/time.ts';
import { isDesktopHost } from './runtime.ts';

const PATIENCE_MS = 10 * SECOND_MS;

async function askWorker(type: 'MAKE_ROOM' | 'IS_BUILD_WHOLE'): Promise<boolean> {
  const worker = globalThis.navigator?.serviceWorker?.controller;
  if (!worker) return false;
  const { port1, port2 } = new MessageChannel();
  const answer = new Promise<boolean>((resolve) => {
    port1.onmessage = ({ data }) => resolve(data === true);
  });
  worker.postMessage({ type }, [port2]);
  return withTimeoutOr(answer, PATIENCE_MS, false);
}

/** Drops the pictures and the app's previous version, as far as no open page needs it. False when there was nothing. */
export const dropSpareFiles = (): Promise<boolean> => askWorker('MAKE_ROOM');

/** Whether every screen opens without a network. */
export const isWholeAppSaved = async (): Promise<boolean> => isDesktopHost() || askWorker('IS_BUILD_WHOLE');
