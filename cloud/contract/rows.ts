// Rows of tables as they travel: what `core/wire.ts` sends, with the comments of their declarations.

import type { ColumnKind } from '#db/schema/declare.ts';
import { ADDRESSED_TABLES } from '../core/audiences.ts';
import { enteredColumns, type Row, type TableName, tableOf } from '../core/tables.ts';
import { sentColumns } from '../core/wire.ts';
import { notesOf } from './column-notes.ts';
import {
  anyOf,
  anything,
  date,
  flag,
  integer,
  leftAlone,
  type Members,
  mapOf,
  maybe,
  note,
  number,
  oneOf,
  orJson,
  orNull,
  photo,
  record,
  type Shape,
  said,
  text,
  time,
  Word,
  withOthers,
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
  photo_url: maybe(photo),
  status: note(maybe(CHEQUE_STATUS), 'left out: pending; it counts once it is cleared'),
  received_at: maybe(time),
  cheque_date: maybe(text),
  due_date: maybe(text),
  status_history: maybe([{ status: CHEQUE_STATUS, at: time, by_user_id: maybe(text), by_name: maybe(text) }]),
  ...leftAlone({ deposited_at: maybe(time) }),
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

/** What forms ask for by names of their own, such as those of a category's fields. */
const answers = mapOf(anyOf(said.text, said.quantity, said.flag, [text]));

const textsOfDays = ['monday', 'tuesday', 'wednesday', 'thursday', 'friday', 'saturday', 'sunday'].map((day) => [
  day,
  said.text,
]);

const countedLine = {
  product_id: said.text,
  name: said.text,
  qty: said.quantity,
  uom_id: said.text,
  uom_name: said.text,
};

/** What people and devices may say in structured columns. `sales/details.ts` has those of a sale. */
const STRUCTURED: Partial<Record<TableName, Members>> = {
  products: { spec_values: answers, metadata: answers },
  product_images: { metadata: answers },
  stores: { target: anyOf([oneOf('b2c', 'b2b')], oneOf('b2c', 'b2b')) },
  departments: { assigned_dates: [integer] },
  agent_visit_activities: {
    payload: withOthers(
      {
        product_ids: maybe([text]),
        photo_urls: maybe([text]),
        lines: maybe([countedLine]),
        outcome: said.text,
        notes: said.text,
        latitude: said.quantity,
        longitude: said.quantity,
        competitor_price_cents: said.cents,
      },
      answers,
    ),
  },
  store_settings: {
    receipt_template: { header: said.text, footer: said.text },
    tax_configuration: {
      taxes_enabled: said.flag,
      tax_included: said.flag,
      jurisdiction: said.text,
      default_tax_rate: said.quantity,
      fiscal_mode: said.text,
      components: maybe([{ code: said.text, name: said.text, rate_percent: said.quantity, enabled: said.flag }]),
    },
    payment_methods: [text],
    delivery_pricing_policy: {
      mode: said.text,
      flat_fee_cents: said.cents,
      free_delivery_threshold_cents: said.cents,
    },
    business_hours: Object.fromEntries(textsOfDays),
  },
};

/** A column as people and devices send it. */
const sentShape = (table: TableName, column: string): Shape => {
  const structured = STRUCTURED[table]?.[column];
  return structured ? orJson(structured) : OF_KIND[tableOf(table).columns[column]?.spec.kind ?? 'text'];
};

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
    enteredColumns(table).map((name) => [name, note(maybe(sentShape(table, name)), notes[name])]),
  );
}

/** A flag comes from a device as it stores it, or as the cloud sends it. */
const SENT_FLAG = new Word({ type: ['boolean', 'integer', 'null'] }, { mayMiss: true });

/** The columns of a row that a device uploads, whole or in part. */
export const uploadedColumnsOf = (table: TableName): Members =>
  Object.fromEntries(
    sentColumns(table).map((name) => {
      const kind = tableOf(table).columns[name]?.spec.kind ?? 'text';
      return [name, kind === 'flag' ? SENT_FLAG : maybe(sentShape(table, name))];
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
