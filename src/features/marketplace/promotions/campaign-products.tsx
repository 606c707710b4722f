/*
 * Shows the products of one campaign as a table or a grid of cards, with search, status chips,
 * pages and opting in. Products come from the cloud, are filtered here, and then cut to one page
 * for whichever layout the measured width and the saved preference lead to. Opt-in state lives in
 * one hook that serves the cards, the table and the footer bar, so a switch of layout keeps the
 * selection.
 */
import { type ReactNode, useState } from 'react';
import { paginateReportRows } from '#features/reports/frame/layout-rules.ts';
import { PaginationBar } from '#features/reports/frame/report-data-table.tsx';
import { useCloudQuery } from '#features/shared/use-cloud-query.ts';
import { useTillCurrency } from '#features/till/use-till-currency.ts';
import { attemptSync } from '#lib/attempt.ts';
import { holdsSearch } from '#lib/search.ts';
import { keyValueStorage } from '#platform/storage.ts';
import type { Campaign } from '#services/marketplace/promotions/campaign-api.ts';
import { campaignProductsQuery } from '#services/marketplace/queries.ts';
import {
  DataTable,
  DetailPane,
  EmptyState,
  FilterChip,
  HelperText,
  IconButton,
  LoadState,
  MetaTitle,
  Row,
  SearchField,
  Stack,
  StatusBadge,
  StickyFooter,
  Text,
  useBoxSize,
  useTypeScale,
} from '#ui/index.ts';
import { BulkOptInBar, PromotionProductGridCard, productColumns } from './product-views.tsx';
import styles from './promotions.module.css';
import {
  GRID_PAGE_SIZE,
  LIST_PAGE_SIZE,
  PROMOTIONS_ALL_COLUMNS,
  PROMOTIONS_EMPTY_PRODUCTS,
  PROMOTIONS_EMPTY_PRODUCTS_HINT,
  PROMOTIONS_FILTERED_EMPTY_COPY,
  PROMOTIONS_FILTERED_EMPTY_HINT,
  PROMOTIONS_PRODUCTS_TITLE,
  PROMOTIONS_SEARCH_PLACEHOLDER,
  PROMOTIONS_STATUS_CHIPS,
  promotionsConstraintChips,
  promotionsGridColumns,
  promotionsProductMetaTitle,
  type StatusChip,
  shouldUsePromotionsProductCards,
  type ViewMode,
} from './promotions-view.ts';
import { useOptIns } from './use-opt-ins.ts';

/** At the standard text size. */
const LEAST_CARD_PX = 140;
/**
 * Changing this key makes devices forget the chosen view and start with the list again.
 */
const VIEW_MODE_KEY = 'promotions-view-mode';

interface CampaignProductsProps {
  storeId: string;
  campaign: Campaign;
  hint: string;
  top?: ReactNode;
}

export function CampaignProducts({ storeId, campaign, hint, top }: CampaignProductsProps) {
  const currency = useTillCurrency();
  const query = useCloudQuery(campaignProductsQuery, { storeId, campaignId: campaign.id });
  // Empty until the cloud has answered, so wherever a count would mislead, query.data is checked
  // as well.
  const products = query.data ?? [];
  // Gets every product of the campaign and not just the filtered rows or the current page.
  const optIns = useOptIns(storeId, campaign, products);
  // Search, chip and page share one state, so a new search or chip goes back to page 1 in the same
  // update. Otherwise someone on page 4 could be asking for a page that the shorter list does not
  // have.
  const [{ search, chip, page: turnedTo }, setShown] = useState({ search: '', chip: 'all' as StatusChip, page: 1 });
  // The initializer function reads storage on the first render only. Anything but 'grid',
  // including nothing saved, means the list.
  const [mode, setMode] = useState<ViewMode>(() =>
    keyValueStorage.getItem(VIEW_MODE_KEY) === 'grid' ? 'grid' : 'list',
  );
  const [boxRef, { width }] = useBoxSize();
  // A type size of 16 gives 1, and a size of 20 gives 1.25, by which the widths below are then
  // scaled.
  const textScale = useTypeScale().md / 16;

  // A product must pass both tests. 'all' skips the status test, 'opted_in' wants a subscription,
  // and any other chip wants none.
  const rows = products.filter(
    ({ name, sku, subscription }) =>
      (chip === 'all' || Boolean(subscription) === (chip === 'opted_in')) && holdsSearch(search, name, sku),
  );
  // The width has a say as well as the mode. Where even 'list' leads to cards, the button that
  // switches the view is hidden, because it would change nothing.
  const asCards = shouldUsePromotionsProductCards(width, mode);
  const cardColumns = promotionsGridColumns(width);
  // Falls back to a single column when cards would get too narrow. Four columns in 600 px give 150
  // px each, enough at a text scale of 1, but at 1.25 a card needs 175 px and the grid becomes one
  // column.
  const columns = width / cardColumns < LEAST_CARD_PX * textScale ? 1 : cardColumns;
  const pageSize = asCards ? GRID_PAGE_SIZE : LIST_PAGE_SIZE;
  // The page size depends on the layout, so the page that was asked for may not suit the other
  // one. From here on the page returned by this call is used, not turnedTo.
  const { pageRows, page, totalPages } = paginateReportRows(rows, turnedTo, pageSize);

  // The state changes before the write to storage, so the view switches whatever becomes of the
  // saving.
  function switchMode(): void {
    const next = mode === 'grid' ? 'list' : 'grid';
    setMode(next);
    attemptSync('[Promotions] saving the view', () => keyValueStorage.setItem(VIEW_MODE_KEY, next));
  }

  // Both layouts draw the same pageRows and take each product's state from optIns.stateOf. The
  // width needed for all table columns grows with the text scale.
  const list = asCards ? (
    <ul
      className={styles.grid}
      style={{
        gridTemplateColumns: `repeat(${columns}, minmax(0, 1fr))`,
      }}
    >
      {pageRows.map((row) => (
        <PromotionProductGridCard key={row.id} {...optIns.stateOf(row)} currency={currency} />
      ))}
    </ul>
  ) : (
    <DataTable
      label={PROMOTIONS_PRODUCTS_TITLE}
      rows={pageRows}
      columns={productColumns(optIns.stateOf, currency, width >= PROMOTIONS_ALL_COLUMNS * textScale)}
      selection={{ keys: optIns.selected, onChange: optIns.setSelected, nameOf: (row) => row.name }}
    />
  );
  // Tells a campaign without products from a filter that matches none, since only the second can
  // be solved by changing the search or the chip.
  const empty =
    products.length === 0 ? (
      <EmptyState icon="cube-outline" title={PROMOTIONS_EMPTY_PRODUCTS} description={PROMOTIONS_EMPTY_PRODUCTS_HINT} />
    ) : (
      <EmptyState
        icon="search-outline"
        title={PROMOTIONS_FILTERED_EMPTY_COPY}
        description={PROMOTIONS_FILTERED_EMPTY_HINT}
      />
    );
  // The bar takes up room only while something is selected.
  const footer = optIns.bar.selectedCount > 0 && (
    <StickyFooter>
      <BulkOptInBar {...optIns.bar} />
    </StickyFooter>
  );

  // The opted-in chip counts over all products, so filtering does not change it, and it waits for
  // query.data because the empty starting list would show it as zero. Pagination appears only from
  // two pages on.
  return (
    <DetailPane footer={footer} onRefresh={query.reload}>
      <Stack ref={boxRef} gap="md">
        {top}
        <Row justify="space-between" wrap>
          <div>
            <Row>
              <Text as="h2" variant="md" weight="bold">
                {PROMOTIONS_PRODUCTS_TITLE}
              </Text>
              {query.data && <MetaTitle>{promotionsProductMetaTitle(rows.length)}</MetaTitle>}
            </Row>
            <HelperText as="p">{hint}</HelperText>
          </div>
          <Row gap="xs">
            {promotionsConstraintChips(campaign, products.filter((row) => row.subscription).length).map(
              ({ key, label }) =>
                (query.data || key !== 'opted') && (
                  <StatusBadge key={key} label={label} tone={key === 'opted' ? 'neutral' : 'primary'} />
                ),
            )}
          </Row>
        </Row>
        <Row wrap>
          <div className={styles.search}>
            <SearchField
              data-wants-codes
              washed
              placeholder={PROMOTIONS_SEARCH_PLACEHOLDER}
              value={search}
              onChange={(search) => setShown({ search, chip, page: 1 })}
            />
          </div>
          {PROMOTIONS_STATUS_CHIPS.map(({ key, label }) => (
            <FilterChip
              key={key}
              label={label}
              selected={key === chip}
              onPress={() => setShown({ search, chip: key, page: 1 })}
            />
          ))}
          {!shouldUsePromotionsProductCards(width, 'list') && (
            <IconButton
              icon={asCards ? 'list-outline' : 'grid-outline'}
              label={asCards ? 'Show as a list' : 'Show as a grid'}
              onPress={switchMode}
            />
          )}
        </Row>
        <LoadState of={query} empty={empty} isEmpty={() => rows.length === 0}>
          {() => list}
        </LoadState>
        {totalPages > 1 && (
          <PaginationBar
            totalPages={totalPages}
            pageSize={pageSize}
            currentPage={page}
            totalItems={rows.length}
            onPageChange={(page) => setShown({ search, chip, page })}
          />
        )}
      </Stack>
    </DetailPane>
  );
}
