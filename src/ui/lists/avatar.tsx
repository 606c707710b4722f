import { pendingLocalImagePath } from '#platform/images/image-paths.ts';
import { cx } from '../cx.ts';
import styles from './avatar.module.css';
import { getAvatarPalette, getInitials } from './initials.ts';
import { type ImageSources, ProductImage } from './product-image.tsx';

/** The unit in "Baked beans 400 g" is no word to take an initial from. */
const SIZE = /\b\d[\d.,]*\s*([mk]?g|[mc]?l|ltrs?|litres?|[mc]?m|oz|lbs?|pcs?)\b/gi;

export interface AvatarProps extends ImageSources {
  name: string;
  /** Chooses the colour; the name by default. An id keeps it through a renaming. */
  seed?: string | null;
  size?: number;
  borderRadius?: number;
  className?: string;
}

/** A thing's picture, or its initials on a colour of its own. */
export function ProductListThumb(props: AvatarProps) {
  const { name, seed, imageUrl, thumbnailUrl, size = 36, borderRadius = Math.round(size * 0.3), className } = props;
  const { background, foreground } = getAvatarPalette(seed || name || 'x');
  const localPath = pendingLocalImagePath(props.localPath);
  const box = { width: size, height: size, borderRadius };
  const initials = (
    <span
      aria-hidden
      className={cx(styles.avatar, className)}
      style={{ ...box, backgroundColor: background, color: foreground, fontSize: Math.round(size * 0.36) }}
    >
      {getInitials(name.replace(SIZE, '') || name)}
    </span>
  );
  if (!imageUrl && !thumbnailUrl && !localPath) return initials;
  return (
    <ProductImage
      {...{ imageUrl, thumbnailUrl, localPath, className }}
      style={box}
      showLoading={false}
      fallback={initials}
    />
  );
}

/** The same for a person or a business: round. */
export const Avatar = (props: AvatarProps) => <ProductListThumb borderRadius={999} {...props} />;
