/*
 * Lists a product's units with a price or a dash for each, base first and then packs from the
 * largest factor down. The base chosen from the rows that are kept also names what the packs are
 * counted in. A unit without its own price may get one from the piece price and its factor. With
 * `canManage`, the rows and the section button all lead to `onManage`.
 */
import { unitName } from '#lib/trade/goods/unit-name.ts';
import { firstNumber, isFlagOn } from '#lib/values.ts';
import { pluralUnitLabel } from '#services/catalog/units/unit-labels.ts';
import { ListRow, Text } from '#ui/index.ts';
import { ProductTabSection } from './product-tab-section.tsx';

interface UnitItem {
  id: string;
  uom_id: string;
  display_name?: string | null;
  uom_name?: string | null;
  uom_abbreviation?: unknown;
  conversion_factor?: number | string | null;
  allow_selling?: unknown;
  allow_buying?: unknown;
  sell_price_cents?: number | null;
}

interface ProductUnitsSummaryProps {
  items: readonly UnitItem[];
  baseUomId?: string | null;
  productPriceCents?: number | null;
  formatCurrency(cents: number): string;
  canManage?: boolean;
  onManage(): void;
}

/**
 * A result of 0, null or NaN falls back to 1, so such a unit counts as a single piece.
 */
const factorOf = (item: UnitItem) => firstNumber(item.conversion_factor) || 1;

export function ProductUnitsSummary({
  items,
  baseUomId,
  productPriceCents,
  formatCurrency,
  canManage,
  onManage,
}: ProductUnitsSummaryProps) {
  const isSingle = (item: UnitItem) => item.uom_id === baseUomId || factorOf(item) === 1;
  // A single piece stays even with both flags off, since the packs are described in terms of it.
  const shown = items.filter((item) => isFlagOn(item.allow_selling) || isFlagOn(item.allow_buying) || isSingle(item));
  // Without a single piece, the first kept unit stands in as base. It is undefined only when
  // nothing is shown.
  const base = shown.find(isSingle) ?? shown[0];
  const isBase = (item: UnitItem) => isSingle(item) || item.uom_id === base?.uom_id;
  // A pack without a price of its own sells for its pieces.
  const pieceCents = productPriceCents ?? shown.find(isSingle)?.sell_price_cents;
  // `filter` made a new array, so sorting in place leaves `items` alone. Base rows come first and
  // the factor only breaks ties: packs of 6 and 24 come out as 24, 6.
  shown.sort((a, b) => Number(isBase(b)) - Number(isBase(a)) || factorOf(b) - factorOf(a));

  return (
    <ProductTabSection
      title="Units"
      hint="Base and packs for this product."
      cta={
        canManage ? { label: 'Manage Units', icon: 'options-outline', variant: 'soft', onPress: onManage } : undefined
      }
    >
      <div>
        {shown.map((item) => {
          const isPriced = pieceCents != null && (isBase(item) || isFlagOn(item.allow_selling));
          // A stored price wins, even 0. Otherwise 125 cents a piece at factor 12 gives 1500. A
          // pack that is not sold stays null and shows a dash.
          const cents = item.sell_price_cents ?? (isPriced ? Math.round(pieceCents * factorOf(item)) : null);
          return (
            <ListRow
              key={item.id}
              title={unitName(item)}
              subtitle={
                isBase(item) ? 'Base' : `1 = ${Number(factorOf(item).toFixed(2))} ${pluralUnitLabel(unitName(base))}`
              }
              value={cents == null ? '—' : formatCurrency(cents)}
              {...(canManage && { onPress: onManage, accessibilityLabel: `Manage ${unitName(item)}` })}
            />
          );
        })}
        {shown.length === 0 && (
          <Text as="p" tone="muted">
            No units yet.{canManage && ' Tap Manage Units to add a base unit.'}
          </Text>
        )}
      </div>
    </ProductTabSection>
  );
}
