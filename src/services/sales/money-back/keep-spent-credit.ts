import { getRow } from '#db/rows.ts';
import type { Row } from '#db/schema/index.ts';
import type { LocalDb } from '#db/types.ts';
import { KEPT_FROM_VOID_NOTE } from '#lib/trade/money/ledger-notes.ts';
import { recordCreditTransaction } from '#services/customers/ledger/ledger.ts';

type Voided = Pick<Row<'transactions'>, 'id' | 'customer_id' | 'store_id' | 'visit_id'>;

/** A payment on the account, out of cash that would have gone back. Its `id` follows from the sale, so it counts once. */
export async function keepSpentCredit(db: LocalDb, sale: Voided, id: string, cents: number): Promise<void> {
  if (!sale.customer_id || cents === 0 || (await getRow('credit_transactions', id, db))) return;
  const why = { cause: 'sale_voided', notes: KEPT_FROM_VOID_NOTE, voidOf: sale.id } as const;
  const entry = { ...why, id, visitId: sale.visit_id };
  await recordCreditTransaction(sale.customer_id, sale.store_id, -cents, 'payment', entry, db);
}
