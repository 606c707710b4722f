import { pendingLocalImagePath } from '#platform/images/image-paths.ts';
import type { IconName } from '../controls/icon.tsx';
import { IconDisc } from '../controls/icon-disc.tsx';
import { cx } from '../cx.ts';
import styles from './avatar.module.css';
import { getAvatarPalette, getInitials } from './initials.ts';
import { type ImageSources, ProductImage } from './product-image.tsx';

interface PictureProps extends ImageSources {
  size?: number;
  borderRadius?: number;
  className?: string;
}

export interface AvatarProps extends PictureProps {
  name: string;
  /** Chooses the colour; the name by default. An id keeps it through a renaming. */
  seed?: string | null;
  /** Of a thing: only people and businesses are known by initials. */
  sign?: IconName;
}

function Initials({ name, seed, size, borderRadius, className }: AvatarProps & { size: number }) {
  const { background, foreground } = getAvatarPalette(seed || name || 'x');
  const fontSize = `calc(${Math.round(size * 0.36)}px * var(--signs))`;
  return (
    <span
      aria-hidden
      className={cx(styles.avatar, className)}
      style={{ width: size, height: size, borderRadius, backgroundColor: background, color: foreground, fontSize }}
    >
      {getInitials(name)}
    </span>
  );
}

/** A person's or a business's picture, or its initials on a colour of its own. */
export function Avatar({ size = 36, borderRadius = 999, ...props }: AvatarProps) {
  const { sign, imageUrl, thumbnailUrl, className } = props;
  const localPath = pendingLocalImagePath(props.localPath);
  const withoutPicture = sign ? (
    <IconDisc icon={sign} size={size} className={className} style={{ borderRadius }} />
  ) : (
    <Initials {...props} size={size} borderRadius={borderRadius} />
  );
  if (!imageUrl && !thumbnailUrl && !localPath) return withoutPicture;
  return (
    <ProductImage
      imageUrl={imageUrl}
      thumbnailUrl={thumbnailUrl}
      localPath={localPath}
      className={className}
      style={{ width: size, height: size, borderRadius }}
      showLoading={false}
      fallback={withoutPicture}
    />
  );
}

/** The picture of goods, or their sign. */
export const ProductListThumb = ({ size = 36, borderRadius = Math.round(size * 0.3), ...picture }: PictureProps) => (
  <Avatar name="" sign="cube-outline" size={size} borderRadius={borderRadius} {...picture} />
);
