/*
 * Takes a merchant through a bulk price change: pick products, edit their prices in a grid,
 * preview, save. PriceUpdate holds the picked ids, the rows and the offers choice, while the step
 * components get them as props and report changes back. Loading fills the rows and opens the grid;
 * saving turns the rows into patches, then resets to the first step. The counts that gate the
 * buttons are worked out from the rows on each render, so they cannot drift from what was typed.
 */
import { useState } from 'react';
import { refreshQueries } from '#features/shared/use-cloud-query.ts';
import { useRouteParams, useSafeBackHandler } from '#features/shell/navigation.tsx';
import { counted } from '#lib/quantity.ts';
import { errorMessage } from '#lib/values.ts';
import { PRICE_UPDATE_MAX_PRODUCTS, PRICE_UPDATE_MAX_ROWS } from '#services/catalog/price-review.ts';
import {
  buildPriceUpdatePatches,
  isHeldByOffer,
  loadPriceUpdateRows,
  type OffersChoice,
  type PriceUpdateRow,
  savePriceUpdate,
  summarizePriceUpdate,
} from '#services/catalog/price-update.ts';
import { businessCatalogQuery } from '#services/catalog/queries.ts';
import {
  Banner,
  Button,
  Choices,
  FORM_SCREEN_WIDE_MAX_WIDTH,
  Section,
  showErrorToast,
  showSuccessToast,
  useAction,
  useConfirmLeave,
} from '#ui/index.ts';
import { MerchantPage, WithMerchant } from '../kit/index.ts';
import { PricePreview, PriceSheet } from './price-sheet.tsx';
import { type PriceStep, PriceSteps } from './price-steps.tsx';
import { ProductPick } from './product-pick.tsx';

const SUBTITLES = {
  pick: 'Pick the products whose prices change.',
  sheet: 'Arrow keys and Enter move between cells. A blank cell stays as it is.',
  preview: "Catalog prices, for every outlet. An outlet's own price still goes first there.",
};

const OFFERS = [
  { id: 'keep', label: 'Keep the offers', meta: 'The new prices hold once they end.' },
  { id: 'end', label: 'End the offers', meta: 'Tills charge the new prices at once.' },
] as const;

export function PriceUpdateScreen() {
  const linked = useRouteParams().product_ids ?? '';
  // The ids in the link are read once, when PriceUpdate mounts. Keying it by them makes another
  // link start a new update instead of keeping the former picks.
  return <WithMerchant>{(id) => <PriceUpdate key={linked} merchantId={id} linked={linked} />}</WithMerchant>;
}

function PriceUpdate({ merchantId, linked }: { merchantId: string; linked: string }) {
  const goBack = useSafeBackHandler('/merchant');
  const [mode, setMode] = useState<PriceStep>('pick');
  // Splits on commas and white space, so "a, b,,c" gives a, b and c. With no match the set starts
  // empty. The cap is applied before the Set drops duplicates, so a repeated id uses up a place.
  const [picked, setPicked] = useState(() => new Set(linked.match(/[^,\s]+/g)?.slice(0, PRICE_UPDATE_MAX_PRODUCTS)));
  const [rows, setRows] = useState<PriceUpdateRow[]>([]);
  const [leftOut, setLeftOut] = useState(0);
  const { dirty, invalidCells } = summarizePriceUpdate(rows);
  const onOffer = rows.filter(isHeldByOffer).length;
  // Null means that nobody has chosen yet. With rows on offer that blocks the save, so neither
  // outcome is taken silently.
  const [offers, setOffers] = useState<OffersChoice | null>(null);
  useConfirmLeave(dirty > 0);

  const load = useAction(async () => {
    try {
      const grid = await loadPriceUpdateRows(merchantId, [...picked]);
      // Coming back from the products loads the grid again, and rows with edits must survive that.
      // With A edited and B untouched, picking A and C gives the old A, edits included, and a
      // fresh C; B is gone, as it would be with edits too, since only keys in the new grid are
      // looked up.
      const typedIn = new Map(rows.filter((row) => summarizePriceUpdate([row]).dirty).map((row) => [row.key, row]));
      setRows(grid.rows.map((row) => typedIn.get(row.key) ?? row));
      setLeftOut(grid.leftOut);
      // Reached only after a successful load. A failure leaves the step and the earlier rows as
      // they were.
      setMode('sheet');
    } catch (error) {
      showErrorToast(errorMessage(error, 'Could not load the prices'));
    }
  });

  const save = useAction(async () => {
    try {
      // A null choice gets this far only when no row is on offer, because canSave asks for a
      // choice otherwise.
      const count = await savePriceUpdate(merchantId, buildPriceUpdatePatches(rows, offers ?? 'keep'));
      showSuccessToast(`Prices saved for ${counted(count, 'unit')}`);
      // Must stay after the awaited save: a failure skips it, so the typed prices remain for
      // another try. Emptying the rows also brings dirty to 0, which ends the question on leaving.
      startAfresh();
      void refreshQueries(businessCatalogQuery);
    } catch (error) {
      showErrorToast(errorMessage(error, 'Could not save the prices'));
    }
  });

  function startAfresh() {
    setRows([]);
    setOffers(null);
    setPicked(new Set());
    setMode('pick');
  }

  // The key remounts the page at each step, while the rows and picks live above it and carry over.
  // Three edited rows with two on offer and no unreadable cell still cannot be saved until an
  // offers choice is made.
  return (
    <MerchantPage
      key={mode}
      maxWidth={FORM_SCREEN_WIDE_MAX_WIDTH}
      subtitle={SUBTITLES[mode]}
      footer={
        <PriceSteps
          step={mode}
          onStep={setMode}
          pickedCount={picked.size}
          load={load}
          canReview={dirty > 0}
          canSave={dirty > 0 && invalidCells === 0 && (onOffer === 0 || offers !== null)}
          saveTitle="Save prices"
          save={save}
        />
      }
      actions={
        <Button
          variant="ghost"
          title="Cancel"
          aria-label="Cancel price update"
          disabled={load.busy || save.busy}
          onPress={goBack}
        />
      }
    >
      {mode === 'pick' && <ProductPick merchantId={merchantId} picked={picked} onChange={setPicked} />}
      {mode === 'sheet' && leftOut > 0 && (
        <Banner tone="warning">
          {counted(leftOut, 'product')} left out: deleted, without units, or beyond the {PRICE_UPDATE_MAX_ROWS} rows of
          one grid.
        </Banner>
      )}
      {mode === 'sheet' && (
        <PriceSheet
          rows={rows}
          onChange={(row) => setRows((all) => all.map((old) => (old.key === row.key ? row : old)))}
        />
      )}
      {mode === 'preview' && invalidCells > 0 && (
        <Banner tone="danger">{counted(invalidCells, 'cell')} cannot be read. Go back to the grid to fix that.</Banner>
      )}
      {mode === 'preview' && onOffer > 0 && (
        <Section
          title={`${counted(onOffer, 'product')} on offer for less`}
          hint="Tills charge the offer on a single one, as far as each outlet's limit allows. Packs keep their own price."
        >
          <Choices<OffersChoice> label="Products on offer" options={OFFERS} value={offers} onChange={setOffers} />
        </Section>
      )}
      {mode === 'preview' && <PricePreview rows={rows} />}
    </MerchantPage>
  );
}
