import { METHOD_NAMES, methodsOffered, methodsWhere, type PaymentMethodId } from '#lib/trade/money/payment-methods.ts';
import { asRecord, firstText } from '#lib/values.ts';
import { described } from '../core/call.ts';
import type { Cloud } from '../core/cloud.ts';
import { conflict, found } from '../core/refusal.ts';
import { save } from '../core/rows.ts';
import { openOrder } from '../customers/open-orders.ts';
import { ANY_MEMBER, atOutlet } from '../members/entries.ts';
import { isCalledOff, refreshSale } from '../sales/sale-state.ts';
import { paymentCalls } from './calls.ts';

const POLICY: Record<'defaults' | 'global_enabled' | 'ledger_enabled', string[]> = {
  defaults: ['cash'],
  global_enabled: methodsOffered('till'),
  ledger_enabled: methodsOffered('account'),
};

const DESCRIPTIONS: Partial<Record<PaymentMethodId, string>> = {
  card: 'Debit or credit card',
  mobile_money: "Paid from the customer's wallet",
};

const PROVIDER_METHODS = methodsWhere(({ through }) => through === 'provider').map((id) => ({
  id,
  name: METHOD_NAMES[id],
  description: DESCRIPTIONS[id] ?? '',
}));

const chosenFrom = (offered: string[], choice: unknown): string[] | null =>
  Array.isArray(choice) ? choice.filter((id) => offered.includes(id)) : null;

export function tendersOf(cloud: Cloud, storeId: string) {
  const stored = cloud.db.get('store_settings', storeId)?.pos_payment_methods;
  const choice = asRecord(stored);
  const tenders = chosenFrom(POLICY.global_enabled, choice.methods);
  return {
    global: POLICY,
    effective: tenders?.length ? tenders : POLICY.defaults,
    ledger_enabled: chosenFrom(POLICY.ledger_enabled, choice.ledger_enabled) ?? POLICY.ledger_enabled,
    store: stored ? choice : null,
  };
}

export const paymentRoutes = described(paymentCalls, {
  'GET /payments/methods': atOutlet(ANY_MEMBER, (call) => {
    const { effective: allowed, ledger_enabled } = tendersOf(call.cloud, call.actor.store.id);
    return {
      methods: PROVIDER_METHODS.map((method) => ({ ...method, enabled: allowed.includes(method.id) })),
      pos_payment_policy: POLICY,
      allowed_methods: allowed,
      ledger_enabled,
    };
  }),

  'POST /payments/sales/:saleId/settle-cash': atOutlet('payments:process', (call) => {
    const { cloud, params, body } = call;
    const { store } = call.actor;
    const sale = found(cloud.db.find('sales', { id: params.saleId, store_id: store.id }), 'Sale');
    const { id } = sale;
    if (isCalledOff(sale)) throw conflict('This sale was cancelled.', 'SALE_CANCELLED');
    if (sale.buyer_payment_status === 'paid' && sale.payment_method !== 'cash')
      throw conflict('This sale is paid already.', 'SALE_ALREADY_PAID');
    if (sale.payment_method === 'on_account' || openOrder(cloud, sale).isOnAccount)
      throw conflict("This sale stands on its customer's account. Record the payment there.", 'SALE_ON_ACCOUNT');
    save(cloud, 'transactions', { id, payment_method: 'cash', payment_ref: firstText(body.payment_ref) ?? undefined });
    save(cloud, 'sales', { id, payment_method: 'cash' });
    const tillStatus = cloud.db.get('sale_tenders', id)?.till_status ?? 'pending';
    save(cloud, 'sale_tenders', { id, settled: true, till_status: tillStatus });
    refreshSale(cloud, id);
    return { success: true };
  }),
});
