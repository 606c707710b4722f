import { knownCurrency } from '#lib/money.ts';
import { useAuthStore } from '#state/auth-store.ts';

/** The open outlet's. */
export const useTillCurrency = (): string => useAuthStore((state) => knownCurrency(state.selectedStore?.currency_code));
