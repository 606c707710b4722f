import * as catalog from './catalog.ts';
import * as customers from './customers.ts';
import { type Column, enteredIn, type Table } from './declare.ts';
import * as device from './device.ts';
import * as field from './field.ts';
import * as inventory from './inventory.ts';
import * as merchant from './merchant.ts';
import * as orders from './orders.ts';
import * as outlets from './outlets.ts';
import * as payments from './payments.ts';
import * as people from './people.ts';
import * as sales from './sales.ts';
import * as sync from './sync.ts';

/** Every table of a device, by name. */
export const TABLES = {
  ...people,
  ...device,
  ...sync,
  ...outlets,
  ...merchant,
  ...catalog,
  ...inventory,
  ...field,
  ...orders,
  ...sales,
  ...payments,
  ...customers,
};

export type TableName = keyof typeof TABLES;

type ColumnsOf<T extends TableName> = (typeof TABLES)[T]['columns'];

export type ColumnName<T extends TableName> = keyof ColumnsOf<T> & string;

/** A row as it is read. */
export type Row<T extends TableName> = {
  [C in keyof ColumnsOf<T>]: ColumnsOf<T>[C] extends Column<infer Value, boolean> ? Value : never;
};

type RequiredColumn<T extends TableName> = {
  [C in keyof ColumnsOf<T>]: ColumnsOf<T>[C] extends Column<unknown, false> ? C : never;
}[keyof ColumnsOf<T>];

/** A row as it is inserted: columns that have a default or may be null can be left out. */
export type NewRow<T extends TableName> = Pick<Row<T>, RequiredColumn<T>> & Partial<Row<T>>;

/** A column that people fill in. */
export type EnteredColumn<T extends TableName> = {
  [C in keyof ColumnsOf<T>]: ColumnsOf<T>[C] extends Column<unknown, boolean, true> ? C & string : never;
}[keyof ColumnsOf<T>];

type Known<Word> = Word extends string ? (string extends Word ? never : Word) : never;

/** The words that a column is declared with. */
export type WordOf<T extends TableName, C extends ColumnName<T>> =
  ColumnsOf<T>[C] extends Column<infer Value, boolean> ? Known<Value> : never;

export const wordsOf = <T extends TableName, C extends ColumnName<T>>(table: T, column: C) =>
  (tableOf(table).columns[column]?.spec.words ?? []) as readonly WordOf<T, C>[];

export const TABLE_NAMES = Object.keys(TABLES) as TableName[];

export const isTableName = (name: string): name is TableName => Object.hasOwn(TABLES, name);

type TableWith<C extends string> = { [T in TableName]: C extends ColumnName<T> ? T : never }[TableName];

/** All tables that have a column of that name. */
export const tablesWith = <C extends string>(column: C) =>
  TABLE_NAMES.filter((name): name is TableWith<C> => column in TABLES[name].columns);

/** A table's declaration, for code that treats all tables alike. */
export const tableOf = (name: TableName): Table => TABLES[name];

export const enteredColumns = <T extends TableName>(table: T): EnteredColumn<T>[] =>
  enteredIn(TABLES[table]) as EnteredColumn<T>[];
