/*
 * Holds what is typed on one paper under the caller's `name` and ties it to the chosen warehouse.
 * `change` and `setLines` go through `write`, which merges their fields into the latest paper,
 * while `choose` and `clear` set the paper directly.
 */
import type { SetStateAction } from 'react';
import { useKept } from '#features/shared/use-kept.ts';
import type { FormLine } from '#services/warehouse/form-lines.ts';
import { confirm } from '#ui/index.ts';
import { useChosenWarehouse } from '../use-chosen-warehouse.ts';

interface Paper<Line> {
  warehouseId?: string;
  lines: Line[];
}

/** What is typed on a delivery or a transfer, with its warehouse, until it is saved or discarded. `blank` is a constant. */
export function usePaper<Line extends FormLine, Fields extends Paper<Line>>(name: string, blank: Fields & Paper<Line>) {
  const [paper, setPaper] = useKept(name, blank);
  const { warehouse, options, choose } = useChosenWarehouse(paper.warehouseId);
  // Stores the id of the warehouse in use with each edit, so the paper has it even if `choose` was
  // never called. `fields` is spread last, so a `warehouseId` among the edited fields wins.
  const write = (fields: (paper: Fields) => Partial<Fields>) =>
    setPaper((paper) => ({ ...paper, warehouseId: warehouse?.id, ...fields(paper) }));
  const change = (fields: Partial<Fields>) => write(() => fields);
  return {
    paper,
    change,
    setLines: (next: SetStateAction<Line[]>) =>
      write((paper) => ({ ...paper, lines: next instanceof Function ? next(paper.lines) : next })),
    warehouse,
    options,
    choose(warehouseId: string) {
      choose(warehouseId);
      setPaper((paper) => ({ ...paper, warehouseId }));
    },
    clear: () => setPaper(blank),
    async mayDiscard(title: string) {
      const answers = { confirmText: 'Discard', cancelText: 'Keep', destructive: true };
      return confirm(title, 'What you have typed is not saved.', answers);
    },
  };
}
