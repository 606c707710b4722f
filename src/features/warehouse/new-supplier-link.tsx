import { useNetworkStatus } from '#platform/use-network-status.ts';
import { LinkButton, useOnShown } from '#ui/index.ts';
import { addSupplierOfDelivery, takeNewSupplier } from './create-links.ts';

/** Beside a delivery's suppliers. Whoever comes back from adding one finds it chosen. */
export function NewSupplierLink({ onAdded }: { onAdded(supplierId: string): void }) {
  const { isOnline } = useNetworkStatus();
  useOnShown(() => {
    const supplierId = takeNewSupplier();
    if (supplierId) onAdded(supplierId);
  });
  return isOnline && <LinkButton onPress={addSupplierOfDelivery}>New supplier</LinkButton>;
}
