/*
 * Lets someone choose a stored picture from a sheet with a search field. The settled search term,
 * the business, the outlet and the page size make the filter of the first page. Each page runs its
 * own query and draws its follower beneath itself, so the list is a chain of nested components,
 * not one merged array.
 */
import { useState } from 'react';
import { useCloudQuery } from '#features/shared/use-cloud-query.ts';
import { useSettled } from '#features/shared/use-settled.ts';
import { loadGalleryColumns } from '#services/catalog/gallery-columns.ts';
import { MEDIA_PAGE_SIZE, type MediaAsset, type MediaFilter } from '#services/catalog/media-library.ts';
import { businessMediaQuery } from '#services/catalog/queries.ts';
import { Button, LoadState, SearchField, Sheet, Stack, useResponsive } from '#ui/index.ts';
import { MediaGrid, MediaTile } from './media-grid.tsx';

interface MediaPickerProps {
  merchantId: string;
  storeId?: string | null;
  /** The caller closes the picker and attaches the picture, asking first if the cloud says that others use it. */
  onSelect(asset: MediaAsset): void;
  onClose(): void;
}

interface PagesProps extends Pick<MediaPickerProps, 'onSelect'> {
  filter: MediaFilter & { merchantId: string };
  columns: number;
}

/** One page, and under it the next once that is asked for. */
function Pages({ filter, columns, onSelect }: PagesProps) {
  // Kept by each page for its own follower. A page without a next cursor is the last, and shows
  // neither button nor follower.
  const [wantsMore, setWantsMore] = useState(false);
  return (
    <LoadState
      shape="cards"
      of={useCloudQuery(businessMediaQuery, filter)}
      isEmpty={({ items }) => items.length === 0}
      empty={filter.q ? 'No picture of that name' : 'No pictures yet'}
    >
      {({ items, next_cursor: cursor }) => (
        <>
          <MediaGrid columns={columns}>
            {items.map((asset) => (
              <MediaTile key={asset.id} asset={asset} onPress={() => onSelect(asset)} />
            ))}
          </MediaGrid>
          {cursor && wantsMore && <Pages filter={{ ...filter, cursor }} columns={columns} onSelect={onSelect} />}
          {cursor && !wantsMore && <Button variant="secondary" title="Show more" onPress={() => setWantsMore(true)} />}
        </>
      )}
    </LoadState>
  );
}

export function ProductMediaPickerModal({ merchantId, storeId, onSelect, onClose }: MediaPickerProps) {
  const [search, setSearch] = useState('');
  // Also the key of the first page: a new term remounts the chain, so followers opened for the old
  // search do not stay open.
  const q = useSettled(search);
  const wide = !useResponsive().isMobile;
  // Sets the page size too: if a page were 24 pictures, 5 columns would round up to 5 rows and ask
  // for 25.
  const columns = loadGalleryColumns(wide);
  // Whole lines, so that no gap opens where two pages meet.
  const limit = Math.ceil(MEDIA_PAGE_SIZE / columns) * columns;
  // On a narrow screen the second term wins below 300px of height, where 92% would leave less than
  // 24px free.
  const height = `min(${wide ? 85 : 92}dvh, 100dvh - 24px)`;
  return (
    <Sheet visible title="Image Gallery" width={1040} style={{ height }} onClose={onClose}>
      <Stack>
        <SearchField washed placeholder="Search pictures" value={search} onChange={setSearch} />
        <Pages key={q} filter={{ merchantId, storeId, q, limit }} columns={columns} onSelect={onSelect} />
      </Stack>
    </Sheet>
  );
}
