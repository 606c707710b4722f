import { pendingLocalImagePath } from '#platform/images/image-paths.ts';
import type { IconName } from '../controls/icon.tsx';
import { IconDisc } from '../controls/icon-disc.tsx';
import { InitialsDisc, type InitialsDiscProps } from './initials-disc.tsx';
import { type ImageSources, ProductImage } from './product-image.tsx';

type PictureProps = ImageSources & Pick<InitialsDiscProps, 'size' | 'borderRadius' | 'className'>;

export interface AvatarProps extends InitialsDiscProps, ImageSources {
  /** Of a thing: only people and businesses are known by initials. */
  sign?: IconName;
}

/** A person's or a business's picture, or its initials on a colour of its own. */
export function Avatar({ size = 36, borderRadius = 999, ...props }: AvatarProps) {
  const { sign, imageUrl, thumbnailUrl, className } = props;
  const localPath = pendingLocalImagePath(props.localPath);
  const withoutPicture = sign ? (
    <IconDisc icon={sign} size={size} className={className} style={{ borderRadius }} />
  ) : (
    <InitialsDisc {...props} size={size} borderRadius={borderRadius} />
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
