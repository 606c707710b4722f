import { SUPPORTED_CURRENCIES } from '#lib/money.ts';
import { useAuthStore } from '#stores/auth-store.ts';

/** The outlet's currency; cedis where it names none that we know. */
export const useTillCurrency = (): string =>
  useAuthStore(
    ({ selectedStore }) => SUPPORTED_CURRENCIES.find((code) => code === selectedStore?.currency_code) ?? 'GHS',
  );
