/*
 * Shows the stock history next to the detail of one chosen document. The provider's documents are
 * filtered by dates, type and linked product, then listed as they are or flattened into rows that
 * each name a product. Both lists identify a document by the same key, so a choice outlives a
 * change of grouping. The route gives the starting product, document and grouping; from then on
 * the filters and the choice are local state, until a link with other parameters arrives.
 */
import { useMemo, useState } from 'react';
import { ISOLATION_DEPOT_ROUTE } from '#features/inventory/inventory-links.ts';
import { OlderSalesNotice } from '#features/shared/older-sales-notice.tsx';
import { ProductThumb } from '#features/shared/product-cells.tsx';
import { router, useRouteParams } from '#features/shell/navigation.tsx';
import { formatStoreDateTime } from '#lib/calendar/index.ts';
import { counted } from '#lib/quantity.ts';
import { toIso } from '#lib/time.ts';
import { LEDGER_ROWS_SHOWN } from '#services/bayloft/documents.ts';
import { type BayloftDocument, type BayloftProduct, byId } from '#services/bayloft/model.ts';
import {
  formatMovementQty,
  movementDocumentListSubtitle,
  movementQtyBadgeTone,
  movementRowSubtitle,
  movementTitle,
} from '#services/bayloft/movement-words.ts';
import {
  buildProductTimelines,
  filterDocuments,
  flattenMovementRows,
  isInRange,
  movementDocumentKey,
  resolveMovementDateRange,
} from '#services/bayloft/movements.ts';
import { Banner, Button, ListRow, type PageHeaderAction, Stack, Text, VirtualList } from '#ui/index.ts';
import { useBayloft } from '../bayloft-provider.tsx';
import { BayloftScreen } from '../kit/bayloft-screen.tsx';
import { ListAndDetail, useSplit } from '../kit/list-and-detail.tsx';
import { MovementDetail } from './movement-detail.tsx';
import { MovementFilters, type MovementView } from './movement-filters.tsx';

/**
 * Built once outside the components, since the handlers need nothing but the router.
 */
const ACTIONS: PageHeaderAction[] = [
  { key: 'receive', label: 'Receive', icon: 'enter-outline', onPress: () => router.push('/bayloft/receive') },
  { key: 'count', label: 'Count', icon: 'clipboard-outline', onPress: () => router.push('/bayloft/count') },
  {
    key: 'depot',
    label: 'Isolation Depot',
    icon: 'warning-outline',
    onPress: () => router.push(ISOLATION_DEPOT_ROUTE),
  },
];

/**
 * The type is part of the key along with the id, so a choice is compared on both.
 */
const keyOf = ({ type, id }: BayloftDocument) => movementDocumentKey(type, id);

function productCount({ lines }: BayloftDocument): string {
  // A product on several lines counts once: lines for cola, cola and soap make 2 products.
  const { size } = new Set(lines.map(({ productId }) => productId));
  return counted(size, 'product');
}

/** The product that the history is narrowed to, and where it stands now. */
function ProductStanding({ product, onDismiss }: { product: BayloftProduct; onDismiss(): void }) {
  const { documents, locations, balances } = useBayloft();
  // One product goes in, so only the first timeline is taken. It is undefined when none is built,
  // hence the `?.` below, and the banner then shows just the product's name.
  const [timeline] = buildProductTimelines([product], documents, locations, balances);
  return (
    <Banner
      icon="funnel-outline"
      title={product.name}
      onDismiss={onDismiss}
      action={
        <Button
          size="sm"
          variant="secondary"
          title="All changes"
          onPress={() => router.push({ pathname: '/inventory-reports', params: { productId: product.id } })}
        />
      }
    >
      {timeline?.onHand.map(({ name, qty }) => `${name} ${qty}`).join(' · ')}
      {timeline?.lastAt && ` · Last moved ${formatStoreDateTime(timeline.lastAt)}`}
    </Banner>
  );
}

export function MovementsScreen() {
  // The parameters become initial state, which React reads only on mounting. All three are
  // therefore in the key: when one changes, Movements is mounted anew, with filters at their
  // defaults and nothing chosen yet.
  const { productId, doc, view } = useRouteParams();
  // The screen stays mounted, and each new link to it starts afresh.
  return <Movements key={`${productId}:${doc}:${view}`} productId={productId} doc={doc} byRef={view === 'document'} />;
}

function Movements({ productId, doc, byRef }: { productId?: string; doc?: string; byRef: boolean }) {
  const { documents, products, locations } = useBayloft();
  const split = useSplit();
  // Only the starting value; the chips change `view.grouping` afterwards without touching the
  // route.
  const grouping = byRef ? 'document' : 'product';
  const [view, setView] = useState<MovementView>({ grouping, preset: 'all', from: '', to: '', type: 'all' });
  /** Null once the detail was closed; until the first choice, the linked document shows. */
  const [chosenKey, choose] = useState<string | null>();
  // Undefined without a `productId`, and also when no product has that id. In both cases there is
  // no banner and the rows are built for all products.
  const product = byId(products, productId);

  // `view` is handed over for its `from` and `to`, which the custom preset needs.
  const range = useMemo(() => resolveMovementDateRange(view.preset, undefined, view), [view]);
  // Uses the id of the product that was found and not the raw parameter, so that the filter, the
  // rows and the banner agree on whether the history is narrowed.
  const listed = useMemo(
    () => filterDocuments(documents, { ...range, type: view.type, productId: product?.id }),
    [documents, range, view.type, product],
  );
  const rows = useMemo(() => {
    const all = flattenMovementRows(listed, locations, product ? [product] : products);
    // A row has an `at` of its own, so it is tested against the range again even though its
    // document has passed the filter.
    return all.filter(({ at }) => isInRange(at, range));
  }, [listed, locations, product, products, range]);
  // Undefined falls back to the link, which has only an id to go by; null equals no key, so
  // nothing is selected; a string is matched by type and id. The search is in `listed`, so a
  // filter that drops the chosen document takes its detail away, and lifting the filter brings it
  // back, because `chosenKey` is kept.
  const selected = chosenKey === undefined ? byId(listed, doc) : listed.find((each) => keyOf(each) === chosenKey);
  // Spread into the rows of both lists. Product rows pass the key of their document, so when one
  // document gives three rows, all three are marked together and open the same detail. Rows are
  // marked only in the split layout.
  const choice = (key: string) => ({
    selected: split && selected && keyOf(selected) === key,
    onPress: () => choose(key),
  });
  // Read from the unfiltered documents, so the line under the list stays the same whatever the
  // filters. It relies on the documents running from newest to oldest, and is left out when there
  // are none.
  const oldest = documents.at(-1);

  // The two lists below have different keys, so a change of grouping mounts a new list and does
  // not hand documents to the one that was drawing product rows.
  return (
    <BayloftScreen
      early={!productId}
      subtitle="Green is in. Red is out. Tap a movement for the full receive or sale."
      scrollable={false}
      actions={ACTIONS}
    >
      <ListAndDetail
        filters={
          <>
            {product && <ProductStanding product={product} onDismiss={() => router.replace('/bayloft/movements')} />}
            <MovementFilters view={view} onChange={(change) => setView({ ...view, ...change })} />
            <OlderSalesNotice from={range.startMs === null ? null : toIso(range.startMs)} />
          </>
        }
        detail={selected && <MovementDetail document={selected} />}
        first={listed[0]}
        openFirst={(document) => choose(document ? keyOf(document) : null)}
        back={{ title: 'Movements', label: 'Back to movements list', onPress: () => choose(null) }}
        emptyDetail={{
          icon: 'swap-vertical-outline',
          title: 'Movement details',
          description:
            'Tap a movement on the left to see what happened, who did it, and every product on that same receive, sale, or count.',
        }}
      >
        {view.grouping === 'product' ? (
          <VirtualList
            key="product"
            label="Movements"
            rows={rows}
            keyExtractor={({ type, key }) => movementDocumentKey(type, key)}
            empty="No movements match those filters."
            renderRow={(row) => (
              <ListRow
                leading={<ProductThumb product={row.product} />}
                title={row.product.name}
                subtitle={movementRowSubtitle(row)}
                value={formatMovementQty(row.type, row.qty, row.product)}
                valueTone={movementQtyBadgeTone(row.qty)}
                note={movementTitle(row)}
                {...choice(movementDocumentKey(row.type, row.documentId))}
              />
            )}
          />
        ) : (
          <VirtualList
            key="document"
            label="Refs"
            rows={listed}
            keyExtractor={keyOf}
            empty="No refs match those filters."
            renderRow={(document) => (
              <ListRow
                title={movementTitle(document)}
                subtitle={movementDocumentListSubtitle(document)}
                note={productCount(document)}
                showChevron
                {...choice(keyOf(document))}
              />
            )}
          />
        )}
        {oldest && (
          <Stack padding={16}>
            <Text as="p" variant="xs" tone="muted" align="center">
              History shows the latest {LEDGER_ROWS_SHOWN} stock changes, back to {formatStoreDateTime(oldest.at)}.
            </Text>
          </Stack>
        )}
      </ListAndDetail>
    </BayloftScreen>
  );
}
