/*
 * Takes the user through editing one book's prices in three steps: pick products, type prices in a
 * sheet, preview the changes. The outer screen settles outlet, merchant and permission, and the
 * inner one holds the step, the picked products and the draft rows. Loading turns the picks into
 * rows; the sheet edits those rows, and the preview, the totals and the save all read them. A
 * successful save clears that state and goes back, while a failed one leaves it as it was.
 */
import { type ReactNode, useState } from 'react';
import { failureDialog } from '#features/partners/partners-frame.tsx';
import { usePartnersScope } from '#features/partners/use-partners-scope.ts';
import { needs, PermissionGate } from '#features/shared/permission-gate.tsx';
import { refreshQueries, useCloudQuery } from '#features/shared/use-cloud-query.ts';
import { useRouteParams, useSafeBackHandler } from '#features/shell/navigation.tsx';
import { counted } from '#lib/quantity.ts';
import {
  buildPriceBookChanges,
  buildPriceBookDraftRows,
  cellStateOf,
  countDistinctProducts,
  describeSaveWarnings,
  PRICE_BOOK_MAX_PRODUCTS,
  PRICE_BOOK_MAX_ROWS,
  type PriceBookDraftRow,
  summarizePriceBookDrafts,
} from '#services/catalog/price-book-draft.ts';
import { getPriceBookGrid, savePriceBookGrid } from '#services/partners/price-books-api.ts';
import { bookPricesQuery, priceBookQuery, priceBooksQuery } from '#services/partners/queries.ts';
import {
  Banner,
  Button,
  LoadState,
  Obstacle,
  PageStats,
  Placeholder,
  Row,
  showSuccessToast,
  showWarningToast,
  useAction,
  useConfirmLeave,
} from '#ui/index.ts';
import { MerchantPage } from '../kit/index.ts';
import { type PriceStep, PriceSteps } from '../prices/price-steps.tsx';
import { ProductPick } from '../prices/product-pick.tsx';
import { BookChanges, BookSheet } from './book-sheet.tsx';

const EDIT_BOOKS = needs('price_books:update', 'change price books');
/**
 * A save with five warning texts names three in the toast and ends with "and 2 more".
 */
const WARNINGS_SHOWN = 3;

const SUBTITLES = {
  pick: 'Pick the products that get a price in this book.',
  sheet: 'Arrow keys and Enter move between cells. An empty cell sells at the public price.',
  preview: 'Tills pick these up on their next sync.',
};

/**
 * The key joins outlet and book, so changing either remounts the grid with no picks or drafts from
 * the one before. The scope check comes first because the permission gate needs an outlet to ask
 * about.
 */
export function PriceBookGridScreen() {
  const { bookId = '' } = useRouteParams();
  const { storeId, merchantId, loading } = usePartnersScope();
  const frame = (state: ReactNode) => <MerchantPage>{state}</MerchantPage>;
  if (!storeId || !merchantId) {
    return frame(
      loading ? <Placeholder of="table" /> : <Obstacle title="Choose an outlet" reason="Create an outlet first." />,
    );
  }
  return (
    <PermissionGate right={EDIT_BOOKS} storeId={storeId} frame={frame}>
      <BookGrid key={`${storeId}:${bookId}`} storeId={storeId} merchantId={merchantId} bookId={bookId} />
    </PermissionGate>
  );
}

function BookGrid({ storeId, merchantId, bookId }: Record<'storeId' | 'merchantId' | 'bookId', string>) {
  const goBack = useSafeBackHandler('/merchant/price-books');
  const book = useCloudQuery(priceBookQuery, { storeId, bookId });
  // Empty until the query has data. The set folds a product's several unit rows into one id, so
  // three rows over two products make the button say 2.
  const inBook = new Set(useCloudQuery(bookPricesQuery, { storeId, bookId }).data?.map((row) => row.product_id));
  const [phase, setPhase] = useState<PriceStep>('pick');
  const [picked, setPicked] = useState(new Set<string>());
  // The only copy of the drafts. Typing replaces one row by its key, through a functional update,
  // so quick edits in succession build on each other.
  const [rows, setRows] = useState<PriceBookDraftRow[]>([]);
  const [truncated, setTruncated] = useState(false);
  const { dirty, invalidCount, setCount, clearCount, warningRowCount } = summarizePriceBookDrafts(rows);
  // Guards both review and save: at least one change, and no cell that fails to read as a price.
  const canSave = dirty > 0 && invalidCount === 0;
  useConfirmLeave(dirty > 0);

  // Can run again after the user returns to picking, so drafts already typed are laid over the
  // fresh rows by key. Unchanged rows are left out of that map and take the newly loaded draft.
  // Drafts of products no longer picked drop away, since only fetched rows are kept.
  const load = useAction(async () => {
    try {
      const grid = buildPriceBookDraftRows((await getPriceBookGrid(storeId, bookId, [...picked])).rows);
      const typed = new Map(rows.filter((row) => cellStateOf(row) !== 'unchanged').map((row) => [row.key, row.draft]));
      // Uses ?? because an emptied cell is an edit too: with || its empty text would give way to
      // the loaded price and the clearing would be lost.
      setRows(grid.rows.map((row) => ({ ...row, draft: typed.get(row.key) ?? row.draft })));
      setTruncated(grid.truncated);
      // Reached only after a successful load; on failure the user stays on the current step with
      // picks and drafts intact.
      setPhase('sheet');
    } catch (error) {
      failureDialog('Book prices', 'Could not load the prices.')(error);
    }
  });

  // Used after a save, when the drafts are no longer wanted. Cancel calls goBack directly instead,
  // so unsaved drafts still count as dirty for useConfirmLeave.
  function leave() {
    setRows([]);
    setPicked(new Set());
    setPhase('pick');
    goBack();
  }

  const save = useAction(async () => {
    try {
      const { warnings } = await savePriceBookGrid(storeId, bookId, buildPriceBookChanges(rows));
      // Not awaited, so the way back and the toast do not wait for the queries to reload.
      void refreshQueries(priceBooksQuery, priceBookQuery, bookPricesQuery);
      const saved = `${counted(dirty, 'book price')} saved`;
      const texts = describeSaveWarnings(warnings);
      const more = texts.length > WARNINGS_SHOWN ? [`and ${texts.length - WARNINGS_SHOWN} more`] : [];
      leave();
      if (texts.length === 0) showSuccessToast(saved);
      else
        showWarningToast(`${saved} · ${[...texts.slice(0, WARNINGS_SHOWN), ...more].join(', ')}`, { duration: 'long' });
    } catch (error) {
      failureDialog('Book prices', 'Could not save the prices.')(error);
    }
  });

  // Passed to LoadState as its child function. Existing picks come first in the union, so when the
  // limit cuts the list, products from the book are dropped before picks made by hand. Were the
  // limit 3, picks a, b and book products b, c, d would give a, b, c.
  const pickPhase = () => (
    <>
      {inBook.size > 0 && (
        <Row>
          <Button
            size="sm"
            variant="secondary"
            title={`Pick those in this book (${inBook.size})`}
            onPress={() => setPicked(new Set([...picked.union(inBook)].slice(0, PRICE_BOOK_MAX_PRODUCTS)))}
          />
        </Row>
      )}
      <ProductPick merchantId={merchantId} picked={picked} onChange={setPicked} />
    </>
  );

  // Keyed by step, so the page remounts at every change of step. Picks and drafts survive because
  // they live in this component, above the page.
  return (
    <MerchantPage
      key={phase}
      eyebrow="Book prices"
      title={book.data?.name}
      subtitle={SUBTITLES[phase]}
      footer={
        book.data && (
          <PriceSteps
            step={phase}
            onStep={setPhase}
            pickedCount={picked.size}
            load={load}
            canReview={canSave}
            canSave={canSave}
            saveTitle="Save book prices"
            save={save}
          />
        )
      }
      actions={
        <Button
          variant="ghost"
          title="Cancel"
          aria-label="Cancel book price edit"
          disabled={load.busy || save.busy}
          onPress={goBack}
        />
      }
    >
      {phase === 'pick' && <LoadState of={book}>{pickPhase}</LoadState>}
      {phase === 'sheet' && (
        <>
          {truncated && (
            <Banner tone="warning">
              One grid holds {PRICE_BOOK_MAX_ROWS} rows: {countDistinctProducts(rows)} of the {picked.size} products are
              shown. Save these, then pick the others.
            </Banner>
          )}
          <BookSheet
            rows={rows}
            onType={(key, draft) => setRows((all) => all.map((row) => (row.key === key ? { ...row, draft } : row)))}
          />
        </>
      )}
      {phase === 'preview' && (
        <>
          <PageStats
            items={[
              { label: 'Prices set', value: String(setCount) },
              { label: 'Removed', value: String(clearCount) },
              {
                label: 'With a warning',
                value: String(warningRowCount),
                tone: warningRowCount ? 'warning' : undefined,
              },
            ]}
          />
          <BookChanges rows={rows} />
        </>
      )}
    </MerchantPage>
  );
}
