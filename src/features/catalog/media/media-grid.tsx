/*
 * Lays out pictures of the media library as tiles in a grid. The grid hands the wished column
 * count to the stylesheet, and each tile draws one asset from its props. Tiles keep no state; what
 * can be done with one depends on the callbacks its parent passes.
 */
import type { CSSProperties, ReactNode } from 'react';
import { withUnbrokenFigures } from '#lib/quantity.ts';
import type { MediaAsset } from '#services/catalog/media-library.ts';
import { IconButton, Pressable, ProductImage, Text } from '#ui/index.ts';
import styles from './media.module.css';

/** Fewer columns than `columns` where the names would not fit. */
export const MediaGrid = ({ columns, children }: { columns: number; children: ReactNode }) => (
  <div className={styles.grid} style={{ '--most': columns } as CSSProperties}>
    {children}
  </div>
);

const SQUARE = { width: '100%', height: 'auto', aspectRatio: 1, display: 'grid', background: 'var(--surface)' };

export function MediaTile({ asset, onPress, onMenu }: { asset: MediaAsset; onPress?(): void; onMenu?(): void }) {
  // Without `onPress` the face is a plain div and offers nothing to press. The menu button stands
  // beside the face, not in it, so pressing the menu does not also press the tile.
  const Face = onPress ? Pressable : 'div';
  // The extension becomes the badge: a path ending in '.webp' gives 'WEBP'. A missing path or a
  // longer ending gives undefined, and the badge says 'Image'.
  const kind = /\.(\w{3,4})$/.exec(asset.image_path ?? '')?.[1]?.toUpperCase();
  return (
    <div className={styles.tile}>
      <Face className={styles.face} onClick={onPress}>
        <span className={styles.picture}>
          <ProductImage imageUrl={asset.image_url} thumbnailUrl={asset.thumbnail_url} style={SQUARE} />
          <span className={styles.badge} aria-hidden>
            {asset.status === 'archived' ? 'Archived' : (kind ?? 'Image')}
          </span>
        </span>
        <Text variant="sm" weight="semiBold" lines={2}>
          {withUnbrokenFigures(asset.name)}
        </Text>
        <Text variant="xs" tone="muted" lines={1}>
          {asset.slug}
        </Text>
      </Face>
      {onMenu && (
        <span className={styles.menu}>
          <IconButton icon="ellipsis-horizontal" label={`Options for ${asset.name}`} onPress={onMenu} />
        </span>
      )}
    </div>
  );
}
