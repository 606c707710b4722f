/*
 * Carries out a bulk import from a finished plan. A chain of checks and questions comes first, and
 * any of them can end the run before something is written. Then known products are repriced, new
 * ones are published, and both sets of results are joined into one summary for `onDone`. The run
 * does not depend on its screen staying open, so a ref tells it at the end whether somebody is
 * still there to see the outcome.
 */
import { useEffect, useRef, useState } from 'react';
import { usePermission } from '#features/auth/use-permission.ts';
import { refreshQueries } from '#features/shared/use-cloud-query.ts';
import { attempt } from '#lib/attempt.ts';
import { numberText } from '#lib/quantity.ts';
import { shouldDenyCatalogWrite } from '#services/auth/permissions/roles.ts';
import type { BulkRow } from '#services/catalog/bulk/bulk-row.ts';
import {
  type KnownRow,
  type KnownRowsChoice,
  type planImport,
  readRowsImportedBefore,
  takePrices,
} from '#services/catalog/bulk/known-products.ts';
import { type BulkProgress, type BulkPublishSummary, publishBulkProducts } from '#services/catalog/bulk/publish.ts';
import {
  bulkStockOf,
  canBulkImportWrite,
  findBulkStockDuplicateRows,
  missingBulkCatalogMessage,
  readOutletStockByCode,
} from '#services/catalog/bulk/review.ts';
import { merchantCatalogsQuery } from '#services/catalog/queries.ts';
import { assertCanAddPersonalProduct } from '#services/outlets/verification/identity.ts';
import { useAuthStore } from '#state/auth-store.ts';
import { confirm, showInfo, showInfoToast, useAction } from '#ui/index.ts';

/**
 * A failed read of the saved stock counts as no saved stock, so the import goes on without the
 * question instead of stopping.
 */
async function mayRecordStock(rows: readonly BulkRow[], storeId: string): Promise<boolean> {
  const saved = await attempt('[BulkProductAdd] Could not check existing stock; continuing import', () =>
    readOutletStockByCode(storeId),
  );
  const count = findBulkStockDuplicateRows(rows, saved ?? []).length;
  const question = `${count} uploaded product(s) have the same stock quantities already saved. Continuing will record that stock again.`;
  return count === 0 || confirm('Stock already on record', question, { confirmText: 'Confirm' });
}

interface ImportPlan extends ReturnType<typeof planImport> {
  choice: KnownRowsChoice;
  known: ReadonlyMap<string, KnownRow>;
  /** In the catalog so far. */
  productCount: number;
}

interface Target {
  merchantId: string;
  /** The open outlet, where stock can be recorded. */
  storeId: string | null;
  /** The outlet that the products are for. */
  originStoreId: string | null;
  /**
   * Null when no catalog could be found, which ends the run with a message.
   */
  catalogId: string | null;
}

export function useBulkPublish(target: Target, onDone: (summary: BulkPublishSummary) => void) {
  const { storeId, catalogId } = target;
  const permission = usePermission(target.originStoreId);
  const userId = useAuthStore((state) => state.user?.id);
  const [progress, setProgress] = useState<BulkProgress>();
  // A ref and not state, because a run under way must see the value of the moment it ends, not the
  // one from the render that started it.
  const isInView = useRef(false);
  useEffect(() => {
    // Set in the effect, since React's strict mode runs the clean-up and the effect once more on
    // the same ref. An initial `true` would then stay `false`.
    isInView.current = true;
    return () => {
      isInView.current = false;
    };
  }, []);

  const { run, busy } = useAction(async ({ toAdd, toReprice, known, choice, productCount }: ImportPlan) => {
    // Starts as the plan's new rows and may be replaced below by copies without stock.
    let rows = toAdd;
    const canWrite = canBulkImportWrite(permission.can);
    if (shouldDenyCatalogWrite({ ...permission, canWrite, membershipRole: permission.role })) {
      return showInfo('Read-only access', 'You do not have permission to import products.');
    }
    const missing = missingBulkCatalogMessage(catalogId);
    if (missing) return showInfo('Choose a catalog', missing);
    // Repricing alone is enough to go on: no new rows and 3 to reprice is still an import.
    if (rows.length + toReprice.length === 0)
      return showInfo('Nothing to import', 'Go back and fix the rows you want to import.');
    // The limit is the account's, so it binds an owner and not the staff of somebody else's shop.
    if (rows.length > 0 && permission.role === 'owner') {
      // Less one, so that the check gets the number of products there are when the last row is
      // added. With 8 in the catalog and 3 rows, that is 10.
      const verdict = await assertCanAddPersonalProduct(productCount + rows.length - 1);
      if (!verdict.ok) return showInfo('Photo ID needed', verdict.message);
    }
    // Their stock is not recorded twice, so there is nothing to ask about them.
    const before = await readRowsImportedBefore(rows, catalogId ?? '');
    // Stock is asked about only if some row brings a quantity above 0. With an outlet open, the
    // question is about repeats; without one, it is about leaving the stock out.
    if (rows.some((row) => bulkStockOf(row) > 0)) {
      if (storeId) {
        if (
          !(await mayRecordStock(
            rows.filter((row) => !before.has(row)),
            storeId,
          ))
        )
          return;
      } else {
        const advice = 'Opening stock needs an outlet session. Clear the quantity or open an outlet, then import.';
        if (!(await confirm('Outlet needed for stock', advice, { confirmText: 'Import without stock' }))) return;
        // Copies, so the list on the screen keeps its quantities and only this import goes without
        // them.
        rows = rows.map((row) => ({ ...row, stockQty: '0' }));
      }
    }
    // Told only for a partial repeat: 3 of 10 rows brings the message, 10 of 10 does not.
    if (before.size > 0 && before.size < rows.length)
      showInfoToast(`${numberText(before.size)} were imported before; the rest follows.`);
    // Repricing must finish before anything is added. If it throws, nothing is published and
    // `onDone` is not called.
    const repriced = await takePrices(target, toReprice, known, choice);
    const added = await publishBulkProducts({ ...target, rows, userId, onProgress: setProgress });
    // Both kinds count alike in the summary: 2 repriced and 5 added with one failure make 6
    // succeeded and 1 failed.
    const results = [...repriced, ...added.results];
    const succeeded = results.filter(({ ok }) => ok).length;
    const summary = { succeeded, failed: results.length - succeeded, results };
    // An import goes on when its screen is left, and its failures must not pass unseen.
    if (!isInView.current) {
      const outcome = `${summary.succeeded} imported, ${summary.failed} failed.`;
      showInfoToast(`Bulk upload finished: ${outcome}`, { duration: 'long' });
    }
    onDone(summary);
    setProgress(undefined);
    // Not awaited, so the action ends without waiting for the catalogs to be read again.
    void refreshQueries(merchantCatalogsQuery);
  });
  return { run, busy, progress };
}
