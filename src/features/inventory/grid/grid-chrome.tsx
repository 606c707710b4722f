// What stands above the inventory tab's list: its figures, its notices and its two panels.

import { usePermission, useSeesCost } from '#features/auth/use-permission.ts';
import { Chips } from '#features/shared/chips.tsx';
import { jobLabel } from '#services/auth/permissions/jobs.ts';
import type { InventoryStockFilter } from '#services/catalog/stock/inventory-list.ts';
import {
  Banner,
  Button,
  FilterChip,
  HorizontalCarouselScrollView,
  MetaTitle,
  moneyFigure,
  PageStats,
  Stack,
} from '#ui/index.ts';
import type { InventoryGridModel } from './use-inventory-grid.ts';

/**
 * The optional figures may be undefined while they load.
 */
interface InventoryStatStripProps {
  currencyCode: string;
  totalValueCents?: number;
  /** Whose stock is counted. */
  place: string;
  inStock?: number;
  lowStock?: number;
  outOfStock?: number;
  stockFilter: InventoryStockFilter;
  onToggleStock(status: 'in_stock' | 'low_stock'): void;
}

/** A figure that is not known yet is a dash. */
export function InventoryStatStrip(props: InventoryStatStripProps) {
  // Only outOfStock has a default: when unknown it drops the hint, while the other counts must
  // stay undefined to show their dash.
  const { currencyCode, totalValueCents, place, inStock, lowStock, outOfStock = 0, stockFilter, onToggleStock } = props;
  const seesCost = useSeesCost();
  // Rounds to whole cents before formatting, so 1999.6 is handed on as 2000. An unknown total is
  // tested against undefined, so a real 0 is still shown as money.
  const worth = totalValueCents === undefined ? { value: '—' } : moneyFigure(Math.round(totalValueCents), currencyCode);
  // Builds a figure that is also a filter button. A count of 0 reads "0", since only a missing one
  // turns into the dash.
  const filterCell = (key: 'in_stock' | 'low_stock', label: string, count: number | undefined) => ({
    label,
    value: String(count ?? '—'),
    selected: stockFilter === key,
    // Hands over its own key and leaves it to the caller what a second press does.
    onPress: () => onToggleStock(key),
  });
  // The value at cost is left out entirely for those who may not see costs. Products that are out
  // are not part of the low figure, so with 3 of them the hint says "3 more out of stock".
  return (
    <PageStats
      items={[
        ...(seesCost ? [{ label: 'Stock value', ...worth, hint: `At cost · ${place}` }] : []),
        filterCell('in_stock', 'In stock', inStock),
        // The menu counts both.
        {
          ...filterCell('low_stock', 'Low stock', lowStock),
          hint: outOfStock > 0 && `${outOfStock} more out of stock`,
        },
      ]}
    />
  );
}

/**
 * The fields are picked from the grid's model, so their types follow it.
 */
interface InventoryNoticesProps extends Pick<InventoryGridModel, 'readOnly' | 'collapsedToAll' | 'handoff'> {
  onShowAll(): void;
}

/**
 * The notices don't exclude each other, so a read-only visitor who came from product details can
 * see two at once.
 */
export function InventoryNotices({ readOnly, collapsedToAll, handoff, onShowAll }: InventoryNoticesProps) {
  // The role may still be unknown, and the banner then words it as the one with the fallback name.
  const { role } = usePermission();
  return (
    <>
      {readOnly && (
        <Banner icon="lock-closed-outline">
          {jobLabel(role ?? 'cashier')} access is read-only here. Only store owners and managers can add products or
          change inventory.
        </Banner>
      )}
      {collapsedToAll && <Banner tone="warning">That warehouse is no longer assigned. Showing All locations.</Banner>}
      {handoff && (
        <Banner
          title="Inventory handoff"
          action={<Button size="sm" variant="secondary" title="Show all" onPress={onShowAll} />}
        >
          {handoff.action === 'adjust'
            ? `Opened from product details to adjust ${handoff.name}.`
            : `Viewing inventory context for ${handoff.name}.`}
        </Banner>
      )}
    </>
  );
}

/**
 * Offers the model's columns and marks those that are visible. The choice itself lives in the
 * model, and this panel keeps no state.
 */
export const ColumnsPanel = ({ model }: { model: InventoryGridModel }) => (
  <Stack gap="xs">
    <MetaTitle>Visible columns</MetaTitle>
    <HorizontalCarouselScrollView role="group" aria-label="Visible columns">
      {model.columns.map(({ key, label }) => (
        <FilterChip
          key={key}
          label={label}
          selected={model.visibleColumnKeys.includes(key)}
          onPress={() => model.toggleColumn(key)}
        />
      ))}
    </HorizontalCarouselScrollView>
  </Stack>
);

/**
 * The ids are the very values that the model's filter takes, and "as const" keeps them as literals
 * so that a misspelt one fails to compile.
 */
const STOCK_FILTERS = [
  { id: 'all', label: 'All stock' },
  { id: 'in_stock', label: 'In stock' },
  { id: 'low_stock', label: 'Low stock' },
  { id: 'out_of_stock', label: 'Out of stock' },
] as const;

const ACTIVITY_FILTERS = [
  { id: 'active', label: 'Active' },
  { id: 'inactive', label: 'Inactive' },
  { id: 'all', label: 'All' },
] as const;

/**
 * Each chip writes straight to the model, so there is no draft to apply or discard. Stock status
 * and activity are set independently of each other.
 */
export const FiltersPanel = ({ model }: { model: InventoryGridModel }) => (
  <Stack gap="md">
    <Chips
      titled
      label="Stock status"
      options={STOCK_FILTERS}
      value={model.stockFilter}
      onChange={model.setStockFilter}
    />
    <Chips
      titled
      label="Product activity"
      options={ACTIVITY_FILTERS}
      value={model.activityFilter}
      onChange={model.setActivityFilter}
    />
  </Stack>
);
