/*
 * Draws a product's thumbnail by mapping its fields to the shared one, seeded by id so that
 * renaming keeps the seed.
 */
import type { BayloftProduct } from '#services/bayloft/model.ts';
import { ProductListThumb } from '#ui/index.ts';

export const ProductThumb = ({ product, size }: { product: BayloftProduct; size?: number }) => (
  <ProductListThumb
    name={product.name}
    seed={product.id}
    imageUrl={product.imageUrl}
    thumbnailUrl={product.imageThumbnailUrl}
    localPath={product.imagePath}
    size={size}
  />
);
