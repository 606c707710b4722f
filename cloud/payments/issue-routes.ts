// Payments that somebody must look at: for now, those that came in twice.
import { moreThanOwed } from '#lib/trade/money/account-balance.ts';
import { clamp, type JsonRecord } from '#lib/values.ts';
import { described } from '../core/call.ts';
import { requireText } from '../core/input.ts';
import { found } from '../core/refusal.ts';
import { save } from '../core/rows.ts';
import { atOutlet } from '../members/entries.ts';
import { sentBackCents } from '../sales/provider-refunds.ts';
import { issueCalls } from './calls.ts';

const RIGHT = 'payments:refund';

interface Issue extends JsonRecord {
  sale_id: string | null;
  credited_cents: number;
}

export const issueRoutes = described(issueCalls, {
  'GET /stores/:storeId/commerce/reconciliation-issues': atOutlet(RIGHT, (call) => {
    const { id: storeId, currency_code } = call.actor.store;
    const issues = call.cloud.db.all<Issue>(
      `SELECT charge.id, 'double_payment' AS kind, charge.sale_id, charge.id AS payment_ref, charge.amount_cents,
         charge.credited_cents, iif(closed.id IS NULL, 'open', 'resolved') AS state, charge.created_at,
         customer.name AS customer_name
       FROM charges charge LEFT JOIN issue_resolutions closed ON closed.id = charge.id
       LEFT JOIN sales sale ON sale.id = charge.sale_id
       LEFT JOIN customers customer ON customer.id = COALESCE(charge.customer_id, sale.customer_id)
       WHERE charge.store_id = ? AND charge.flagged AND state = ? ORDER BY charge.created_at DESC LIMIT 100`,
      storeId,
      call.query.state ?? 'open',
    );
    return {
      issues: issues.map(({ credited_cents: cents, ...issue }) => {
        const backCents = clamp(sentBackCents(call.cloud, issue.sale_id), 0, cents);
        const summary =
          cents > 0 ? moreThanOwed(cents, currency_code, backCents) : 'The customer paid more than was due.';
        return { ...issue, summary };
      }),
    };
  }),

  'POST /stores/:storeId/commerce/reconciliation-issues/:issueId/resolve': atOutlet(RIGHT, (call) => {
    const { cloud, body, params } = call;
    const { store, userId } = call.actor;
    const { id } = found(cloud.db.find('charges', { id: params.issueId, store_id: store.id, flagged: 1 }), 'Issue');
    const idempotency_key = requireText(body, 'idempotencyKey');
    const known = cloud.db.get('issue_resolutions', id);
    if (known?.idempotency_key === idempotency_key) return { ok: true, idempotent: true };
    if (known) return { ok: false, reason: 'Somebody has resolved this issue already.' };
    save(cloud, 'issue_resolutions', { id, idempotency_key, user_id: userId, reason: requireText(body, 'reason', 5) });
    return { ok: true, idempotent: false };
  }),
});
