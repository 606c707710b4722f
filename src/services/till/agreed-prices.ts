import type { LocalDb } from '#db/types.ts';
// Who may agree a price below the list, and what they need to know for it.

import { withLocalDb } from '#db/connection.ts';
import { nowIso } from '#lib/time.ts';
import { personNameSql } from '#lib/trade/people/person-name.ts';
import { OWNER_OR_MANAGER } from '#lib/trade/people/rights.ts';
import { UserError } from '#lib/user-error.ts';
import { firstText } from '#lib/values.ts';
import { SQL_MAY_WORK } from '#services/auth/passcodes/local-users.ts';
import { verifyApproval } from '#services/auth/sign-in/approval.ts';
import type { AgreedPriceApproval, CartItem, LiveSale } from '#state/cart-types.ts';

export const DYNAMIC_PRICING_PERMISSION = ['agreed_prices', 'approve'] as const;

export const DYNAMIC_PRICE_WALK_IN_REASON = 'Choose a customer first';

export function dynamicPriceWalkInReason(customer: { id: string; is_default?: unknown } | null, sale: LiveSale) {
  const named = firstText(
    customer?.id,
    sale.checkout.customerId,
    sale.activeVisit?.customerId,
    sale.pendingOrder?.customerId,
  );
  return named && !customer?.is_default ? null : DYNAMIC_PRICE_WALK_IN_REASON;
}

/** How long somebody else's passcode holds: a sheet left open must not stay an approval for the whole day. */
export const APPROVAL_LIFE_MS = 120_000;

export const shouldSkipDynamicPriceApproval = (facts: {
  hasPermission: boolean;
  grantsKnown: boolean;
  selfIsListedApprover: boolean;
}): boolean => facts.hasPermission || (!facts.grantsKnown && facts.selfIsListedApprover);

export interface Approver {
  memberId: string;
  userId: string;
  label: string;
  role: string;
}

const APPROVERS_SQL = `
  SELECT m.id AS memberId, u.id AS userId, LOWER(TRIM(m.role)) AS role,
         COALESCE(${personNameSql('u')}, 'Manager') AS label
  FROM store_members m JOIN users u ON u.id = m.user_id AND u.is_active = 1
  WHERE m.store_id = ? AND ${OWNER_OR_MANAGER.sql('LOWER(TRIM(m.role))')} AND ${SQL_MAY_WORK}
  ORDER BY label`;

export const listApprovers = (storeId: string, db?: LocalDb): Promise<Approver[]> =>
  withLocalDb((db) => db.all<Approver>(APPROVERS_SQL, [storeId]), db);

export const approvalBy = (approverUserId: string): AgreedPriceApproval => ({ approverUserId, approvedAt: nowIso() });

const NO_APPROVER = 'Only an owner or manager can approve this price.';

/** Throws what the cashier must read when the passcode is wrong or the approver is locked out. */
export async function approveWithPasscode(storeId: string, memberId: string, passcode: string) {
  const approvers = await listApprovers(storeId);
  if (!approvers.some((approver) => approver.memberId === memberId)) throw new UserError(NO_APPROVER);
  return approvalBy(await verifyApproval({ storeId, memberId, passcode }));
}

const UNIT_COST_SQL = `
  SELECT COALESCE(s.buy_cost_cents, p.cost_cents * ?3) AS cost FROM products p
  LEFT JOIN product_uom_stacks s ON s.product_id = p.id AND s.uom_id = ?2 AND s.deleted_at IS NULL
  WHERE p.id = ?1`;

/** What one sell unit costs the outlet, by line id; null where nobody knows. */
export function loadUnitCosts(lines: readonly CartItem[], db?: LocalDb): Promise<Map<string, number | null>> {
  return withLocalDb(async (db) => {
    const costs = lines.map(async ({ id, product_id, selected_uom_id, conversion_factor }) => {
      const row = await db.first<{ cost: number | null }>(UNIT_COST_SQL, [
        product_id,
        selected_uom_id,
        conversion_factor,
      ]);
      return [id, row?.cost == null ? null : Math.round(row.cost)] as const;
    });
    return new Map(await Promise.all(costs));
  }, db);
}
