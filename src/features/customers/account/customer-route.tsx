/*
 * Turns the route's parameters into props for the customer screen and hosts the add-customer modal
 * over it, whose visibility lives in a shared store. Flags count as set only when the parameter is
 * exactly '1', and any tab other than 'credit' falls back to details.
 */
import { router, useRouteParams } from '#features/shell/navigation.tsx';
import { knownCurrency } from '#lib/money.ts';
import { useAuthStore } from '#state/auth-store.ts';
import { AddCustomerModal } from '../add/add-customer-modal.tsx';
import { useCustomersUIStore } from '../customers-ui-store.ts';
import { CustomerDetailScreen } from './customer-detail-screen.tsx';
import { buildCustomerDetailHref } from './detail-href.ts';

export function CustomerRoute() {
  const params = useRouteParams();
  const store = useAuthStore((auth) => auth.selectedStore);
  const { addCustomerModalVisible, closeAddCustomerModal } = useCustomersUIStore();
  const id = params.id?.trim();
  if (!id) return null;
  // The key remounts the screen for a different id, so the tab, open sheet and one-time payment
  // offer start afresh.
  return (
    <>
      <CustomerDetailScreen
        key={id}
        customerId={id}
        currencyCode={knownCurrency(store?.currency_code)}
        visitId={params.visitId || null}
        returnToHub={params.returnToHub === '1'}
        initialTab={params.tab === 'credit' ? 'credit' : 'details'}
        openPayment={params.recordPayment === '1'}
        hideNewOrder={params.purpose === 'lookup'}
      />
      <AddCustomerModal
        visible={addCustomerModalVisible}
        storeId={store?.id ?? ''}
        onClose={closeAddCustomerModal}
        onSuccess={(customer, options) => {
          // Moves on only when the modal ends on an existing customer other than the one already
          // shown.
          if (options?.existing && customer.id !== id) router.push(buildCustomerDetailHref(customer.id));
        }}
      />
    </>
  );
}
