import { type ComponentType, useRef, useState } from 'react';
import { withTimeoutOr } from '#lib/async.ts';
import { attempt } from '#lib/attempt.ts';
import { SECOND_MS } from '#lib/time.ts';
import type { AddCustomerModalProps } from './add/add-customer-modal.tsx';
import { CustomerQuickSelect, type CustomerQuickSelectProps } from './customer-quick-select.tsx';

/** Nobody waits longer for a form while a customer stands there. */
const FORM_WAIT_MS = 2 * SECOND_MS;

const loadForm = () => attempt('[Customers] The whole form is not here', () => import('./add/add-customer-modal.tsx'));

interface Adding {
  Form: ComponentType<AddCustomerModalProps>;
  searchText: string;
}

/**
 * The till's picker. Where the sale must name somebody, a name and a phone will do, and also while a new till does not
 * have the whole form yet.
 */
export function SaleCustomerPicker(props: Omit<CustomerQuickSelectProps, 'allowQuickCreate' | 'onAddNew'>) {
  const [adding, setAdding] = useState<Adding>();
  const openings = useRef(0);

  async function addNew(searchText: string): Promise<boolean> {
    const opening = openings.current;
    const code = await withTimeoutOr(loadForm(), FORM_WAIT_MS, undefined);
    if (opening !== openings.current) return true;
    if (code) setAdding({ Form: code.AddCustomerModal, searchText });
    return code !== undefined;
  }

  function onClose() {
    openings.current += 1;
    props.onClose();
  }

  if (!adding || !props.visible) {
    return (
      <CustomerQuickSelect {...props} onClose={onClose} allowQuickCreate={props.excludeDefault} onAddNew={addNew} />
    );
  }
  return (
    <adding.Form
      visible
      ownBookOnly
      storeId={props.storeId}
      searchText={adding.searchText}
      onClose={() => setAdding(undefined)}
      onSuccess={(customer) => {
        props.onSelect(customer);
        props.onClose();
      }}
    />
  );
}
