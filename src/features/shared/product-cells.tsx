// What lists and tables of products show alike.
import type { ComponentProps } from 'react';
import { formatCurrency } from '#lib/money.ts';
import { type AvatarProps, Money, ProductListThumb, Text } from '#ui/index.ts';

interface PicturedProduct {
  id: string;
  name: string;
  imageUrl?: string | null;
  imageThumbnailUrl?: string | null;
  imagePath?: string | null;
}

export const ProductThumb = ({
  product,
  ...look
}: { product: PicturedProduct } & Pick<AvatarProps, 'size' | 'borderRadius'>) => (
  <ProductListThumb
    imageUrl={product.imageUrl}
    thumbnailUrl={product.imageThumbnailUrl}
    localPath={product.imagePath}
    {...look}
  />
);

export const CodeCell = ({ code }: { code: string | null }) => (
  <Text variant="sm" mono lines={1}>
    {code?.trim() || '—'}
  </Text>
);

interface MoneyCellProps extends Pick<ComponentProps<typeof Money>, 'currency' | 'weight'> {
  cents: number;
  /** Any amount below this fits the column. */
  fitsBelowCents: number;
}

/** `Money` measures itself and draws again, which every row that scrolls in would pay for. */
export const MoneyCell = ({ fitsBelowCents, ...money }: MoneyCellProps) =>
  Math.abs(money.cents) < fitsBelowCents ? (
    <Text weight={money.weight} numeric>
      {formatCurrency(money.cents, money.currency)}
    </Text>
  ) : (
    <Money {...money} />
  );
