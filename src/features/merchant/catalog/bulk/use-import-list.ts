import { useState } from 'react';
import { type BulkRow, createEmptyBulkRow, selectBulkRowsToPublish } from '#services/catalog/bulk/bulk-row.ts';
import type { BulkMapping } from '#services/catalog/bulk/layout.ts';
import { parseBulkProductsWithMapping } from '#services/catalog/bulk/parse.ts';
import type { BulkPublishSummary } from '#services/catalog/bulk/publish.ts';
import type { PickedList } from './file-step.tsx';

/** The products on their way into the catalog: the file, how its columns are read, and each row as it was edited. */
export function useImportList() {
  const [file, setFile] = useState<PickedList>();
  const [mapping, setMapping] = useState<BulkMapping>([]);
  const [parsed, setParsed] = useState<{ mapping?: BulkMapping; errors: string[] }>({ errors: [] });
  const [rows, setRows] = useState<BulkRow[]>([]);
  const [addedAt, setAddedAt] = useState<number>();
  const [leftOut, setLeftOut] = useState<ReadonlySet<string>>(new Set());

  return {
    file,
    mapping,
    rows,
    /** The place of the row that was added last. */
    addedAt,
    leftOut,
    errors: parsed.errors,
    setMapping,
    open(picked: PickedList) {
      setFile(picked);
      setMapping(picked.sniff.columns.map(({ field }) => field));
    },
    /** The file is read again only for other columns, so that a look back costs no edits. */
    readFile() {
      if (!file || parsed.mapping === mapping) return;
      const { rows: read, errors } = parseBulkProductsWithMapping(file.text, mapping);
      setRows(read);
      setParsed({ mapping, errors });
      setLeftOut(new Set());
      setAddedAt(undefined);
    },
    add() {
      setAddedAt(rows.length);
      setRows([...rows, createEmptyBulkRow()]);
    },
    change(...changed: BulkRow[]) {
      const byId = new Map(changed.map((row) => [row.id, row]));
      setRows((all) => all.map((old) => byId.get(old.id) ?? old));
    },
    remove(row: BulkRow) {
      setRows(rows.filter(({ id }) => id !== row.id));
      setLeftOut(leftOut.difference(new Set([row.id])));
    },
    toggle: ({ id }: BulkRow) => setLeftOut(leftOut.symmetricDifference(new Set([id]))),
    /** `isDone` is true of rows that had nothing to bring. */
    keepFailed({ results }: BulkPublishSummary, isDone: (row: BulkRow) => boolean) {
      const imported = new Set(results.filter(({ ok }) => ok).map(({ rowId }) => rowId));
      setRows(selectBulkRowsToPublish(rows).filter((row) => !imported.has(row.id) && !isDone(row)));
    },
    clear() {
      setFile(undefined);
      setRows([]);
      setParsed({ errors: [] });
      setLeftOut(new Set());
    },
  };
}
