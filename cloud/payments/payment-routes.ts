import { asRecord } from '#lib/values.ts';
import type { Routes } from '../core/call.ts';
import { actorOf } from '../members/access.ts';

const POLICY = {
  defaults: ['cash'],
  global_enabled: ['cash', 'cod', 'card', 'mobile_money'],
  ledger_enabled: ['cheque', 'mobile_money'],
};

const PROVIDER_METHODS = [
  { id: 'card', name: 'Card', description: 'Debit or credit card' },
  { id: 'mobile_money', name: 'Mobile Money', description: "Paid from the customer's wallet" },
];

const chosenFrom = (offered: string[], choice: unknown): string[] | null =>
  Array.isArray(choice) ? choice.filter((id) => offered.includes(id)) : null;

export const paymentRoutes: Routes = {
  'GET /payments/methods': (call) => {
    const stored = call.cloud.db.get('store_settings', actorOf(call).store.id)?.pos_payment_methods;
    const choice = asRecord(stored);
    const tenders = chosenFrom(POLICY.global_enabled, choice.methods);
    const allowed = tenders?.length ? tenders : POLICY.defaults;
    return {
      methods: PROVIDER_METHODS.map((method) => ({ ...method, enabled: allowed.includes(method.id) })),
      pos_payment_policy: POLICY,
      allowed_methods: allowed,
      ledger_enabled: chosenFrom(POLICY.ledger_enabled, choice.ledger_enabled) ?? POLICY.ledger_enabled,
    };
  },
};
