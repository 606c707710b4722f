/*
 * Takes the first quantity of products at places where they can still be opened, either for the
 * one product named in the route or for a searchable list. What is typed lives in kept drafts
 * keyed by product id. On each render those drafts are checked against the current balances and
 * stock records, so the rows, the footer count and the save work from lines that can still be
 * opened. Lines that lost their place are reported in a note until it is dismissed. Saving first
 * validates, then calls the single or the bulk save, and clears the drafts it sent only after
 * success.
 */
import { useMemo, useState } from 'react';
import { NoProducts } from '#features/catalog/no-products.tsx';
import { useKept } from '#features/shared/use-kept.ts';
import { router, useRouteParams } from '#features/shell/navigation.tsx';
import { counted } from '#lib/quantity.ts';
import { useNetworkStatus } from '#platform/use-network-status.ts';
import { recordMeaningfulActivity } from '#services/auth/session/activity.ts';
import { countQtyError } from '#services/bayloft/count-lines.ts';
import { type BayloftProduct, byId, qtyAt } from '#services/bayloft/model.ts';
import {
  eligibleOpeningPlaces,
  eligibleOpeningProducts,
  flattenOpeningLines,
  initialOpeningLines,
  mergeOpeningLinesToPlaceQty,
  OPENING_OFFLINE_HINT,
  type OpeningLine,
  openingLineBaseQty,
  openingLinesHaveQty,
  overtakenOpeningLines,
  productMatchesOpeningQuery,
} from '#services/bayloft/opening-rules.ts';
import { openingUnitsBadge } from '#services/bayloft/unit-words.ts';
import { EmptyState, FORM_SCREEN_WIDE_MAX_WIDTH, OfflineNotice, useAction, VirtualList } from '#ui/index.ts';
import { useBayloft } from '../bayloft-provider.tsx';
import { BayloftScreen, toastStockSaved } from '../kit/bayloft-screen.tsx';
import { PrimaryButton } from '../kit/controls.tsx';
import { RefusalNote } from '../kit/line-sheet.tsx';
import { PRODUCT_SEARCH_PLACEHOLDER } from '../kit/list-and-detail.tsx';
import { OpeningProduct } from './opening-product.tsx';

/**
 * An undefined entry means the same as a missing one: nothing is typed for that product. Saving
 * leaves such entries behind.
 */
const NO_DRAFTS: Record<string, readonly OpeningLine[] | undefined> = {};

/** For the product of the link, or else for all that can still be opened somewhere. */
export function OpeningStockScreen() {
  const { products, locations, balances, stockRecords, saveOpening, saveBulkOpening } = useBayloft();
  const { isOnline } = useNetworkStatus();
  const { productId } = useRouteParams();
  const [search, setSearch] = useState('');
  const [drafts, setDrafts] = useKept('opening', NO_DRAFTS);
  const [refusal, setRefusal] = useState<string | null>(null);

  // Kept in a memo because the next memo depends on this array; a fresh one on each render would
  // make it recompute each time.
  const places = useMemo(() => locations.filter(({ locationType }) => locationType !== 'agent_bag'), [locations]);
  // A linked product is offered without asking whether a place is left for it, while the list
  // leaves that choice to the opening rules.
  const offered = useMemo(
    () =>
      productId
        ? products.filter(({ id }) => id === productId)
        : eligibleOpeningProducts(products, balances, stockRecords, places),
    [productId, products, balances, stockRecords, places],
  );

  /** The lines of places that were opened meanwhile drop out, so a save that stopped half-way sends only the rest. */
  function linesOf(product: BayloftProduct): readonly OpeningLine[] {
    // Eligibility is worked out again on each call, so a draft never outlives the balances it was
    // typed against. If no drafted line survives, the product starts over with initial lines: with
    // places A, B and C eligible, a linked product is given all three, a product in the list only
    // A.
    const eligible = eligibleOpeningPlaces(product.id, places, balances, stockRecords);
    const kept = drafts[product.id]?.filter(({ placeId }) => byId(eligible, placeId));
    return kept?.length ? kept : initialOpeningLines(product, productId ? eligible : eligible.slice(0, 1), product.id);
  }

  // Built from what is offered, not from what the search shows, so a draft hidden by the search is
  // still checked and saved. An empty draft array also counts as typed, and then linesOf supplies
  // initial lines.
  const typed = offered.filter(({ id }) => drafts[id]).map((product) => ({ product, lines: linesOf(product) }));
  const filled = typed.filter(({ product, lines }) => openingLinesHaveQty(product, lines));

  // Goes through all products and reads the raw drafts. A product whose last place was opened is
  // no longer offered, and linesOf has already dropped the very lines that must be reported here.
  const overtaken = products.flatMap((product) =>
    overtakenOpeningLines(product, drafts[product.id] ?? [], balances, stockRecords).map((line) => {
      const [held, entered] = [qtyAt(balances, product.id, line.placeId), openingLineBaseQty(product, line)];
      const place = byId(places, line.placeId)?.name ?? 'That place';
      return `${product.name}: ${place} holds ${openingUnitsBadge(product, held)} by now, so your ${entered} were not added.`;
    }),
  );
  // The footer shows this only while there is no refusal, which takes precedence.
  const note = overtaken.length > 0 ? `${overtaken.join(' ')} Use Physical Count to correct it.` : null;

  // Closes one message at a time. The refusal read below is the one of this render, so clearing it
  // first does not hide it from the check. With a refusal showing, the drafts stay as they are;
  // only dismissing the note itself removes the overtaken lines.
  function dismiss(): void {
    setRefusal(null);
    if (refusal) return;
    const isLeft = (product: BayloftProduct) => (line: OpeningLine) =>
      !overtakenOpeningLines(product, [line], balances, stockRecords).length;
    // Rebuilds the record from products that have a draft, which also sheds the undefined entries
    // left by earlier saves.
    setDrafts((drafts) => {
      const touched = products.filter(({ id }) => drafts[id]);
      return Object.fromEntries(touched.map((product) => [product.id, drafts[product.id]?.filter(isLeft(product))]));
    });
  }

  const save = useAction(async () => {
    const [first] = filled;
    // Checks the typed products, not just the filled ones, so a quantity with an error is reported
    // even if its product does not count as filled. A line without an error adds nothing to the
    // list, and the first text found is the one shown.
    const [problem = null] = typed.flatMap(({ product, lines }) =>
      lines.flatMap(({ qtyByUom }) => countQtyError(product, qtyByUom) ?? []).map((text) => `${product.name}: ${text}`),
    );
    setRefusal(problem);
    if (problem) return;
    // The linked product sends its lines flattened, or an empty list if nothing is filled in. The
    // bulk save gets one entry per filled product, with its lines merged into quantities by place.
    const result = productId
      ? await saveOpening({ productId, lines: first ? flattenOpeningLines(first.product, first.lines) : [] })
      : await saveBulkOpening(
          filled.map(({ product, lines }) => ({
            productId: product.id,
            qtyByPlace: mergeOpeningLinesToPlaceQty(product, lines),
          })),
        );
    // Leaves before the drafts are cleared, so everything typed is still there for another try.
    if (!result.ok) return setRefusal(result.reason);
    toastStockSaved(
      `opening stock for ${filled.length === 1 ? first?.product.name : counted(filled.length, 'product')}`,
    );
    // Clears just the products that were sent; a typed product without a quantity keeps its draft.
    setDrafts((drafts) => ({ ...drafts, ...Object.fromEntries(filled.map(({ product }) => [product.id, undefined])) }));
  });

  // With no products at all this text is not used, as the list then shows its own empty state.
  let nothing = 'No product matches that search.';
  if (offered.length === 0)
    nothing = productId ? 'That product is not in this outlet’s stock.' : 'Every product has its opening stock.';
  return (
    <BayloftScreen
      subtitle="The first quantity at a place that has never held the product."
      maxWidth={FORM_SCREEN_WIDE_MAX_WIDTH}
      {...(!productId && { searchQuery: search, onSearchChange: setSearch })}
      searchPlaceholder={PRODUCT_SEARCH_PLACEHOLDER}
      actions={
        productId
          ? [{ key: 'all', label: 'Catalog', icon: 'list-outline', onPress: () => router.replace('/bayloft/opening') }]
          : undefined
      }
      footer={
        offered.some((product) => linesOf(product).length > 0) && (
          <>
            <RefusalNote reason={refusal ?? note} onDismiss={dismiss} />
            {!productId && <p className="muted">{counted(filled.length, 'product')}</p>}
            <PrimaryButton label="Save opening" disabled={!isOnline} loading={save.busy} onPress={save.run} />
          </>
        )
      }
    >
      <OfflineNotice>{OPENING_OFFLINE_HINT}</OfflineNotice>
      <fieldset disabled={save.busy} style={{ minWidth: 0 }}>
        <VirtualList
          label="Catalog"
          gap={12}
          rowHeight={200}
          rows={productId ? offered : offered.filter((product) => productMatchesOpeningQuery(product, search))}
          empty={
            products.length > 0 ? (
              <EmptyState icon="cube-outline" title={nothing} />
            ) : (
              <NoProducts description="What you add can get its first quantity here." />
            )
          }
          renderRow={(product) => (
            <OpeningProduct
              product={product}
              places={places}
              lines={linesOf(product)}
              onChange={(lines) => {
                recordMeaningfulActivity();
                setDrafts((drafts) => ({ ...drafts, [product.id]: lines }));
              }}
            />
          )}
        />
      </fieldset>
    </BayloftScreen>
  );
}
