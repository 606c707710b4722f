// Money taken on a customer's account during a visit, as the report of it lists it.
import { wholeCents } from '#lib/money.ts';
import { VISIT_TENDERS, type VisitTender } from '#lib/trade/field/visit-tenders.ts';
import { firstText, type JsonRecord, statusWord } from '#lib/values.ts';

export const VISIT_COLLECTIONS_COPY = {
  title: 'Visit collections',
  hint: 'Cash, cheque, and MoMo taken on a Field visit. Not Outstanding or Debtors. Duty uses Start day / End day.',
};

export const VISIT_TENDER_LABELS: Record<VisitTender, string> = { cash: 'Cash', cheque: 'Cheque', momo: 'MoMo' };

/** By the report's word, or the ledger's. */
const TENDERS = new Map<string, VisitTender>([
  ...Object.values(VISIT_TENDERS).map((tender) => [tender, tender] as const),
  ...Object.entries(VISIT_TENDERS),
]);

/**
 * Turns a loose report row into one with fixed fields. Missing names become empty text, and a
 * tender or cheque status that is not known becomes null instead of a guess. The tender is looked
 * for under tender first, then under type.
 */
export function toVisitCollectionRow(row: JsonRecord) {
  // Both also make up the id of a row without a collection_id: visit v1 at 2026-03-05T09:00
  // becomes "v1:2026-03-05T09:00", and a blank part drops out with its colon.
  const [visit_id, recorded_at] = [firstText(row.visit_id), firstText(row.recorded_at) ?? ''];
  return {
    id: firstText(row.collection_id) ?? [visit_id, recorded_at].filter(Boolean).join(':'),
    visit_id,
    customer_name: firstText(row.customer_name) ?? '',
    agent_name: firstText(row.agent_name) ?? '',
    amount_cents: wholeCents(row.amount_cents),
    tender: TENDERS.get(statusWord(row.tender)) ?? TENDERS.get(statusWord(row.type)) ?? null,
    cheque_status: ['pending', 'cleared', 'bounced'].find((word) => word === statusWord(row.cheque_status)) ?? null,
    recorded_at,
    store_id: firstText(row.store_id),
    store_name: firstText(row.store_name) ?? '',
    business_date: firstText(row.business_date) ?? '',
  };
}

/**
 * Follows the mapper, so a field added there is in the type at once.
 */
export type VisitCollectionRow = ReturnType<typeof toVisitCollectionRow>;
