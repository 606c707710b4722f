// The outlet's customer book as a spreadsheet.

import { csvCell, escapeCsvValue, spreadsheetText } from '#lib/csv.ts';
import { plainAmount } from '#lib/money.ts';
import type { BookScope } from './books/scope.ts';
import { getCustomersByStore } from './customer-list.ts';

const MAX_ROWS = 50_000;
const HEADER =
  'Name,Phone,Email,Address,Total Purchases,Credit Balance,Total Visits,Last Purchase,Status,Notes,Created At';

const quoted = (text: string | null) => escapeCsvValue(spreadsheetText(text));

export async function exportCustomersCsv(storeId: string, scope?: BookScope): Promise<string> {
  const { customers } = await getCustomersByStore({
    ...scope,
    store_id: storeId,
    includeInactive: true,
    limit: MAX_ROWS,
  });
  const lines = customers.map((customer) =>
    [
      quoted(customer.name),
      csvCell(customer.phone),
      csvCell(customer.email),
      quoted(customer.address),
      plainAmount(customer.total_purchases_cents),
      plainAmount(customer.credit_balance_cents),
      customer.total_visits,
      customer.last_purchase_at,
      customer.is_active ? 'Active' : 'Inactive',
      quoted(customer.notes),
      customer.created_at,
    ].join(','),
  );
  return [HEADER, ...lines].join('\n');
}
