import { useState } from 'react';
import { AddCustomerModal } from './add/add-customer-modal.tsx';
import { CustomerQuickSelect, type CustomerQuickSelectProps } from './customer-quick-select.tsx';

/** The till's picker. Where the sale must name somebody, a name and a phone will do; else there is the whole form. */
export function SaleCustomerPicker(props: Omit<CustomerQuickSelectProps, 'allowQuickCreate' | 'onAddNew'>) {
  const [unfound, setUnfound] = useState<string>();
  if (unfound === undefined || !props.visible) {
    return <CustomerQuickSelect {...props} allowQuickCreate={props.excludeDefault} onAddNew={setUnfound} />;
  }
  return (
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
  );
}
