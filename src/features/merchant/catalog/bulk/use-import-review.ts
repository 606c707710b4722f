/*
 * Works out what an import would do before it is run. The rows that are not left out are reviewed,
 * the ready ones are matched with the products read from the catalog, and the plan follows from
 * those matches and the choice made about them.
 */
import { useMemo, useState } from 'react';
import {
  findKnownRows,
  type KnownProduct,
  type KnownRowsChoice,
  planImport,
  readKnownProducts,
} from '#services/catalog/bulk/known-products.ts';
import { reviewBulkImport } from '#services/catalog/bulk/review.ts';
import type { useImportList } from './use-import-list.ts';

type ImportList = Pick<ReturnType<typeof useImportList>, 'rows' | 'leftOut' | 'errors'>;

interface Target {
  merchantId: string;
  catalogId: string | null;
}

/** What the list would do to its catalog. Call `readProducts` before the review is shown. */
export function useImportReview(
  { rows, leftOut, errors }: ImportList,
  { merchantId, catalogId }: Target,
  isShown: boolean,
) {
  const [products, setProducts] = useState<readonly KnownProduct[]>([]);
  const [choice, setChoice] = useState<KnownRowsChoice>('leave');
  // Null while the review is hidden, so typing in the list does not review every row at each
  // keystroke.
  const review = useMemo(
    () =>
      isShown
        ? reviewBulkImport(
            rows.filter(({ id }) => !leftOut.has(id)),
            errors,
          )
        : null,
    [isShown, rows, leftOut, errors],
  );
  const known = useMemo(
    () => findKnownRows(review?.ready ?? [], products, catalogId ?? ''),
    [review, products, catalogId],
  );

  // Takes all rows, even those left out, so that bringing one back needs no second read. The
  // choice returns to 'leave' with each read.
  async function readProducts(): Promise<void> {
    setProducts(catalogId ? await readKnownProducts({ merchantId, catalogId }, rows) : []);
    setChoice('leave');
  }

  const plan = planImport(review?.ready ?? [], known, choice);
  return { ...plan, review, known, choice, setChoice, readProducts, productCount: products.length };
}
