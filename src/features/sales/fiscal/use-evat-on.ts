import { useLocalQuery } from '#features/shared/use-local-query.ts';
import { isGhanaEvatOn } from '#services/sales/fiscal/outlet-mode.ts';

/** Whether the outlet's sales are stamped; not before that is read. */
export const useEvatOn = (storeId: string): boolean =>
  useLocalQuery((db) => isGhanaEvatOn(storeId, undefined, db), [storeId]).data ?? false;
