// A van or a till beside a sale: where it was made.
import { firstText } from '#lib/values.ts';
import {
  type SaleOrigin,
  saleOriginIconName,
  saleOriginLabel,
  saleOriginPersonLabel,
} from '#services/sales/sale-origin.ts';
import { Icon, Row, Text, type TextProps, Tooltip } from '#ui/index.ts';

interface IconLook {
  size?: number;
  color?: string;
}

export function SaleOriginIcon({
  origin,
  size = 14,
  color,
  focused,
}: IconLook & { origin: SaleOrigin; focused?: boolean }) {
  // Only a van changes its icon when focused; any other origin keeps its usual one. A colour
  // passed in wins over both defaults.
  const isVan = origin === 'field';
  const name = isVan && focused ? 'truck' : saleOriginIconName(origin);
  return <Icon name={name} size={size} color={color ?? (isVan ? 'var(--primary-ink)' : 'var(--neutral)')} />;
}

/**
 * The label serves twice: as the tooltip for a pointer and as the accessible name of the span,
 * since the icon alone carries no words.
 */
export function SaleOriginBadge({ origin, compact }: { origin: SaleOrigin; compact?: boolean }) {
  const label = saleOriginLabel(origin);
  return (
    <Tooltip text={label}>
      <span role="img" aria-label={label} aria-description="Sale origin" style={{ display: 'inline-flex' }}>
        <SaleOriginIcon origin={origin} size={compact ? 14 : 16} />
      </span>
    </Tooltip>
  );
}

/** A chosen chip sets the colour of its words, and the icon follows. */
export function SaleOriginFilterIcon({
  filter,
  selected,
  size,
  color,
}: IconLook & { filter: 'all' | SaleOrigin; selected?: boolean }) {
  // 'all' is no origin and has no icon. Returning here also narrows the filter to a SaleOrigin for
  // the icon below.
  if (filter === 'all') return null;
  return (
    <SaleOriginIcon
      origin={filter}
      size={size}
      focused={selected}
      color={color ?? (selected ? 'currentColor' : undefined)}
    />
  );
}

export function SalespersonOriginLabel({
  name,
  origin,
  ...text
}: TextProps & { name?: string | null; origin: SaleOrigin }) {
  // The row is announced as one image with one label, so the icon and the name are not read out
  // separately. Text props are spread after `lines`, so a caller can allow more than one.
  return (
    <Row gap="xs" role="img" aria-label={saleOriginPersonLabel(name, origin)}>
      <SaleOriginIcon origin={origin} />
      <Text lines={1} {...text}>
        {firstText(name) ?? 'Unassigned'}
      </Text>
    </Row>
  );
}
