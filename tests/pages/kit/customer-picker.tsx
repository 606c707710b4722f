/*
 * Mounts the customer picker on its own, over a store filled with a large book of customers. The
 * rows are written to the database first and the component is rendered after that. The button
 * opens the picker, and its label then shows the customer that was picked, which lets a test read
 * the choice from outside.
 */
import { StrictMode, useState } from 'react';
import { createRoot } from 'react-dom/client';
import { upsertRows } from '#db/rows.ts';
import { CustomerQuickSelect } from '#features/customers/customer-quick-select.tsx';
import type { Customer } from '#services/customers/types.ts';

// Loaded into the kit's page: a button that names the sale's customer, over a book of 2,000.

export { recordCreditTransaction } from '#services/customers/ledger/ledger.ts';

/**
 * Named rows cover the default customer, a negative and a very large balance and a very long name.
 * The rest are generated: n = 5 gives c5, Trader 1005 and +233200001005.
 */
const BOOK = [
  { id: 'walk', name: 'Walk-in Customer', is_default: 1 },
  { id: 'kofi', name: 'Kofi Asante', phone: '+233244812717', credit_balance_cents: -2200, last_purchase_at: '2026' },
  {
    id: 'canteen',
    name: 'Asuoyeboah Municipal Assembly Basic School Canteen Committee',
    phone: '+233244812715',
    credit_balance_cents: 12228000,
  },
  ...Array.from({ length: 2000 }, (_, n) => ({
    id: `c${n}`,
    name: `Trader ${1000 + n}`,
    phone: `+23320000${1000 + n}`,
  })),
];

function Sale() {
  // Null until somebody is picked, which the button shows as Nobody.
  const [customer, setCustomer] = useState<Customer | null>(null);
  const [picking, setPicking] = useState(false);
  return (
    <>
      <button type="button" id="customer" onClick={() => setPicking(true)}>
        {customer?.name ?? 'Nobody'}
      </button>
      <CustomerQuickSelect
        visible={picking}
        storeId="s"
        currencyCode="GHS"
        currentCustomer={customer}
        allowQuickCreate
        onSelect={setCustomer}
        onClose={() => setPicking(false)}
      />
    </>
  );
}

// Awaited before the render, so the book is complete when the picker first reads it. The store_id
// must equal the storeId given to the picker.
await upsertRows(
  'customers',
  BOOK.map((row) => ({ ...row, store_id: 's' })),
);
createRoot(document.body.appendChild(document.createElement('div'))).render(
  <StrictMode>
    <Sale />
  </StrictMode>,
);
