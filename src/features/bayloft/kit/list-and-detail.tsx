/*
 * Lays out a list beside the detail of its chosen row, and supplies the rows and titles that go
 * into them. `useSelectedRow` keeps the choice as a key and looks the row up in the present list,
 * so the detail shows fresh data after a reload. The caller turns that row into `detail`, and
 * whether `detail` is there decides if the layout counts as having a selection.
 */
import { type ComponentProps, type ReactNode, useState } from 'react';
import type { BayloftProduct } from '#services/bayloft/model.ts';
import {
  AvatarListRow,
  Button,
  DetailPane,
  EmptyState,
  type FirstRecord,
  ListPane,
  MasterDetailShell,
  Row,
  Stack,
  Text,
  useMasterDetailSplit,
} from '#ui/index.ts';

/**
 * Used by both `useSplit` and the shell, so that the back button disappears at the same width at
 * which the panes stand side by side.
 */
const SPLIT_MIN_PX = 768;

export const PRODUCT_SEARCH_PLACEHOLDER = 'Search product, SKU, or barcode';

/** The chosen row, which is forgotten once the list no longer holds it. */
export function useSelectedRow<Item>(rows: readonly Item[], keyOf: (row: Item) => string) {
  const [key, setKey] = useState<string>();
  const selected = key === undefined ? undefined : rows.find((row) => keyOf(row) === key);
  // Set during render, so React renders again at once with no key. The check for undefined ends
  // this after one pass. A row that vanishes and returns later is not chosen again.
  if (key !== undefined && !selected) setKey(undefined);
  // Called without a row, the setter clears the choice.
  return [selected, (row?: Item) => setKey(row && keyOf(row))] as const;
}

export const useSplit = (): boolean => useMasterDetailSplit(SPLIT_MIN_PX);

/**
 * `Row` is a type parameter here and in `ListAndDetail`, while the `<Row>` in the markup there is
 * the imported component; types and values do not clash.
 */
interface ListAndDetailProps<Row> extends FirstRecord<Row> {
  filters: ReactNode;
  children: ReactNode;
  /** Of the chosen row. On a phone it covers the list. */
  detail: ReactNode;
  back: { title: string; label: string; onPress(): void };
  emptyDetail: ComponentProps<typeof EmptyState>;
}

export function ListAndDetail<Row>(props: ListAndDetailProps<Row>) {
  const { filters, children, detail, first, openFirst, back, emptyDetail } = props;
  const split = useSplit();
  const backRow = !split && (
    <Row>
      <Button size="sm" variant="ghost" icon="arrow-back" aria-label={back.label} onPress={back.onPress}>
        {back.title}
      </Button>
    </Row>
  );
  // `detail` must be empty when nothing is chosen, or the shell would take it for a selection.
  // Closing the shell and pressing the back button both run `back.onPress`, which has to clear the
  // choice.
  return (
    <MasterDetailShell
      splitMinWidth={SPLIT_MIN_PX}
      hasSelection={Boolean(detail)}
      first={first}
      openFirst={openFirst}
      master={<ListPane header={filters}>{children}</ListPane>}
      detail={detail && <DetailPane header={backRow}>{detail}</DetailPane>}
      onClose={back.onPress}
      emptyDetail={<EmptyState {...emptyDetail} />}
    />
  );
}

type ProductRowProps = Omit<ComponentProps<typeof AvatarListRow>, 'title'> & { product: BayloftProduct };

export const pictureOf = (product: BayloftProduct) => ({
  avatarImageUrl: product.imageUrl,
  avatarThumbnailUrl: product.imageThumbnailUrl,
  avatarLocalPath: product.imagePath,
});

/**
 * The caller's props are spread last and can replace the defaults, the picture included. The title
 * is left out of the type, so it stays the product's name.
 */
export const ProductRow = ({ product, ...row }: ProductRowProps) => (
  <AvatarListRow
    variant="inset"
    showChevron
    title={product.name}
    sign="cube-outline"
    {...pictureOf(product)}
    {...row}
  />
);

/**
 * `minWidth: 0` lets the text shrink inside the flex row, so a long unbroken name wraps instead of
 * pushing the children out.
 */
export const DetailTitle = ({ title, line, children }: { title: string; line: string; children?: ReactNode }) => (
  <Row justify="space-between" align="flex-start">
    <Stack gap={2} style={{ minWidth: 0, overflowWrap: 'anywhere' }}>
      <Text as="h2" variant="xl" weight="bold">
        {title}
      </Text>
      <Text tone="muted">{line}</Text>
    </Stack>
    {children}
  </Row>
);
