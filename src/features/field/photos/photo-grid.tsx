/*
 * Lays out photo tiles with chips to narrow them by rep and by stop, and opens the pressed one in
 * the lightbox. Both filters are passed together to one filter function, while the chip options
 * are drawn from the tiles as received. The filters and the open photo are local state, so they
 * last only while the grid is mounted.
 */
import { useState } from 'react';
import { Chips } from '#features/shared/chips.tsx';
import { filterMerchandisingPhotos, type ShelfPhotoTile } from '#services/field/reports/activity-rows.ts';
import { EmptyState, MetaTitle, Pressable, Stack, Text } from '#ui/index.ts';
import { MerchandisingPhotoLightbox, ShelfPhoto } from './lightbox.tsx';
import {
  SHELF_PHOTOS_EMPTY_COPY,
  SHELF_PHOTOS_EMPTY_HINT,
  shelfPhotosCaption,
  shelfPhotosMetaLine,
  uniqueShelfPhotoFilterOptions,
} from './photo-labels.ts';
import styles from './photos.module.css';

/**
 * Each key names both a tile field and an entry of the filters state. The const assertion keeps
 * the keys literal, which lets them index both with type checks.
 */
const FILTERS = [
  { key: 'agentId', title: 'Sales Rep', label: 'Shelf photos Sales Reps' },
  { key: 'customerId', title: 'Stop', label: 'Shelf photos stops' },
] as const;

export function MerchandisingPhotoGrid({ tiles }: { tiles: readonly ShelfPhotoTile[] }) {
  const [filters, setFilters] = useState({ agentId: '', customerId: '' });
  // The tile itself is held, not its index, so the open photo stays the same when the list
  // changes.
  const [open, setOpen] = useState<ShelfPhotoTile | null>(null);
  const shown = filterMerchandisingPhotos(tiles, filters);

  return (
    <Stack gap="md">
      {FILTERS.map(({ key, title, label }) => {
        // Options come from tiles and not from shown. Otherwise choosing one rep would remove the
        // others from the row, and switching would need a step back through All. A row with a
        // single option is hidden, since it could narrow nothing.
        const options = uniqueShelfPhotoFilterOptions(tiles, key);
        // A filter that is set keeps its row, or nothing could clear it.
        return (
          (options.length > 1 || filters[key] !== '') && (
            <Stack key={key} gap="xs">
              <MetaTitle>{title}</MetaTitle>
              <Chips
                label={label}
                options={[{ id: '', label: 'All' }, ...options]}
                value={filters[key]}
                onChange={(id) => setFilters({ ...filters, [key]: id })}
              />
            </Stack>
          )
        );
      })}
      {shown.length === 0 && (
        <EmptyState icon="images-outline" title={SHELF_PHOTOS_EMPTY_COPY} description={SHELF_PHOTOS_EMPTY_HINT} />
      )}
      <div className={styles.grid}>
        {shown.map((tile) => (
          <Pressable
            key={tile.photoId}
            className={styles.tile}
            aria-label={`Open ${shelfPhotosCaption(tile)} merchandising photo`}
            onPress={() => setOpen(tile)}
          >
            <ShelfPhoto url={tile.photoUrl} />
            <Text weight="semiBold" lines={1}>
              {shelfPhotosCaption(tile)}
            </Text>
            <Text variant="sm" tone="muted" lines={1}>
              {shelfPhotosMetaLine(tile)}
            </Text>
          </Pressable>
        ))}
      </div>
      <MerchandisingPhotoLightbox photo={open} onClose={() => setOpen(null)} />
    </Stack>
  );
}
