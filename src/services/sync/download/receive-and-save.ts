// The importer's work, wherever it runs.
import { isRecord, type JsonRecord } from '#lib/values.ts';
import type { Fetch } from '#services/cloud/transport.ts';
import { importStoreSnapshot } from './import/import-snapshot.ts';
import type { SnapshotImporter } from './importer.ts';
import { receiveWith } from './receive-json.ts';
import { LONG_LISTS, normalizeBootstrapData, withoutRows } from './snapshot.ts';

/**
 * Keeps the received snapshot between receive and save, so the caller gets the answer without its
 * rows and save needs no data passed in. A new record replaces the one before it.
 */
export function importerOver(fetch: Fetch): SnapshotImporter {
  const receive = receiveWith(fetch, LONG_LISTS);
  let snapshot: JsonRecord = {};
  return {
    async receive(url, headers, options) {
      const answer = await receive(url, headers, options);
      // An answer that is no record goes back as it came and leaves the kept snapshot alone.
      if (!isRecord(answer.json)) return answer;
      snapshot = answer.json;
      return { ...answer, json: withoutRows(snapshot) };
    },
    async save(db, user, onStep) {
      const data = normalizeBootstrapData(snapshot);
      if (!data) throw new Error('No snapshot was received');
      await importStoreSnapshot(db, data, user, onStep);
    },
    end() {
      // Drops the reference, so that the memory can be reclaimed.
      snapshot = {};
    },
  };
}
