import { useLocalQuery } from '#features/shared/use-local-query.ts';
import { isGhanaEvatOn } from '#services/sales/fiscal/outlet-mode.ts';

/** Whether the outlet's sales are stamped; not before that is read. */
export const useEvatOn = (storeId: string): boolean =>
  useLocalQuery(['store_settings', 'stores'], () => isGhanaEvatOn(storeId), [storeId]).data ?? false;
