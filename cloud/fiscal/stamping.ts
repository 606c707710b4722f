// The simulator, which stands in for the tax authority.

import { clearInterval, setInterval } from 'node:timers';
import { attemptSync } from '#lib/attempt.ts';
import { MINUTE_MS, parseTimeMs, toIso } from '#lib/time.ts';
import { simulatorSeedOf, synthesizeSimulatorEvatFields } from '#lib/trade/money/simulator-stamp.ts';
import type { Cloud } from '../core/cloud.ts';
import { pick } from '../core/input.ts';
import { save } from '../core/rows.ts';
import type { Patch } from '../core/tables.ts';
import { type FiscalDocument, fiscalRecord } from './documents.ts';

const ROUND_MS = 200;

/** By then the customer has left with a slip that says "pending". */
const LATE_AFTER_MS = 5 * MINUTE_MS;

const ANNOUNCED = ['id', 'store_id', 'sale_id', 'status', 'doc_type', 'mode', 'reprint_needed'];

/** Documents are not in the feed, so the outlet's devices are told here. */
export function changeDocument(cloud: Cloud, { id }: FiscalDocument, patch: Patch<'fiscal_events'>): FiscalDocument {
  const document = save(cloud, 'fiscal_events', { ...patch, id });
  const payload = pick(fiscalRecord(document), ANNOUNCED);
  cloud.announce({ audience: document.store_id, event: 'fiscal:update', payload });
  return document;
}

function isLate(cloud: Cloud, { doc_type, sale_id }: FiscalDocument): boolean {
  const soldMs = parseTimeMs(cloud.db.get('transactions', sale_id)?.created_at);
  return doc_type === 'sale' && soldMs !== null && cloud.now() - soldMs > LATE_AFTER_MS;
}

export function stamp(cloud: Cloud, document: FiscalDocument, reprint_needed = isLate(cloud, document)) {
  return changeDocument(cloud, document, {
    status: 'stamped',
    ...synthesizeSimulatorEvatFields(simulatorSeedOf(document)),
    stamped_at: cloud.nowIso(),
    last_error: null,
    reprint_needed,
  });
}

const TROUBLES = {
  failed: 'The tax authority refused this document.',
  callback_needed: 'The tax authority took this document, but its answer was lost.',
};

export function settleDueDocuments(cloud: Cloud): void {
  const { fiscal_outcome: outcome, fiscal_delay_ms } = cloud.settings;
  const due = cloud.db.all<FiscalDocument>(
    "SELECT * FROM fiscal_events WHERE status = 'queued' AND updated_at <= ?",
    toIso(cloud.now() - fiscal_delay_ms),
  );
  if (due.length === 0) return;
  cloud.write(() => {
    for (const document of due) {
      if (outcome === 'stamped') stamp(cloud, document);
      else if (outcome === 'reprint_needed') stamp(cloud, document, true);
      else changeDocument(cloud, document, { status: outcome, last_error: TROUBLES[outcome] });
    }
  });
}

/** In rounds rather than by a timer for each, so that the queue outlives a restart. Returns what stops it. */
export function startStamping(cloud: Cloud): () => void {
  const rounds = setInterval(() => attemptSync('[cloud] Stamping failed:', () => settleDueDocuments(cloud)), ROUND_MS);
  rounds.unref();
  return () => clearInterval(rounds);
}
