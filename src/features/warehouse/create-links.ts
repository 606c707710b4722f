// What is added from an outlet's own pages is in that outlet's list at once.
import { router } from '#features/shell/navigation.tsx';
import { activeStoreId } from '#state/auth-store.ts';

export const NEW_SUPPLIER_PATH = '/merchant/suppliers/new';

export const newSupplierHref = () => ({ pathname: NEW_SUPPLIER_PATH, params: { storeId: activeStoreId() } }) as const;

export const addSupplier = (): void => router.push(newSupplierHref());

export const addWarehouse = (): void =>
  router.push({ pathname: '/merchant/warehouses/create', params: { storeId: activeStoreId() } });

/** What a delivery that has led to a new supplier gets from there. */
let awaited: { supplierId?: string } | undefined;

export function addSupplierOfDelivery(): void {
  awaited = {};
  addSupplier();
}

export const isDeliveryWaiting = (): boolean => awaited !== undefined;

export function noteNewSupplier(supplierId: string): void {
  if (awaited) awaited = { supplierId };
}

export function takeNewSupplier(): string | undefined {
  const supplierId = awaited?.supplierId;
  awaited = undefined;
  return supplierId;
}
