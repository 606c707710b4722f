// Rows of tables as they travel: what `core/wire.ts` sends, with the comments of their declarations.

import type { ColumnKind } from '#db/schema/declare.ts';
import { ADDRESSED_TABLES } from '../core/audiences.ts';
import { enteredColumns, type Row, type TableName, tableOf } from '../core/tables.ts';
import { sentColumns } from '../core/wire.ts';
import { notesOf } from './column-notes.ts';
import {
  anything,
  date,
  flag,
  integer,
  type Members,
  maybe,
  note,
  number,
  oneOf,
  orNull,
  record,
  type Shape,
  said,
  text,
  time,
  Word,
} from './words.ts';

const OF_KIND: Record<ColumnKind, Word> = {
  text,
  method: text,
  time,
  json: anything,
  flag,
  integer,
  cents: integer,
  real: number,
};

/** What a row carries beside its columns, and what some structured columns hold. */
const MORE: Partial<Record<TableName, () => Members>> = {
  stores: () => ({ target: orNull([oneOf('b2c', 'b2b')]) }),
  product_images: () => ({ thumbnail_url: orNull(text) }),
  transactions: () => ({ tenant_id: text, user_id: orNull(text), items: [row('transaction_items')] }),
  sales: () => ({ items: [row('sale_items')] }),
  departments: () => ({ assigned_dates: [integer] }),
  agent_routes: () => ({ past_stops: [{ until: date, stops: integer }] }),
  credit_transactions: () => ({ cheque_details: orNull(CHEQUE) }),
  payment_allocations: () => ({ tenant_id: text }),
  payment_balance_allocations: () => ({ tenant_id: text }),
  use_credit_allocations: () => ({ tenant_id: text }),
};

const CHEQUE_STATUS = oneOf('pending', 'deposited', 'cleared', 'bounced');

export const CHEQUE = {
  cheque_number: maybe(text),
  amount_cents: said.cents,
  bank_code: maybe(text),
  photo_url: maybe(text),
  status: note(maybe(CHEQUE_STATUS), 'left out: pending; it counts once it is cleared'),
  received_at: maybe(time),
  cheque_date: maybe(text),
  due_date: maybe(text),
  status_history: maybe([{ status: CHEQUE_STATUS, at: time, by_user_id: maybe(text), by_name: maybe(text) }]),
  deposited_at: maybe(time),
  cleared_at: maybe(time),
  bounced_at: maybe(time),
};

/** The words of a column are no closed list: a newer till or cloud may know more. */
function columnNotes(table: TableName): Record<string, string | undefined> {
  const said = notesOf(table).columns;
  const notes = Object.entries(tableOf(table).columns).map(([name, { spec }]) => {
    const parts = [spec.words?.join(', '), said[name]].filter((part) => part !== undefined);
    return [name, parts.length > 0 ? parts.join('; ') : undefined];
  });
  return { ...said, ...Object.fromEntries(notes) };
}

function columnShape(table: TableName, column: string): Shape {
  const { kind, nullable } = tableOf(table).columns[column]?.spec ?? { kind: 'text' };
  return nullable ? orNull(OF_KIND[kind]) : OF_KIND[kind];
}

/** The members of a row, without some of its columns: for a record that says more, or less. */
export function columnsOf<T extends TableName>(table: T, ...without: (keyof Row<T>)[]): Members {
  const notes = columnNotes(table);
  const more = MORE[table]?.() ?? {};
  const names = new Set([...sentColumns(table), ...Object.keys(more)]).difference(new Set(without));
  return Object.fromEntries(
    Array.from(names, (name) => [name, note(more[name] ?? columnShape(table, name), notes[name])]),
  );
}

/** What people fill in of a row, as calls take it: what is left out stays, and null clears it. */
export function typedColumnsOf(table: TableName): Members {
  const notes = columnNotes(table);
  return Object.fromEntries(
    enteredColumns(table).map((name) => [name, note(maybe(columnShape(table, name)), notes[name])]),
  );
}

/** A flag comes from a device as it stores it, or as the cloud sends it. */
const SENT_FLAG = new Word({ type: ['boolean', 'integer', 'null'] }, { mayMiss: true });

/** The columns of a row that a device uploads, whole or in part. */
export const uploadedColumnsOf = (table: TableName): Members =>
  Object.fromEntries(
    sentColumns(table).map((name) => {
      const kind = tableOf(table).columns[name]?.spec.kind ?? 'text';
      return [name, kind === 'flag' ? SENT_FLAG : maybe(OF_KIND[kind])];
    }),
  );

const rows = new Map<TableName, Word>();

/** A row of this table. */
export function row(table: TableName): Word {
  const known = rows.get(table) ?? record(table, note(columnsOf(table), notesOf(table).about));
  rows.set(table, known);
  return known;
}

/** The rows that clouds and devices exchange, whether or not a call names them. */
export const exchangedRows = (): Word[] => ADDRESSED_TABLES.map(row);
