// A business customer may have a credit limit. The outlet chooses whether going over it warns or blocks.
import { withLocalDb } from '#db/connection.ts';
import type { LocalDb } from '#db/types.ts';
import { attempt } from '#lib/attempt.ts';
import { dollarsToCents } from '#lib/money.ts';
import { firstNumber, isFlagOn, statusWord } from '#lib/values.ts';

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

/** Whether `deltaCents` more may go on the customer's account. A limit that can't be read stops no sale. */
export async function businessCreditVerdict(
  customerId: string,
  storeId: string,
  deltaCents: number,
  db?: LocalDb,
): Promise<CreditLimitVerdict> {
  const sql = `SELECT 'business' IN (c.party_type, p.kind) AS isBusiness, c.credit_balance_cents AS balanceCents,
      p.credit_limit_cents AS limitCents,
      (SELECT block_business_credit_limit FROM store_settings WHERE store_id = ?) AS block
    FROM customers c LEFT JOIN customer_profiles p ON p.id = c.profile_id WHERE c.id = ?`;
  const standing = await attempt('[customerService] Credit limit could not be read:', () =>
    withLocalDb((db) => db.first<CreditStanding>(sql, [storeId, customerId]), db),
  );
  return standing ? evaluateBusinessCreditLimit({ ...standing, deltaCents }) : { action: 'allow' };
}

export const canManageBusinessCredit = (role: string | null | undefined, allowed: boolean): boolean =>
  allowed && ['owner', 'admin', 'manager', 'merchant_admin'].includes(statusWord(role));

/** Typed in major units, returned in cents. Null is no limit. */
export function parseCreditLimitInput(text: string): number | null {
  const major = Number(text.replace(/[^\d.]/g, ''));
  return text.trim() && Number.isFinite(major) ? dollarsToCents(major) : null;
}

export function parseTermsDaysInput(text: string): number | null {
  const days = Number(text.replace(/\D/g, ''));
  return text.trim() && Number.isFinite(days) ? days : null;
}
