/*
 * Shows a merchant's pictures as a searchable, paged grid with a column stepper and ways to add a
 * picture. One hook builds the whole gallery and hands back body and footer apart, so the full
 * page can put the footer in its own frame while the panel sets it straight under the body. Search
 * text, pager, column count and dialogs all come from a single useProductMediaGallery call, keyed
 * by the merchant and the outlet picker's store.
 */
import { MediaGrid, MediaTile } from '#features/catalog/media/media-grid.tsx';
import { ProductMediaGalleryModals } from '#features/catalog/media/product-media-gallery-modals.tsx';
import { useProductMediaGallery } from '#features/catalog/media/use-product-media-gallery.ts';
import { Button, EmptyState, IconButton, LoadState, NoResults, Row, SearchField, Text } from '#ui/index.ts';
import { MerchantPage, WithMerchant } from '../kit/index.ts';
import { useMerchantOutletPicker } from '../use-outlet-picker.ts';

export const ProductMediaGalleryScreen = () => <WithMerchant>{(id) => <Gallery merchantId={id} />}</WithMerchant>;

function Gallery({ merchantId }: { merchantId: string }) {
  const { body, footer, reload } = useGalleryParts(merchantId);
  return (
    <MerchantPage footer={footer} onRefresh={reload}>
      {body}
    </MerchantPage>
  );
}

/** The gallery inside another page. */
export function AssetGalleryPanel({ merchantId }: { merchantId: string }) {
  // The reload function is not taken here, so refreshing stays with the page around the panel.
  const { body, footer } = useGalleryParts(merchantId);
  return (
    <>
      {body}
      <div>{footer}</div>
    </>
  );
}

/**
 * The footer is false once the loaded list is empty and no filter is set. While data is still
 * undefined the length test reads undefined !== 0, so the footer already stands during the first
 * load. With a filter it stays even over zero results.
 */
function useGalleryParts(merchantId: string) {
  const gallery = useProductMediaGallery(merchantId, useMerchantOutletPicker().storeId);
  const { media, columns, pager, canCreate } = gallery;
  const isOffline = media.needsNetwork;

  // Without a picture the page itself offers the first one.
  const footer = (gallery.isFiltered || media.data?.items.length !== 0) && (
    <Row wrap grow justify="space-between">
      <Row justify="center" style={{ flex: '1 1 160px' }}>
        <IconButton icon="chevron-back" label="Previous page" disabled={!pager.previous} onPress={pager.previous} />
        <Text numeric>Page {pager.page}</Text>
        <IconButton icon="chevron-forward" label="Next page" disabled={!pager.next} onPress={pager.next} />
      </Row>
      {canCreate && (
        <Row style={{ flex: '1 1 300px' }}>
          <Button
            style={{ flex: 1 }}
            variant="secondary"
            icon="camera-outline"
            title="Take photo"
            disabled={isOffline}
            onPress={() => gallery.capture('camera')}
          />
          <Button
            style={{ flex: 1 }}
            icon="add"
            title="Add image"
            disabled={isOffline}
            onPress={() => gallery.capture('files')}
          />
        </Row>
      )}
    </Row>
  );

  // No results under a filter and no pictures at all need different ways out: the first clears the
  // search, the second starts a capture. Without canCreate the second keeps its text but offers
  // neither button label nor camera.
  const empty = gallery.isFiltered ? (
    <NoResults onClear={() => gallery.setSearch('')} />
  ) : (
    <EmptyState
      icon="images-outline"
      title="No pictures yet"
      description="Add a picture once, and use it on any product of the business."
      actionLabel={canCreate ? 'Choose a picture' : undefined}
      onAction={() => gallery.capture('files')}
    >
      {canCreate && <Button variant="ghost" title="Use the camera" onPress={() => gallery.capture('camera')} />}
    </EmptyState>
  );

  // The steppers move the count by one and stop at the bounds: with min 2 and count 2, "Fewer
  // columns" is disabled. The modals stand beside LoadState, not inside it, so they are rendered
  // whether the list is loading, empty or filled.
  const body = (
    <>
      <SearchField placeholder="Search pictures" value={gallery.search} onChange={gallery.setSearch} />
      <Row justify="flex-end">
        <Row role="group" aria-label="Columns">
          <Text variant="sm" tone="muted">
            Pictures in a row
          </Text>
          <IconButton
            icon="remove"
            label="Fewer columns"
            disabled={columns.count <= columns.min}
            onPress={() => columns.set(columns.count - 1)}
          />
          <Text numeric>{columns.count}</Text>
          <IconButton
            icon="add"
            label="More columns"
            disabled={columns.count >= columns.max}
            onPress={() => columns.set(columns.count + 1)}
          />
        </Row>
      </Row>
      <LoadState shape="cards" of={media} isEmpty={({ items }) => items.length === 0} empty={empty}>
        {({ items }) => (
          <MediaGrid columns={columns.count}>
            {items.map((asset) => (
              <MediaTile key={asset.id} asset={asset} onMenu={() => gallery.openMenu(asset)} />
            ))}
          </MediaGrid>
        )}
      </LoadState>
      <ProductMediaGalleryModals {...gallery.modals} />
    </>
  );
  return { body, footer, reload: media.reload };
}
