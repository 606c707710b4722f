import { lazy, Suspense, startTransition, useState } from 'react';
import { loadPatiently } from '#lib/async.ts';
import { CustomerQuickSelect, type CustomerQuickSelectProps } from './customer-quick-select.tsx';

/** The first sale on a slow line doesn't wait for this form. */
const AddCustomerModal = lazy(async () => ({
  default: (await loadPatiently(() => import('./add/add-customer-modal.tsx'))).AddCustomerModal,
}));

/** The till's picker. Where the sale must name somebody, a name and a phone will do; else there is the whole form. */
export function SaleCustomerPicker(props: Omit<CustomerQuickSelectProps, 'allowQuickCreate' | 'onAddNew'>) {
  const [unfound, setUnfound] = useState<string>();
  // In a transition the picker stays until the form is here.
  const addNew = (searchText: string) => startTransition(() => setUnfound(searchText));
  return (
    <Suspense>
      {unfound === undefined || !props.visible ? (
        <CustomerQuickSelect {...props} allowQuickCreate={props.excludeDefault} onAddNew={addNew} />
      ) : (
        <AddCustomerModal
          visible
          ownBookOnly
          storeId={props.storeId}
          searchText={unfound}
          onClose={() => setUnfound(undefined)}
          onSuccess={(customer) => {
            props.onSelect(customer);
            props.onClose();
          }}
        />
      )}
    </Suspense>
  );
}
