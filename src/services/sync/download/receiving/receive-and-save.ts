// The importer's work, wherever it runs.
import { UserError } from '#lib/user-error.ts';
import { isRecord, type JsonRecord } from '#lib/values.ts';
import type { Fetch } from '#services/cloud/transport.ts';
import { EarlySales } from '../import/early-sales.ts';
import { importStoreSnapshot } from '../import/import-snapshot.ts';
import type { SnapshotImporter } from '../worker/importer.ts';
import { receiveWith } from './receive-json.ts';
import { LONG_LISTS, normalizeBootstrapData, withoutRows } from './snapshot.ts';

export function importerOver(fetch: Fetch): SnapshotImporter {
  const receive = receiveWith(fetch, LONG_LISTS);
  let snapshot: JsonRecord = {};
  let sales: EarlySales | undefined;
  return {
    async receive(url, headers, { early, kept, ...options }) {
      // Kept outside the call because `save` hands the same object to the import later; undefined
      // when the caller gave no `early`.
      sales = early && new EarlySales(early);
      const answer = await receive(url, headers, { ...options, rows: sales });
      // Awaited before the answer is handed on, so a failure there rejects the receiving and not
      // the later `save`.
      await sales?.end();
      if (!isRecord(answer.json)) return answer;
      // The whole reply stays in this closure for `save`, while the caller gets a copy without the
      // long lists. A `save` before this line ran finds an empty object, hence no outlet, and
      // throws.
      snapshot = answer.json;
      return { ...answer, json: withoutRows(snapshot, kept) };
    },
    async save(db, user, onStep) {
      const data = normalizeBootstrapData(snapshot);
      if (!data) throw new UserError('The outlet did not arrive. Please try again.');
      await importStoreSnapshot(db, data, user, onStep, sales);
    },
    end() {
      snapshot = {};
    },
  };
}
