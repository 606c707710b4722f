// The latest shelf photos, where another screen shows a few of them.
import { useState } from 'react';
import { useLocalQuery } from '#features/shared/use-local-query.ts';
import { router } from '#features/shell/navigation.tsx';
import { FIELD_ACTIVITY_REPORT_COPY as COPY, type ShelfPhotoTile } from '#services/field/reports/activity-rows.ts';
import { loadRecentShelfPhotos } from '#services/field/reports/shelf-photos.ts';
import { Button, Card, Icon, Pressable, Row, Section, Stack, Text } from '#ui/index.ts';
import { MerchandisingPhotoLightbox, ShelfPhoto } from './lightbox.tsx';
import styles from './photos.module.css';
import { usePhotoViewer } from './use-photo-viewer.ts';

const SHELF_PHOTOS_ROUTE = '/field-merchandising-gallery';

/**
 * Tiles are an empty list both while loading and when nothing was found, so callers can map over
 * them at once. They must ask isKnown to tell the two apart: it means here that the query has
 * finished, not that permissions are settled.
 */
function useRecentPhotos(days: number, customerId?: string) {
  const { storeId, viewer, key } = usePhotoViewer();
  const photos = useLocalQuery(
    (db) => loadRecentShelfPhotos({ storeId, viewer, customerId }, days, db),
    [key, days, customerId],
  );
  return { scope: viewer.scope, tiles: (!photos.loading && photos.data) || [], isKnown: !photos.loading };
}

/** `onlyIfAny` is for a page that is also that of customers whom no rep visits. */
export function CustomerShelfPhotos({ customerId, onlyIfAny }: { customerId: string; onlyIfAny?: boolean }) {
  // Looks back 90 days. The gallery behind "See all" opens on its own preset, so it may list other
  // photos than these.
  const { scope, tiles, isKnown } = useRecentPhotos(90, customerId);
  const [open, setOpen] = useState<ShelfPhotoTile | null>(null);
  // With onlyIfAny the section also stays hidden while loading, as the list is empty then; it
  // appears once a photo is found. Without it, the section shows at once with a loading text.
  if (scope === 'none' || (onlyIfAny && tiles.length === 0)) return null;
  // The customer id goes along as a route parameter, which the gallery reads to show this customer
  // alone. With no tiles the value is false, so the section gets no button.
  const seeAll = tiles.length > 0 && (
    <Button
      size="sm"
      variant="ghost"
      title="See all"
      aria-label="See all shelf photos"
      onPress={() => router.push({ pathname: SHELF_PHOTOS_ROUTE, params: { customerId } })}
    />
  );
  // At most six thumbnails are drawn, however many were loaded.
  return (
    <Section title={COPY.customerShelfTitle} action={seeAll}>
      <Row gap="sm" wrap>
        {tiles.length === 0 && <Text tone="muted">{isKnown ? COPY.customerShelfEmpty : 'Loading…'}</Text>}
        {tiles.slice(0, 6).map((tile) => (
          <Pressable
            key={tile.photoId}
            aria-label={`Open shelf photo from ${tile.businessDate}`}
            onPress={() => setOpen(tile)}
          >
            <ShelfPhoto url={tile.photoUrl} className={styles.thumb} />
          </Pressable>
        ))}
      </Row>
      <MerchandisingPhotoLightbox photo={open} onClose={() => setOpen(null)} />
    </Section>
  );
}

/**
 * Meant for viewers of the whole store: a rep who sees only their own photos gets nothing here.
 * The thumbnails are plain images, because the whole card is one press target leading to the
 * gallery. The number counts all loaded tiles, so 9 photos show as 9 beside four thumbnails, and
 * it stays blank until the load has finished.
 */
export function StoreMerchandisingGalleryPanel() {
  const { scope, tiles, isKnown } = useRecentPhotos(30);
  if (scope !== 'store') return null;
  return (
    <Card accessibilityLabel="Open shelf photos" onPress={() => router.push(SHELF_PHOTOS_ROUTE)}>
      <Stack gap="sm">
        <Row gap="sm">
          <Icon name="images-outline" />
          <Text weight="semiBold" style={{ flex: 1 }}>
            {COPY.galleryTitle}
          </Text>
          <Text tone="muted" numeric>
            {isKnown && tiles.length}
          </Text>
          <Icon name="chevron-forward" />
        </Row>
        <Row gap="sm" className={styles.smallThumbs}>
          {tiles.length === 0 && <Text tone="muted">{isKnown ? 'No photos yet' : 'Loading…'}</Text>}
          {tiles.slice(0, 4).map((tile) => (
            <ShelfPhoto key={tile.photoId} url={tile.photoUrl} className={styles.smallThumb} />
          ))}
        </Row>
      </Stack>
    </Card>
  );
}
