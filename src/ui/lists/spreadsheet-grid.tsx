import type { ComponentProps, ReactNode } from 'react';
import styles from './cell-input.module.css';
import { CellInput } from './cell-input.tsx';
import { DataTable } from './data-table.tsx';
import type { Column } from './table-columns.ts';

export interface GridCell extends Omit<ComponentProps<typeof CellInput>, 'children'> {
  /** Under the text: what it was read as, so that a slip shows before it is saved. */
  reading?: string;
}

export interface GridColumn<Row> extends Omit<Column<Row>, 'sortable'> {
  /** Makes it a column to type into. */
  cell?(row: Row): GridCell;
}

export function SpreadsheetCell({ reading, ...input }: GridCell) {
  return (
    <span className={styles.read} data-reading={reading ? input.state : undefined}>
      <CellInput {...input} aria-description={reading} />
      {reading && <small aria-hidden>{reading}</small>}
    </span>
  );
}

type GridProps<Row> = Omit<ComponentProps<typeof DataTable<Row>>, 'columns' | 'onRowPress'> & {
  columns: readonly GridColumn<Row>[];
};

/** A table of any length to type into. Arrows, Enter and Tab move between its cells; the screen keeps the texts. */
export function SpreadsheetGrid<Row>({ columns, ...table }: GridProps<Row>) {
  const drawn = columns.map(({ cell, ...column }) =>
    cell ? { ...column, render: (row: Row): ReactNode => <SpreadsheetCell {...cell(row)} /> } : column,
  );
  return <DataTable {...table} columns={drawn} />;
}
