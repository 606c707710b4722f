/*
 * Draws one stock line of a bag as a list row. The SKU goes under the product name, or the barcode
 * when there is no SKU, and the quantity is in base units.
 */
import { countText } from '#lib/trade/goods/unit-counts.ts';
import { firstText } from '#lib/values.ts';
import type { BagStockLine } from '#services/inventory/van-stock.ts';
import { AvatarListRow } from '#ui/index.ts';

export const renderVanLine = (line: BagStockLine) => (
  <AvatarListRow
    variant="inset"
    sign="cube-outline"
    title={line.product_name}
    subtitle={firstText(line.sku, line.barcode)}
    trailingValue={countText({ quantity: line.quantity_base, unit: line.unit ?? '' })}
    avatarImageUrl={line.image_url}
    avatarThumbnailUrl={line.image_thumbnail_url}
    avatarLocalPath={line.image_path}
  />
);
