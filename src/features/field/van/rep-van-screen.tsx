/*
 * Shows the rep the stock in their own van as a searchable list of cards, with the van's name and
 * its counts on top. The lines come from the shared van hook, and a refresh asks the cloud again
 * through it. Whether a van is assigned decides both the heading and which empty notice appears.
 */
import { counted } from '#lib/quantity.ts';
import { displayVanInventoryName } from '#services/field/van/van-names.ts';
import type { BagStockLine } from '#services/inventory/van-stock.ts';
import {
  FIELD_STOCK_EMPTY_CATALOG_TITLE,
  FIELD_STOCK_EMPTY_MESSAGE,
  FIELD_STOCK_UNASSIGNED_MESSAGE,
} from '#services/till/checkout/field-sell-gate.ts';
import { FORM_SCREEN_SETTINGS_MAX_WIDTH, Text } from '#ui/index.ts';
import { FieldListPage } from '../list-page/field-list-page.tsx';
import type { ListModel } from '../list-page/list-model.ts';
import { useMyVan } from '../use-my-van.ts';
import { renderVanLine } from './van-line.tsx';

/**
 * Search looks at the name, SKU and barcode, so a scanned code finds its line too.
 */
const MODEL: ListModel<BagStockLine> = { searchTexts: (line) => [line.product_name, line.sku, line.barcode] };

const EMPTY = {
  icon: 'cube-outline',
  title: FIELD_STOCK_EMPTY_CATALOG_TITLE,
  hint: FIELD_STOCK_EMPTY_MESSAGE,
} as const;
const UNASSIGNED = { icon: 'cube-outline', title: 'No Van Inventory', hint: FIELD_STOCK_UNASSIGNED_MESSAGE } as const;

export function RepVanScreen() {
  // Not quiet, so a denied permission is not suppressed here as it is by the hook's default.
  const query = useMyVan({ quiet: false });
  const van = query.data;
  return (
    <FieldListPage
      maxWidth={FORM_SCREEN_SETTINGS_MAX_WIDTH}
      onRefresh={query.refresh}
      rows={{ ...query, data: van?.lines }}
      model={MODEL}
      searchPlaceholder="Search products…"
      columns={[]}
      asCards
      keyExtractor={(line) => line.product_id}
      renderCard={renderVanLine}
      empty={van?.gate.assigned ? EMPTY : UNASSIGNED}
      noMatch={{ title: 'No matching products' }}
      lead={
        van?.gate.assigned && (
          <div>
            <Text as="h2" variant="lg" weight="bold" lines={2}>
              {displayVanInventoryName(van.name)}
            </Text>
            <Text as="p" tone="muted" numeric>
              {counted(van.lines.length, 'product')} · {counted(van.unitCount, 'unit')}
            </Text>
          </div>
        )
      }
    />
  );
}
