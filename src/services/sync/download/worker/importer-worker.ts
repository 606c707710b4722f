/*
 * Runs in the worker and does the receiving and saving that the page asks for by message. A call
 * with a url downloads, a call with a port saves into the page's open transaction, and both end in
 * one result or error. While a download runs, it can ask the page for a transaction and waits
 * until a port is lent. The importer lives as long as the worker, so a save must go to the same
 * worker that received.
 */
import '../../../../../public/stand-ins.js';
import { joinTransaction, runManyLater } from '#db/guest.ts';
import type { LocalDb } from '#db/types.ts';
import { failureReport } from '#lib/failure-report.ts';
import { setSalesNativeOplogCapability } from '#services/sales/sync-capabilities.ts';
import { importerOver } from '../receiving/receive-and-save.ts';
import type { ImporterCall, ImporterReport } from './importer-messages.ts';

const importer = importerOver((url, init) => fetch(url, init));
const tell = (report: ImporterReport) => postMessage(report);

let lent = Promise.withResolvers<MessagePort>();

async function transact(work: (db: LocalDb) => Promise<void>): Promise<void> {
  // A new promise must be in place before the page hears of the rows, or its answer would settle
  // the previous, already used one.
  lent = Promise.withResolvers();
  tell({ hasRows: true });
  try {
    await work(joinTransaction(await lent.promise));
    tell({ hasWritten: true });
  } catch (error) {
    // At once: the transaction must not wait until somebody misses the rows.
    tell({ error: failureReport(error) });
    // Thrown again so that the receiving that called this also stops.
    throw error;
  }
}

function perform(call: Exclude<ImporterCall, { lent: MessagePort }>): Promise<unknown> {
  if ('url' in call) {
    const early = call.early ? { name: call.early, runManyLater, transact } : undefined;
    return importer.receive(call.url, call.headers, {
      early,
      kept: call.kept,
      restUrl: call.restUrl,
      onBytes: (bytes) => tell({ bytes }),
      onRetry: () => tell({ isBroken: true }),
    });
  }
  // The worker has its own copy of the module's state, so the page sends its setting along with
  // each save.
  setSalesNativeOplogCapability(call.isSalesNative);
  return importer.save(joinTransaction(call.port), call.user, (step) => tell({ step }));
}

addEventListener('message', async ({ data }: MessageEvent<ImporterCall>) => {
  // This only wakes the waiting transact. It sends no result, because a result would end the
  // page's call while the download still runs.
  if ('lent' in data) return lent.resolve(data.lent);
  try {
    tell({ result: await perform(data) });
  } catch (error) {
    tell({ error: failureReport(error) });
  }
});
