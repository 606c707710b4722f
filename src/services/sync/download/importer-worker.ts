/*
 * Runs the importer in a worker and answers each message with reports: progress first, then one
 * result or error. A call with a url receives, any other saves through its port. One importer
 * serves both, since save needs the snapshot that receive kept.
 */
import '../../../../public/stand-ins.js';
import { joinTransaction } from '#db/guest.ts';
import { reportOf } from '#lib/attempt.ts';
import { setSalesNativeOplogCapability } from '#services/sales/sync-capabilities.ts';
import type { ImporterCall, ImporterReport } from './importer-messages.ts';
import { importerOver } from './receive-and-save.ts';

const importer = importerOver((url, init) => fetch(url, init));
const tell = (report: ImporterReport) => postMessage(report);

function perform(call: ImporterCall): Promise<unknown> {
  if ('url' in call) return importer.receive(call.url, call.headers, { onBytes: (bytes) => tell({ bytes }) });
  // A worker loads its own instances of modules, so the page has to send this setting along.
  setSalesNativeOplogCapability(call.isSalesNative);
  return importer.save(joinTransaction(call.port), call.user, (step) => tell({ step }));
}

addEventListener('message', async ({ data }: MessageEvent<ImporterCall>) => {
  try {
    tell({ result: await perform(data) });
  } catch (error) {
    tell({ error: reportOf(error) });
  }
});
