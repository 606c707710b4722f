/*
 * Shows a product's photo and falls back step by step when a source is missing or fails to load.
 * The path on the device is resolved first, which for a kept photo means an asynchronous read. The
 * result and the two URLs then become a short list of sources, and each load error moves on to the
 * next, until the icon or the given fallback is left. A key made of the inputs starts this over
 * whenever one of them changes.
 */
import { type ComponentProps, memo, type ReactNode, useEffect, useState } from 'react';
import { attempt } from '#lib/attempt.ts';
import { KEPT_PHOTO_PREFIX } from '#platform/images/image-paths.ts';
import { Icon } from '../controls/icon.tsx';
import { Spinner } from '../controls/progress.tsx';
import { cx } from '../cx.ts';
import { imageHooks } from './hooks.ts';
import styles from './product-image.module.css';

export const PRODUCT_IMAGE_SIZES = {
  thumbnail: { side: 48, glyph: 20 },
  small: { side: 80, glyph: 28 },
  medium: { side: 120, glyph: 36 },
  large: { side: 200, glyph: 48 },
};

export interface ImageSources {
  imageUrl?: string | null;
  thumbnailUrl?: string | null;
  localPath?: string | null;
}

interface FrameProps extends ComponentProps<'span'> {
  size?: keyof typeof PRODUCT_IMAGE_SIZES;
  borderRadius?: number;
}

interface ProductImageProps extends ImageSources, Pick<FrameProps, 'size' | 'borderRadius' | 'className' | 'style'> {
  /** `contain` lets the goods stand free. */
  fit?: 'cover' | 'contain';
  /** Only where no name stands beside it. */
  alt?: string;
  showLoading?: boolean;
  fallback?: ReactNode;
}

/** What to try, in order: a copy on the device, and once after it the picture in the cloud. */
function productImageSources({ localPath, thumbnailUrl, imageUrl }: ImageSources): string[] {
  const cached = (url?: string | null) => url && imageHooks.getCachedImageUriSync(url);
  const remote = thumbnailUrl || imageUrl;
  // The device comes first: the given path, then a cached thumbnail, then a cached full picture.
  // Only without these is the remote address the first source.
  const first = localPath || cached(thumbnailUrl) || cached(imageUrl) || remote;
  if (!first) return [];
  return remote && remote !== first && !/^https?:/i.test(first) ? [first, remote] : [first];
}

function useVisibleImage(url: string | null | undefined): void {
  useEffect(() => {
    if (!url) return;
    imageHooks.retainVisibleImageUrl(url);
    // Runs when the URL changes or the picture unmounts, so that each retain is matched by one
    // release of the same URL.
    return () => imageHooks.releaseVisibleImageUrl(url);
  }, [url]);
}

function Frame({ size = 'medium', borderRadius = 12, className, style, children, ...rest }: FrameProps) {
  const { side } = PRODUCT_IMAGE_SIZES[size];
  // One dimension in `style` is enough to drop the preset square; otherwise a lone width would be
  // paired with a height nobody asked for.
  const preset = style?.width === undefined && style?.height === undefined ? { width: side, height: side } : {};
  return (
    <span className={cx(styles.frame, className)} style={{ ...preset, borderRadius, ...style }} {...rest}>
      {children}
    </span>
  );
}

const NoPicture = ({ size = 'medium', fallback }: ProductImageProps) =>
  fallback ?? <Icon name="image-outline" size={PRODUCT_IMAGE_SIZES[size].glyph} color="var(--neutral-subtle)" />;

function Picture(props: ProductImageProps) {
  const { size, fit = 'cover', alt = '', showLoading = true, borderRadius, className, style } = props;
  // Worked out once per mount. Later props don't alter the list, which is why the parent has to
  // change the key.
  const [sources] = useState(() => productImageSources(props));
  const [failures, setFailures] = useState(0);
  const [loaded, setLoaded] = useState(false);
  useVisibleImage(props.thumbnailUrl);
  useVisibleImage(props.imageUrl);

  // `failures` is the index of the source in use. Past the end this is undefined, and the frame
  // shows the fallback and is hidden from screen readers.
  const source = sources[failures];
  return (
    <Frame size={size} borderRadius={borderRadius} className={className} style={style} aria-hidden={!source}>
      {source && (
        <img
          key={source}
          src={source}
          alt={alt}
          loading="lazy"
          decoding="async"
          draggable={false}
          style={{ objectFit: fit }}
          onLoad={() => setLoaded(true)}
          onError={() => setFailures(failures + 1)}
        />
      )}
      {source && !loaded && showLoading && <Spinner className={styles.loading} />}
      {(!source || (!loaded && !showLoading)) && <NoPicture {...props} />}
    </Frame>
  );
}

/** A photo that waits for its upload is read from the database first. Any other path is shown as it is. */
function useShowablePath(path: string | null | undefined): string | null | undefined {
  const isKept = path?.startsWith(KEPT_PHOTO_PREFIX);
  const [read, setRead] = useState<{ path: string; url?: string | null }>();
  useEffect(() => {
    if (!path || !isKept) return;
    let isCurrent = true;
    void attempt('[ProductImage] Could not read the photo:', () => imageHooks.keptPhotoUrl(path)).then(
      (url) => isCurrent && setRead({ path, url }),
    );
    // A read that ends after the path has changed or the component is gone must not set the state.
    return () => {
      isCurrent = false;
    };
  }, [path, isKept]);
  if (!isKept) return path;
  // While the read runs, or when the last result belongs to another path, this is null, so an
  // earlier photo never appears under a new path.
  return read?.path === path ? read?.url : null;
}

export const ProductImage = memo(function ProductImage(props: ProductImageProps) {
  const localPath = useShowablePath(props.localPath);
  const { size, borderRadius, className, style } = props;
  if (!localPath && !props.thumbnailUrl && !props.imageUrl) {
    return (
      <Frame size={size} borderRadius={borderRadius} className={className} style={style} aria-hidden>
        <NoPicture {...props} />
      </Frame>
    );
  }
  // The first part stays empty until the path can be shown. When a kept photo has been read the
  // key changes, and `Picture` mounts anew with the photo as its first source and no failures
  // counted.
  const key = [localPath && props.localPath, props.thumbnailUrl, props.imageUrl].join('\n');
  return <Picture key={key} {...props} localPath={localPath} />;
});
