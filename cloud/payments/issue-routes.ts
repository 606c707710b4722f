// Payments that somebody must look at: those that came in twice, and goods on the account of nobody whom the outlet knows.
import { formatCurrency } from '#lib/money.ts';
import { moreThanOwed } from '#lib/trade/money/account-balance.ts';
import { rungUpBySql } from '#lib/trade/people/rung-up-by.ts';
import { clamp, type JsonRecord } from '#lib/values.ts';
import { described } from '../core/call.ts';
import type { Cloud } from '../core/cloud.ts';
import { requireText } from '../core/input.ts';
import { found } from '../core/refusal.ts';
import { save } from '../core/rows.ts';
import { atOutlet } from '../members/entries.ts';
import { displayName, senderSql } from '../members/members.ts';
import { sentBackCents } from '../sales/provider-refunds.ts';
import { issueCalls } from './calls.ts';

/**
 * The same right covers reading the list and resolving an entry of it.
 */
const RIGHT = 'payments:refund';

/**
 * The two sums serve to word the summary and are dropped from the answer. The other columns that
 * the query selects pass through untyped.
 */
interface Issue extends JsonRecord {
  sale_id: string | null;
  credited_cents: number;
  over_cents: number;
}

/** A till chooses the id of a sale, and could take that of a charge whose issue was resolved long ago. */
const OF_SALE = 'sale:';

/**
 * No state is stored: an issue is resolved once a row of issue_resolutions bears its id. For the
 * debtor abc that row must be called sale:abc, prefix included, or the issue stays open. The inner
 * join leaves out a debtor whose sale has no row in sales.
 */
const UNKNOWN_DEBTORS = `SELECT '${OF_SALE}' || debt.id AS id, 'unknown_customer' AS kind, debt.id AS sale_id, NULL AS payment_ref,
    sale.total_cents AS amount_cents, iif(closed.id IS NULL, 'open', 'resolved') AS state, debt.created_at,
    NULL AS customer_name, ${rungUpBySql('sale')} AS cashier_id, ${senderSql('transactions', 'sale.id', rungUpBySql('sale'))} AS sender
  FROM unknown_debtors debt JOIN sales sale ON sale.id = debt.id
    LEFT JOIN issue_resolutions closed ON closed.id = '${OF_SALE}' || debt.id
  WHERE debt.store_id = ? AND state = ? ORDER BY debt.created_at DESC LIMIT 100`;

/** Their customer may never have been there. */
const unknownDebtors = (cloud: Cloud, storeId: string, state: string): JsonRecord[] =>
  cloud.db
    .all<JsonRecord & { cashier_id: string | null; sender: string }>(UNKNOWN_DEBTORS, storeId, state)
    .map(({ cashier_id, sender, ...issue }) => ({
      ...issue,
      summary: `${displayName(cloud, cashier_id)} sold this on the account of a customer who never arrived${sender}. It counts as cash.`,
    }));

export const issueRoutes = described(issueCalls, {
  'GET /stores/:storeId/commerce/reconciliation-issues': atOutlet(RIGHT, (call) => {
    const { id: storeId, currency_code } = call.actor.store;
    // Both queries compare this with the state they work out, so a word other than open or
    // resolved matches no row.
    const state = call.query.state ?? 'open';
    // A flagged charge may have no sale and name no customer, hence the left joins. The customer
    // of the charge itself goes before that of its sale.
    const issues = call.cloud.db.all<Issue>(
      `SELECT charge.id, 'double_payment' AS kind, charge.sale_id, charge.id AS payment_ref, charge.amount_cents,
         charge.credited_cents, charge.over_cents, iif(closed.id IS NULL, 'open', 'resolved') AS state, charge.created_at,
         customer.name AS customer_name
       FROM charges charge LEFT JOIN issue_resolutions closed ON closed.id = charge.id
       LEFT JOIN sales sale ON sale.id = charge.sale_id
       LEFT JOIN customers customer ON customer.id = COALESCE(charge.customer_id, sale.customer_id)
       WHERE charge.store_id = ? AND charge.flagged AND state = ? ORDER BY charge.created_at DESC LIMIT 100`,
      storeId,
      state,
    );
    const paid = issues.map(({ credited_cents: cents, over_cents, ...issue }) => {
      // What was sent back is asked for by sale, while the credit belongs to this one charge. With
      // 500 credited and 800 sent back, 500 is told, so the sentence never speaks of more than the
      // credit.
      const backCents = clamp(sentBackCents(call.cloud, issue.sale_id), 0, cents);
      // Whoever reads it gives so much back.
      const over = over_cents > 0 ? `${formatCurrency(over_cents, currency_code)} more` : 'more';
      // Money that was credited is described against what went back since. Without a credit the
      // summary names the surplus, or says just "more" where over_cents is not above zero.
      const summary =
        cents > 0 ? moreThanOwed(cents, currency_code, backCents) : `The customer paid ${over} than was due.`;
      return { ...issue, summary };
    });
    // Each list is newest first and holds up to 100 entries. They are joined end to end, not
    // sorted together by date.
    return { issues: [...unknownDebtors(call.cloud, storeId, state), ...paid] };
  }),

  'POST /stores/:storeId/commerce/reconciliation-issues/:issueId/resolve': atOutlet(RIGHT, (call) => {
    const { cloud, body, params } = call;
    const { store, userId } = call.actor;
    const { issueId: id = '' } = params;
    // The prefix decides the table: sale:abc is the unknown debtor abc, while a plain abc is a
    // charge.
    const saleId = id.startsWith(OF_SALE) ? id.slice(OF_SALE.length) : null;
    const place = { id: saleId ?? id, store_id: store.id };
    // The outlet's id is part of the search, so an issue of another outlet is not found. Neither
    // is a charge that was never flagged.
    const isKnown = saleId
      ? cloud.db.find('unknown_debtors', place)
      : cloud.db.find('charges', { ...place, flagged: 1 });
    found(isKnown, 'Issue');
    const idempotency_key = requireText(body, 'idempotencyKey');
    // The resolution is kept under the id as it was sent, prefix included, since the list joins on
    // that. The first one stands: a repeat with its key succeeds without writing, and another key
    // is told no in an ordinary answer.
    const known = cloud.db.get('issue_resolutions', id);
    if (known?.idempotency_key === idempotency_key) return { ok: true, idempotent: true };
    if (known) return { ok: false, reason: 'Somebody has resolved this issue already.' };
    // Its customer is no longer waited for.
    if (saleId) save(cloud, 'sale_tenders', { id: saleId, debts_due_at: null, account_cents: 0 });
    save(cloud, 'issue_resolutions', { id, idempotency_key, user_id: userId, reason: requireText(body, 'reason', 5) });
    return { ok: true, idempotent: false };
  }),
});
