// Receives a snapshot and saves it. A busy shop's holds hundreds of megabytes, with which a page could draw nothing for
// half a minute. So they go from the line to the database through a worker, and the page only hears of it.
import { lendTransaction } from '#db/handle.ts';
import { storageErrorOf } from '#db/storage-trouble.ts';
import type { LocalDb } from '#db/types.ts';
import { throwIfAborted } from '#lib/abort.ts';
import { reportedError } from '#lib/failure-report.ts';
import { workerFailure } from '#lib/worker-failure.ts';
import { isSalesNativeOplogCapable } from '#services/sales/sync-capabilities.ts';
import type { ImportStep } from '../import/import-run.ts';
import type { DownloadingUser } from '../import/members.ts';
import type { EarlyWriting } from '../receiving/early-writing.ts';
import type { Receive, ReceivedJson, ReceiveOptions } from '../receiving/receive-json.ts';
import type { ImporterCall, ImporterReport } from './importer-messages.ts';

export interface SnapshotImporter {
  /** The answer comes without its rows, but for the lists `kept`. With `early` those of the sales may be written before it ends. */
  receive: Receive<ReceiveOptions & { early?: EarlyWriting; kept?: readonly string[] }>;
  /** Saves what was received last, inside the caller's transaction. */
  save(db: LocalDb, user: DownloadingUser, onStep: (step: ImportStep) => void): Promise<void>;
  /** Gives back all memory. */
  end(): void;
}

const GIVEN_UP = 'The download was given up';

function startImporter(): SnapshotImporter {
  let worker: Worker | undefined;

  function call(call: ImporterCall, onProgress: (report: ImporterReport) => void, signal?: AbortSignal) {
    return new Promise<unknown>((resolve, reject) => {
      if (!worker) throw new Error('Nothing was received yet');
      throwIfAborted(signal);
      signal?.addEventListener('abort', () => reject(signal.reason));
      worker.onerror = (event) => reject(workerFailure('download', event));
      worker.onmessage = ({ data }: MessageEvent<ImporterReport>) => {
        try {
          if ('error' in data) reject(storageErrorOf(data.error.message) ?? reportedError(data.error));
          else if ('result' in data) resolve(data.result);
          else onProgress(data);
        } catch (error) {
          reject(error);
        }
      };
      worker.postMessage(call, 'port' in call ? [call.port] : []);
    });
  }

  /** Settles when the worker has written into the transaction that it asked for. */
  let written = Promise.withResolvers<void>();

  function end(): void {
    worker?.terminate();
    worker = undefined;
    // Its transaction must not stay open.
    written.promise.catch(() => {});
    written.reject(new Error(GIVEN_UP));
  }

  const lendTo = (taker: Worker) => async (db: LocalDb) => {
    // It may have waited long for its turn, and nobody would end it.
    if (taker !== worker) throw new Error(GIVEN_UP);
    const { port1, port2 } = new MessageChannel();
    written = Promise.withResolvers();
    taker.postMessage({ lent: port1 } satisfies ImporterCall, [port1]);
    await lendTransaction(db, port2, written.promise);
  };

  return {
    async receive(url, headers, { signal, onBytes, onRetry, restUrl, early, kept }) {
      end();
      const taker = new Worker(new URL('./importer-worker.ts', import.meta.url), { type: 'module', name: 'download' });
      worker = taker;
      const failed = Promise.withResolvers<never>();
      let saved = Promise.resolve();
      function tell(report: ImporterReport): void {
        if ('bytes' in report) onBytes?.(report.bytes);
        else if ('isBroken' in report) onRetry?.();
        else if ('hasWritten' in report) written.resolve();
        else if ('hasRows' in report && early) {
          saved = early.transact(lendTo(taker));
          saved.catch(failed.reject);
        }
      }
      try {
        const answer = await Promise.race([
          call({ url, headers, restUrl, early: early?.name, kept }, tell, signal),
          failed.promise,
        ]);
        await saved;
        return answer as ReceivedJson;
      } catch (error) {
        end();
        throw error;
      }
    },
    async save(db, user, onStep) {
      const { port1, port2 } = new MessageChannel();
      const tell = (report: ImporterReport) => 'step' in report && onStep(report.step);
      const saved = call({ port: port1, user, isSalesNative: isSalesNativeOplogCapable() }, tell);
      await lendTransaction(db, port2, saved);
    },
    end,
  };
}

let start = startImporter;

export const openImporter = (): SnapshotImporter => start();

/** Replaces what receives and saves, for tests. */
export function setImporter(next: () => SnapshotImporter): void {
  start = next;
}
