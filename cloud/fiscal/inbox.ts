/*
 * Gathers one store's open fiscal documents and a summary of their tax. inboxOf reads the
 * documents that are unstamped or wait for a reprint, newest first, and reasonOf decides which of
 * them need a person; the rest are in flight. taxPicture runs its own grouped query, which also
 * counts finished documents, so its sums cannot be derived from the two lists.
 */
import { HOUR_MS, toIso } from '#lib/time.ts';
import { returnedTaxSql } from '#lib/trade/money/refunds.ts';
import { CALLED_OFF } from '#lib/trade/orders/called-off.ts';
import { leftBehindTaxSql } from '#lib/trade/orders/short-supply.ts';
import type { Cloud } from '../core/cloud.ts';
import { type FiscalDocument, fiscalModeOf, fiscalRecord } from './documents.ts';

const OPEN_SQL = `
  SELECT f.*, iif(s.visit_id IS NULL, s.channel, 'field') AS channel
  FROM fiscal_events f LEFT JOIN sales s ON s.id = f.sale_id
  WHERE f.store_id = ? AND (f.status <> 'stamped' OR f.reprint_needed) ORDER BY f.created_at DESC`;

/** As the day close has it. */
const BOOKED_TAX = `iif(f.doc_type = 'refund', ${returnedTaxSql('t')}, t.tax_cents - ${leftBehindTaxSql('s')})`;

/**
 * A linked credit note's own tax wins over the booked figure. The join takes the return's
 * transaction where there is one, otherwise the sale's.
 */
const TAX_SQL = `
  SELECT f.doc_type, f.status, sum(coalesce(note.tax_cents, ${BOOKED_TAX})) AS cents
  FROM fiscal_events f JOIN sales s ON s.id = f.sale_id
  JOIN transactions t ON t.id = coalesce(f.return_id, f.sale_id) AND NOT ${CALLED_OFF.sql('t.payment_status')}
  LEFT JOIN credit_notes note ON note.id = f.credit_note_id
  WHERE f.store_id = ? GROUP BY 1, 2`;

/** The tax of all that was sold while E-VAT was on. */
function taxPicture(cloud: Cloud, storeId: string) {
  const books: Record<string, number> = {};
  let stamped_cents = 0;
  const sums = cloud.db.all<{ doc_type: string; status: string; cents: number }>(TAX_SQL, storeId);
  for (const { doc_type, status, cents } of sums) {
    books[doc_type] = (books[doc_type] ?? 0) + cents;
    // Refunds and credit notes count against the stamped sum. With sales of 1500, of which 1000
    // are stamped, and a stamped refund of 300, net is 1200, stamped 700 and unstamped 500.
    if (status === 'stamped') stamped_cents += doc_type === 'sale' ? cents : -cents;
  }
  const { sale = 0, refund = 0, credit_note = 0 } = books;
  const net = sale - refund - credit_note;
  return {
    collected_cents: sale,
    refunds_cents: refund,
    credit_notes_cents: credit_note,
    net_collected_cents: net,
    stamped_cents,
    unstamped_cents: Math.max(0, net - stamped_cents),
  };
}

/**
 * Stamped means reprint here, because OPEN_SQL lets a stamped document through only when its
 * reprint flag is set.
 */
function reasonOf({ status, updated_at }: FiscalDocument, staleBefore: string): string | null {
  if (status === 'stamped') return 'reprint_needed';
  if (status === 'failed' || status === 'callback_needed') return status;
  return updated_at < staleBefore ? 'stale' : null;
}

export function inboxOf(cloud: Cloud, storeId: string, staleHours: number) {
  const staleBefore = toIso(cloud.now() - staleHours * HOUR_MS);
  const open = cloud.db
    .all<FiscalDocument>(OPEN_SQL, storeId)
    .map((document) => ({ ...fiscalRecord(document), needs_you_reason: reasonOf(document, staleBefore) }));
  const mode = fiscalModeOf(cloud, storeId);
  return {
    mode,
    enabled: mode !== null,
    needs_you: open.filter((document) => document.needs_you_reason),
    in_flight: open.filter((document) => !document.needs_you_reason),
    tax_picture: taxPicture(cloud, storeId),
  };
}
