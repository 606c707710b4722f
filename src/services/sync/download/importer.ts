// Receives a snapshot and saves it. A busy shop's holds hundreds of megabytes, with which a page could draw nothing for
// half a minute. So they go from the line to the database through a worker, and the page only hears of it.
import { lendTransaction } from '#db/handle.ts';
import { storageErrorOf } from '#db/storage-trouble.ts';
import type { LocalDb } from '#db/types.ts';
import { throwIfAborted } from '#lib/abort.ts';
import { workerFailure } from '#lib/worker-failure.ts';
import { isSalesNativeOplogCapable } from '#services/sales/sync-capabilities.ts';
import type { ImportStep } from './import/import-run.ts';
import type { DownloadingUser } from './import/members.ts';
import type { ImporterCall, ImporterReport } from './importer-messages.ts';
import type { Receive, ReceivedJson } from './receive-json.ts';

export interface SnapshotImporter {
  /** The answer comes without its rows. */
  receive: Receive;
  /** Saves what was received last, inside the caller's transaction. */
  save(db: LocalDb, user: DownloadingUser, onStep: (step: ImportStep) => void): Promise<void>;
  /** Gives back all memory. */
  end(): void;
}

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
          if ('error' in data) reject(storageErrorOf(data.error) ?? new Error(data.error));
          else if ('result' in data) resolve(data.result);
          else onProgress(data);
        } catch (error) {
          reject(error);
        }
      };
      worker.postMessage(call, 'port' in call ? [call.port] : []);
    });
  }

  const end = () => worker?.terminate();

  return {
    async receive(url, headers, { signal, onBytes }) {
      end();
      worker = new Worker(new URL('./importer-worker.ts', import.meta.url), { type: 'module', name: 'download' });
      const tell = (report: ImporterReport) => 'bytes' in report && onBytes?.(report.bytes);
      return (await call({ url, headers }, tell, signal)) as ReceivedJson;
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
