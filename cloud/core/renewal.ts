// Brings a file of an earlier version up to date: columns that it has only now been given, and ids that are written otherwise.
import { CONFIRM_CARD_PAYMENTS, ledgerFactsFromNotes, outcomeFromNotes } from '#lib/trade/money/facts-from-notes.ts';
import type { JsonRecord } from '#lib/values.ts';

interface Opened {
  all<T>(sql: string): T[];
  run(sql: string, ...params: (string | null)[]): void;
}

function fillLedger(db: Opened): void {
  for (const entry of db.all<JsonRecord & { id: string }>('SELECT * FROM credit_transactions')) {
    const { tender, cause, request_key } = ledgerFactsFromNotes(entry);
    const sql = 'UPDATE credit_transactions SET tender = ?, cause = ?, request_key = ? WHERE id = ?';
    if (tender || cause || request_key) db.run(sql, tender, cause, request_key, entry.id);
  }
  db.run(CONFIRM_CARD_PAYMENTS);
}

function fillOutcomes(db: Opened): void {
  const calledOff = db.all<JsonRecord & { id: string; lifecycle: string | null }>(
    `SELECT t.*, (SELECT lifecycle_status FROM sales WHERE id = t.id) AS lifecycle FROM transactions t
     WHERE payment_status = 'cancelled'`,
  );
  for (const { lifecycle, ...sale } of calledOff)
    db.run('UPDATE transactions SET outcome = ? WHERE id = ?', outcomeFromNotes(sale, lifecycle), sale.id);
}

const USED_CHARGES = `UPDATE charges SET used = 1
  WHERE EXISTS (SELECT 1 FROM transactions sale WHERE sale.payment_ref = charges.id AND sale.store_id = charges.store_id)`;

const FILLS: Record<string, (db: Opened) => void> = {
  'credit_transactions.cause': fillLedger,
  'transactions.outcome': fillOutcomes,
  'charges.used': (db) => db.run(USED_CHARGES),
};

/** They stood there without the name of their table. What replaced them has kept its row. */
const NAME_MERGED_IDS = `UPDATE OR IGNORE merged_ids SET id = CASE
    WHEN winner_id IN (SELECT id FROM customers) THEN 'customers:'
    WHEN winner_id IN (SELECT id FROM product_categories) THEN 'product_categories:'
    ELSE 'global_units:' END || id
  WHERE instr(id, ':') = 0`;

export function renewData(db: Opened, added: readonly string[]): void {
  for (const column of added) FILLS[column]?.(db);
  db.run(NAME_MERGED_IDS);
}
