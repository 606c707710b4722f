import { useState } from 'react';
import type { CloudResult } from '#features/shared/use-cloud-query.ts';

/** Shows a create or a delete at once. It lies over the list until that has been read again, or the cloud refuses. */
export function usePendingRows<Row extends { id: string }>(list: CloudResult<Row[]>) {
  const [added, setAdded] = useState<Row[]>([]);
  const [removed, setRemoved] = useState<string[]>([]);
  async function settle(write: Promise<unknown>, undo: () => void): Promise<void> {
    try {
      await write;
      await list.reload();
    } catch (error) {
      // The answer may be all that was lost: a row that was made must show, or it is made again.
      void list.reload();
      throw error;
    } finally {
      undo();
    }
  }
  return {
    added,
    kept: list.data?.filter(({ id }) => !removed.includes(id)) ?? [],
    add(placeholder: Row, write: Promise<unknown>): Promise<void> {
      setAdded((rows) => [...rows, placeholder]);
      return settle(write, () => setAdded((rows) => rows.filter((row) => row !== placeholder)));
    },
    remove(id: string, write: Promise<unknown>): Promise<void> {
      setRemoved((ids) => [...ids, id]);
      return settle(write, () => setRemoved((ids) => ids.filter((each) => each !== id)));
    },
  };
}
