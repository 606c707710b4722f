import { asRecord, firstText } from '#lib/values.ts';

function nestedVisitId(value: unknown, levelsBelow = 2): string | null {
  const { visit_id, source } = asRecord(value);
  return firstText(visit_id) ?? (source && levelsBelow > 0 ? nestedVisitId(source, levelsBelow - 1) : null);
}

/** The field visit of a sale, transaction or ledger row, wherever its writer put it. */
export const visitIdFromLedgerRow = (row: {
  visit_id?: unknown;
  visitId?: unknown;
  metadata?: unknown;
  source?: unknown;
}): string | null => firstText(row.visit_id, row.visitId) ?? nestedVisitId(row.metadata) ?? nestedVisitId(row.source);
