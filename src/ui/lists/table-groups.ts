import type { ReactNode } from 'react';

export interface Groups<Row> {
  /** Groups come in the order of their first rows; a sort applies inside each. */
  keyOf(row: Row): string;
  /** The group's key by default. */
  header?(rows: readonly [Row, ...Row[]], key: string): ReactNode;
  /** The header becomes a button that folds its rows away, so it holds no control. */
  collapsible?: boolean;
}

/** The line above a group. A class, to tell it from a row of any shape. */
export class GroupHead {
  readonly key: string;
  readonly content: ReactNode;
  readonly open: boolean;

  constructor(key: string, content: ReactNode, open: boolean) {
    this.key = key;
    this.content = content;
    this.open = open;
  }
}

/** What opens under a row. Like a head, it spans the table. */
export class RowExpansion extends GroupHead {}

export type Line<Row> = Row | GroupHead;

export function groupedLines<Row>(
  rows: readonly Row[],
  { keyOf, header }: Groups<Row>,
  folded: ReadonlySet<string>,
  sorted: (rows: readonly Row[]) => readonly Row[],
): Line<Row>[] {
  return [...Map.groupBy(rows, keyOf)].flatMap(([key, members]) => {
    const head = new GroupHead(key, header?.(members as [Row, ...Row[]], key) ?? key, !folded.has(key));
    return head.open ? [head, ...sorted(members)] : [head];
  });
}
