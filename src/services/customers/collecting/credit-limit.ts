// Asked before anything makes a business customer's account grow.
import { withLocalDb } from '#db/connection.ts';
import { getRow } from '#db/rows.ts';
import type { LocalDb } from '#db/types.ts';
import { attempt } from '#lib/attempt.ts';
import { formatCurrency } from '#lib/money.ts';
import {
  type CreditLimitVerdict,
  type CreditStanding,
  evaluateBusinessCreditLimit,
} from '#lib/trade/money/credit-limit.ts';
import { RUNS_OUTLET } from '#lib/trade/people/rights.ts';
import { asRecord, firstNumber } from '#lib/values.ts';
import { acknowledge, confirm } from '#platform/alerts.ts';
import { selectOutboxRows } from '#services/outbox/queries.ts';
import { SQL_WAITING } from '#services/outbox/rules.ts';
import type { Customer } from '../types.ts';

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
  bookedCents = 0,
): Promise<CreditLimitVerdict> {
  const standing = await attempt('[customerService] Credit limit could not be read:', () =>
    withLocalDb((db) => readStanding(customerId, storeId, db), db),
  );
  if (!standing) return { action: 'allow' };
  const balanceCents = (standing.balanceCents ?? 0) - bookedCents;
  return evaluateBusinessCreditLimit({ ...standing, balanceCents, deltaCents });
}

interface Account {
  customerId: string;
  storeId: string;
  currency: string;
}

/**
 * Whether the customer may owe `cents` more. Where the outlet only warns, whoever is at the device decides. `bookedCents` of
 * that stand on the account already, as of an order that was to be paid at the door.
 */
export async function withinCreditLimit(
  { customerId, storeId, currency }: Account,
  cents: number,
  { bookedCents = 0, confirmText = 'Charge anyway' } = {},
): Promise<boolean> {
  const customer = await getRow('customers', customerId);
  const verdict = await businessCreditVerdict(customerId, storeId, cents, undefined, bookedCents);
  if (verdict.action === 'allow') return true;
  const [due, limit] = [verdict.projectedDue, verdict.limitCents].map((sum) => formatCurrency(sum, currency));
  const message = `${customer?.name} would owe ${due}. Their credit limit is ${limit}.`;
  if (verdict.action === 'warn') return confirm('Over the credit limit', message, { confirmText });
  await acknowledge('Credit limit reached', `${message} Take a payment or choose another method.`);
  return false;
}

export const canManageBusinessCredit = (role: string | null | undefined, allowed: boolean): boolean =>
  allowed && RUNS_OUTLET.includes(role);
