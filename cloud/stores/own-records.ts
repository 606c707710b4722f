import { tablesWith } from '#db/schema/index.ts';
import { newSyncUuid } from '#lib/ids.ts';
import { saysWhose } from '#lib/outlet-ids.ts';
import { firstText, type JsonRecord } from '#lib/values.ts';
import type { Cloud } from '../core/cloud.ts';
import { omit } from '../core/input.ts';
import { conflict, Refusal } from '../core/refusal.ts';
import { save } from '../core/rows.ts';
import { hasColumn, type Row, type TableName } from '../core/tables.ts';
import { isReturn } from '../sales/returns.ts';

/** The fields by which rows from outside name other records. */
const NAMED = Object.entries<TableName>({
  product_id: 'products',
  customer_id: 'customers',
  visit_id: 'agent_visits',
  fulfillment_visit_id: 'agent_visits',
  fulfillment_batch_id: 'fulfillment_batches',
  partner_id: 'partners',
  price_book_id: 'price_books',
  institution_id: 'institutions',
  employer_institution_id: 'institutions',
  department_id: 'departments',
  media_asset_id: 'business_media_assets',
});

function businessOf(cloud: Cloud, record: JsonRecord): unknown {
  const outlet = cloud.db.get('stores', firstText(record.store_id));
  const institution = outlet ? undefined : cloud.db.get('institutions', firstText(record.institution_id));
  return record.merchant_id ?? record.business_id ?? (outlet ?? institution)?.merchant_id ?? null;
}

/** Records that have not arrived yet may be named. */
const foreignLinksOf = (cloud: Cloud, store: Row<'stores'>, row: JsonRecord): string[] =>
  NAMED.filter(([field, table]) => {
    const id = row[field] ? firstText(row[field]) : null;
    const record = id && (cloud.db.get(table, id) as JsonRecord | undefined);
    return record && record.store_id !== store.id && businessOf(cloud, record) !== store.merchant_id;
  }).map(([field]) => field);

/** A row that names another business's record would count in its reports there, and show its names and prices here. */
export function assertOwnRecords(cloud: Cloud, store: Row<'stores'>, ...rows: JsonRecord[]): void {
  if (rows.every((row) => foreignLinksOf(cloud, store, row).length === 0)) return;
  const sentence = "This phone is not allowed to use another business's records.";
  throw new Refusal(403, sentence, { code: 'PERMISSION_DENIED' });
}

/** For what was sold or paid at a till, which a refusal would only hide. The links in `judged` are left to the caller. */
export function withoutForeignLinks(
  cloud: Cloud,
  store: Row<'stores'>,
  row: JsonRecord,
  judged: readonly string[] = [],
): JsonRecord {
  const foreign = foreignLinksOf(cloud, store, row).filter((field) => !judged.includes(field));
  return foreign.length > 0 ? omit(row, foreign) : row;
}

/** Those whose rows are an outlet's. Every new sale asks, so they are found once. */
const outletTablesWith = <C extends Parameters<typeof tablesWith>[0]>(column: C) =>
  tablesWith(column).filter((table) => hasColumn(table, 'store_id'));

const NAMING = {
  customer_id: outletTablesWith('customer_id'),
  transaction_id: outletTablesWith('transaction_id'),
  payment_ref: outletTablesWith('payment_ref'),
  reference_id: outletTablesWith('reference_id'),
};

/**
 * Call as a customer comes, instead of `freeOthersRows`. Whose sale has named them first has yet to send them, perhaps from
 * Review, and nobody else may take their id meanwhile. A payment alone claims nobody: its writer may have made them up.
 */
export function claimCustomer(cloud: Cloud, { id, store_id }: { id: string; store_id: string }): void {
  const [[sale], [entry]] = [
    cloud.db.where('transactions', { customer_id: id }),
    cloud.db.where('credit_transactions', { customer_id: id }),
  ];
  if (!saysWhose(id) && sale && sale.store_id !== store_id && entry?.store_id !== store_id)
    throw conflict('This id belongs to another record.');
  freeOthersRows(cloud, { id, store_id }, 'customer_id');
}

/** What moves at a warehouse stands under one outlet of the business, whichever has sold it. */
function isOthers(cloud: Cloud, row: JsonRecord, store_id: string): boolean {
  const place = cloud.db.get('inventory_locations', firstText(row.location_id));
  const isShared = place?.store_id === null;
  return isShared ? businessOf(cloud, place) !== businessOf(cloud, { store_id }) : row.store_id !== store_id;
}

/**
 * Call as a sale or a customer comes. A device chooses their ids, and rows of another outlet may have named this one before:
 * its money and goods there would count here. Whoever owes something there has yet to come.
 */
export function freeOthersRows(
  cloud: Cloud,
  { id, store_id }: { id: string; store_id: string },
  ...fields: (keyof typeof NAMING)[]
): void {
  for (const field of fields) {
    const other = field === 'customer_id' ? newSyncUuid() : null;
    // What has paid a sale stands there too, and pays for no other.
    for (const table of NAMING[field])
      for (const row of cloud.db.where(table, { [field]: id }))
        if ('store_id' in row && isOthers(cloud, row, store_id) && (field !== 'payment_ref' || isReturn(row)))
          save(cloud, table, { id: row.id, [field]: other });
  }
}
