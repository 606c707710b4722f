// A business customer may have a credit limit. The outlet chooses whether going over it warns or blocks.
import { withLocalDb } from '#db/connection.ts';
import { getRow } from '#db/rows.ts';
import type { LocalDb } from '#db/types.ts';
import { attempt } from '#lib/attempt.ts';
import { RUNS_OUTLET } from '#lib/trade/rights.ts';
import { asRecord, firstNumber, isFlagOn } from '#lib/values.ts';
import { selectOutboxRows } from '#services/outbox/queries.ts';
import { SQL_WAITING } from '#services/outbox/rules.ts';
import type { Customer } from '../types.ts';

export type CreditLimitVerdict =
  { action: 'allow' } | { action: 'warn' | 'block'; projectedDue: number; limitCents: number };

interface CreditStanding {
  isBusiness: boolean | number | null;
  balanceCents: number | null;
  limitCents?: number | null;
  block?: boolean | number | null;
}

export function evaluateBusinessCreditLimit(input: CreditStanding & { deltaCents: number }): CreditLimitVerdict {
  const delta = firstNumber(input.deltaCents) ?? 0;
  const limitCents = firstNumber(input.limitCents);
  if (!input.isBusiness || delta <= 0 || limitCents === null) return { action: 'allow' };
  const projectedDue = Math.max(0, (firstNumber(input.balanceCents) ?? 0) + delta);
  if (projectedDue <= limitCents) return { action: 'allow' };
  return { action: isFlagOn(input.block) ? 'block' : 'warn', projectedDue, limitCents };
}

/** The cloud makes a business's profile, so until it has heard of the business the terms stand only in the outbox. */
export async function readBusinessProfile({ id, profile_id }: Pick<Customer, 'id' | 'profile_id'>, db?: LocalDb) {
  const unsent = await selectOutboxRows(`entity_type = 'customers' AND entity_id = ? AND ${SQL_WAITING}`, [id], db);
  const profile = profile_id ? await getRow('customer_profiles', profile_id, db) : null;
  return asRecord(Object.assign({}, profile, ...unsent.map(({ payload }) => asRecord(payload))));
}

async function readStanding(customerId: string, storeId: string, db: LocalDb): Promise<CreditStanding | null> {
  const customer = await getRow('customers', customerId, db);
  if (!customer) return null;
  const profile = await readBusinessProfile(customer, db);
  return {
    isBusiness: [customer.party_type, profile.kind].includes('business'),
    balanceCents: customer.credit_balance_cents,
    limitCents: firstNumber(profile.credit_limit_cents),
    block: (await getRow('store_settings', storeId, db))?.block_business_credit_limit ?? null,
  };
}

/** Whether `deltaCents` more may go on the customer's account. A limit that can't be read stops no sale. */
export async function businessCreditVerdict(
  customerId: string,
  storeId: string,
  deltaCents: number,
  db?: LocalDb,
): Promise<CreditLimitVerdict> {
  const standing = await attempt('[customerService] Credit limit could not be read:', () =>
    withLocalDb((db) => readStanding(customerId, storeId, db), db),
  );
  return standing ? evaluateBusinessCreditLimit({ ...standing, deltaCents }) : { action: 'allow' };
}

export const canManageBusinessCredit = (role: string | null | undefined, allowed: boolean): boolean =>
  allowed && RUNS_OUTLET.includes(role);
