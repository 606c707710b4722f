/*
 * Lists the outlet's products with their code, base unit and, for those who may see it, cost. One
 * filtered list, made from the products and the search text, feeds the rows, the empty message and
 * the CSV export, so the file holds just what the search has left. Units are read separately and
 * joined by id, which lets products appear before their units are known. Permissions decide on the
 * buttons for adding an item and for opening its units.
 */
import { useMemo, useState } from 'react';
import { usePermission, useSeesCost } from '#features/auth/use-permission.ts';
import { useLocalQuery } from '#features/shared/use-local-query.ts';
import { router, useSafeBackHandler } from '#features/shell/navigation.tsx';
import { useTillCurrency } from '#features/till/use-till-currency.ts';
import { buildCsv, spreadsheetText } from '#lib/csv.ts';
import { formatCurrency, plainAmount } from '#lib/money.ts';
import { holdsSearch } from '#lib/search.ts';
import { errorMessage } from '#lib/values.ts';
import { loadGlobalUnitCatalog } from '#services/catalog/units/unit-catalog.ts';
import { reportExportService } from '#services/reports/report-export.ts';
import {
  Button,
  Icon,
  IconButton,
  ListRow,
  LoadState,
  Page,
  ProductListThumb,
  SearchField,
  StatusBadge,
  showInfo,
  Text,
  useAction,
  VirtualList,
  WORDS_TO_COME,
} from '#ui/index.ts';
import { type OutletProduct, useOutletProducts } from './use-outlet-products.ts';

const skuOf = ({ sku }: OutletProduct) => sku || 'NO-SKU';

export function CatalogueScreen() {
  const currency = useTillCurrency();
  const { can } = usePermission();
  const seesCost = useSeesCost();
  const products = useOutletProducts();
  const units = useLocalQuery((db) => loadGlobalUnitCatalog('[CatalogueScreen]', db), []).data;
  const [search, setSearch] = useState('');
  // Unread products give an empty list, which also disables the export button. The search looks at
  // the name, the code as shown and the barcode.
  const shown = useMemo(
    () => products.data?.filter((item) => holdsSearch(search, item.name, skuOf(item), item.barcode)) ?? [],
    [products.data, search],
  );
  // Undefined both while the units are unread and when no unit has the product's id; renderRow
  // tells the two apart.
  const unitOf = (item: OutletProduct) => units?.find(({ id }) => id === item.base_uom_id)?.abbr;

  const download = useAction(() => {
    // Name, code and unit go through spreadsheetText, while the cost is written as a plain amount.
    // A missing cost is exported as 0.
    const rows = shown.map((item) => [
      ...[item.name, skuOf(item), unitOf(item)].map(spreadsheetText),
      ...(seesCost ? [plainAmount(item.cost_cents ?? 0)] : []),
    ]);
    // Must keep the order and the condition of the row cells: four columns for those who see costs
    // and three for others. A change to one side alone would put values under the wrong heading.
    const headers = ['Name', 'SKU', 'Base unit', ...(seesCost ? ['Cost'] : [])];
    // The failure is caught here and shown as a message, so the action itself ends normally.
    return reportExportService
      .exportCsv('catalogue', buildCsv(headers, rows))
      .catch((error) => showInfo('Export failed', errorMessage(error)));
  });

  function renderRow(item: OutletProduct) {
    // Until the units are read, the badge holds a placeholder. After that, a product whose unit
    // isn't found has no badge.
    const unit = units ? unitOf(item) : WORDS_TO_COME;
    return (
      <ListRow
        variant="inset"
        leading={
          <ProductListThumb
            imageUrl={item.image_url}
            thumbnailUrl={item.image_thumbnail_url}
            localPath={item.image_path}
          />
        }
        title={item.name}
        subtitle={<Text mono>{skuOf(item)}</Text>}
        value={seesCost ? formatCurrency(item.cost_cents, currency) : undefined}
        note={unit && <StatusBadge label={unit} />}
        trailing={
          can('products', 'update') && (
            <Button
              size="sm"
              variant="ghost"
              aria-label={`Units of ${item.name}`}
              onPress={() => router.push({ pathname: '/product/[id]/units', params: { id: item.id } })}
            >
              <span className="wide-only">Units</span>
              <Icon name="chevron-forward" size={16} />
            </Button>
          )
        }
      />
    );
  }

  // Whether the list is empty is judged by the filtered rows and not by the products read, so a
  // search without hits shows its own message. A search of only spaces counts as no search for
  // that wording.
  return (
    <Page
      subtitle="Item Definitions"
      onBack={useSafeBackHandler('/warehouse')}
      toolbar={<SearchField data-wants-codes placeholder="Search catalogue..." value={search} onChange={setSearch} />}
      actions={
        <>
          <IconButton icon="download-outline" label="Export" disabled={shown.length === 0} onPress={download.run} />
          {can('products', 'create') && (
            <Button
              size="chrome"
              icon="add"
              title="Add Item"
              onPress={() => router.push('/product/create?from=warehouse')}
            />
          )}
        </>
      }
    >
      <LoadState
        of={products}
        empty={search.trim() ? 'No product matches that search.' : 'No products defined.'}
        isEmpty={() => shown.length === 0}
      >
        {() => <VirtualList surface label="Products" rows={shown} renderRow={renderRow} />}
      </LoadState>
    </Page>
  );
}
