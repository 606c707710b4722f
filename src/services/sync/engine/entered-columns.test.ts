// Whatever people fill in on one device stands on the next.
import { expect, test } from 'vitest';
import { getRow } from '#db/rows.ts';
import type { ColumnSpec } from '#db/schema/declare.ts';
import { type EnteredColumn, enteredColumns, type Row, type TableName, tableOf } from '#db/schema/index.ts';
import { createCustomer, updateCustomer } from '#services/customers/customer-records.ts';
import { useSyncedDevice } from '#tests/synced-device.ts';

const { storeId, sync, newDevice } = useSyncedDevice();

/** Neither blank nor the default, so that nobody else can have put it there. */
function sampleOf(column: string, { kind, default: fallback }: ColumnSpec): string | number {
  if (kind === 'text') return `Some ${column}`;
  if (kind === 'json') return `{"some":"${column}"}`;
  if (kind === 'time') return '2026-01-02T03:04:05.000Z';
  return kind === 'flag' ? 1 - Number(fallback ?? 0) : 12;
}

type Filled<T extends TableName> = Pick<Row<T>, EnteredColumn<T>>;

/** Every column that people fill in; `fixed` has those that take no value at will. */
function filled<T extends TableName>(table: T, fixed: Partial<Filled<T>> = {}): Filled<T> {
  const { columns } = tableOf(table);
  const samples = enteredColumns(table).map((name) => [name, sampleOf(name, columns[name]!.spec)]);
  return { ...Object.fromEntries(samples), ...fixed };
}

type EnteredTable = { [T in TableName]: [EnteredColumn<T>] extends [never] ? never : T }[TableName];

/** Each writes one row as its screen does, and answers its key and what was typed. */
const KINDS: Record<EnteredTable, (() => Promise<[key: string | object, typed: object]>)[]> = {
  customers: [
    async () => {
      const fixed = { phone: '+233244000001', party_type: 'person', institution_id: null, is_active: 1 };
      const typed = filled('customers', fixed);
      const { id } = await createCustomer({ ...typed, party_type: 'person', store_id: storeId });
      return [id, typed];
    },
    async () => {
      const { id } = await createCustomer({ name: 'Clinic', store_id: storeId });
      await sync();
      const links = { party_type: 'institution', employer_institution_id: null, department_id: null };
      const typed = filled('customers', { ...links, phone: '+233244000002', email: 'clinic@mail.test', is_active: 1 });
      await updateCustomer(id, { ...typed, party_type: 'institution' });
      return [id, typed];
    },
  ],
  customer_profiles: [
    async () => {
      const typed = filled('customer_profiles');
      const shop = { name: 'Shop', phone: '+233244000003', store_id: storeId };
      const { id } = await createCustomer({ ...shop, ...typed, kind: 'business', party_type: 'business' });
      await sync();
      return [(await getRow('customers', id))!.profile_id!, typed];
    },
  ],
};

test.each(Object.keys(KINDS) as EnteredTable[])('%s', async (table) => {
  const rows = [];
  for (const write of KINDS[table]) rows.push(await write());
  await sync();
  await newDevice();
  for (const [key, typed] of rows) expect(await getRow(table, key)).toMatchObject(typed);
});
