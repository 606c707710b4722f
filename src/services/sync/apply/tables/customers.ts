// A balance moves only with ledger rows. The figure in the cloud's customer row is not taken: the rows behind it
// come through the feed as well, before or after it, and would count twice.

import { creditRowBalanceAmount } from '#lib/trade/money/ledger-rows.ts';
import type { JsonRecord } from '#lib/values.ts';
import { readEarlyBalances } from '#services/customers/ledger/ledger.ts';
import { type Applier, type ApplyContext, markDeleted, mirror } from '../applier.ts';
import { applyMappedRows } from '../mapped-row.ts';
import { textOf, valuesOf } from '../stored-rows.ts';

export const ledgerEffect = (entry: JsonRecord | undefined): number =>
  entry?.deleted_at ? 0 : creditRowBalanceAmount(entry);

const customers = mirror('customers', {
  // An upload's answer may be ahead of the feed. An edit of the older row would undo what came in between.
  ageColumn: 'version',
  async write(rows, { db, now }) {
    const early = await readEarlyBalances(valuesOf(rows, 'id'), db);
    const credit_balance_cents = (customer: JsonRecord) => early.get(textOf(customer.id)) ?? 0;
    const mapping = { from: { credit_balance_cents }, skipOnUpdate: ['credit_balance_cents'] } as const;
    await applyMappedRows(db, 'customers', rows, mapping, now);
  },
  remove: markDeleted('customers', { switchOff: true }),
});

/** Profiles and their contacts may come in one list. */
async function writeProfiles(rows: readonly JsonRecord[], { db, now }: ApplyContext): Promise<void> {
  const named = rows.filter((row) => row.id);
  const byTable = Map.groupBy(named, (row) =>
    row.business_profile_id ? ('customer_profile_contacts' as const) : ('customer_profiles' as const),
  );
  for (const [table, ofTable] of byTable) await applyMappedRows(db, table, ofTable, {}, now);
}

export const CUSTOMER_APPLIERS: Applier[] = [
  mirror('institutions'),
  mirror('institution_outlet_terms'),
  mirror('departments'),
  mirror('customer_profiles', {
    touches: ['customer_profile_contacts'],
    ageColumn: 'version',
    write: writeProfiles,
  }),
  mirror('customer_profile_contacts', { ageColumn: 'version' }),
  customers,
  mirror('customer_service_covers', { parent: { table: 'customers', column: 'customer_id' } }),
  mirror('partners'),
  mirror('partner_members'),
  mirror('partner_outlets'),
];
