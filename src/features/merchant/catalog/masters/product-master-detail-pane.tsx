/*
 * Shows one catalog product read-only: its identity and status, listing counts, stored fields and
 * a price line for each outlet listing. The pane keeps no state and writes nothing itself;
 * editing, managing listings and deleting go to callbacks from the parent. Amounts come in cents
 * and are formatted on the way out, the base price in the business currency and an outlet's price
 * in the currency of that outlet.
 */
import { formatPrice } from '#lib/money.ts';
import { masterListingCounts } from '#services/catalog/masters.ts';
import type { CatalogProduct } from '#services/cloud/business/catalogs.ts';
import { Button, KeyValueList, LinkButton, PageStats, Section, StatusBadge, Text } from '#ui/index.ts';
import { MerchantGradientButton, RecordIdentity } from '../../kit/index.ts';
import { useBusinessCurrency, useOutletCurrency } from '../../use-outlet-picker.ts';

interface DetailProps {
  item: CatalogProduct;
  /**
   * Missing or empty text shows as a dash in the Catalog row.
   */
  catalogName?: string;
  canDelete: boolean;
  onEdit(): void;
  onManageListings(): void;
  /**
   * The delete button needs this handler as well as canDelete; without either one it is not
   * rendered.
   */
  onDelete?(): void;
}

/** An offer shows the price that it replaces, as on the register. */
function OutletPrice({ cents, listCents, currency }: { cents: number; listCents: number; currency: string }) {
  // The list price is struck through only if the charged price is strictly lower. Cents 900 with
  // listCents 1000 shows both; 1000 with 1000, or 1100 with 1000, shows cents alone.
  return (
    <>
      {cents < listCents && (
        <Text variant="sm" tone="muted" numeric>
          <s>{formatPrice(listCents, currency)}</s>{' '}
        </Text>
      )}
      {formatPrice(cents, currency)}
    </>
  );
}

export function ProductMasterDetailPane({
  item,
  catalogName,
  canDelete,
  onEdit,
  onManageListings,
  onDelete,
}: DetailProps) {
  const currency = useBusinessCurrency();
  // A lookup from store id to currency. The hook is called once here because hooks may not run
  // inside the map callback below, where the lookup is used for each listing.
  const currencyAt = useOutletCurrency();
  // An activeCount of 3 with an outletCount of 5 reads "3/5" under Selling. An outletCount of 0
  // also hides the outlet section.
  const { outletCount, listedCount, activeCount } = masterListingCounts(item.listings);
  const price = formatPrice(item.base_price_cents, currency);
  // A unit count of 0 shows as a dash because that field uses ||, while missing stock reads 0
  // because it uses ??. A listing without its own price_cents is compared with the base price, so
  // an offer can still show what it replaces. For an inactive listing the price gives way to
  // words: "Delisted" if is_listed is still set, otherwise "Not listed".
  return (
    <>
      <RecordIdentity sign="cube-outline" id={item.id} name={item.name} line={price}>
        <StatusBadge label={item.is_active ? 'Active' : 'Inactive'} tone={item.is_active ? 'success' : 'danger'} />
      </RecordIdentity>
      <PageStats
        even
        items={[
          { label: 'Selling', value: `${activeCount}/${outletCount}` },
          { label: 'Listed', value: String(listedCount) },
          { label: 'Units', value: String(item.sellable_unit_count || '—') },
        ]}
      />
      <KeyValueList
        items={[
          { label: 'Catalog', value: catalogName || '—' },
          { label: 'SKU', value: item.sku || '—' },
          { label: 'Barcode', value: item.barcode || '—' },
          { label: 'Qty', value: String(item.stock_quantity ?? 0) },
          { label: 'UoM', value: item.uom_name || '—' },
          { label: 'Base price', value: price },
        ]}
      />
      {outletCount > 0 && (
        <Section title="Outlet listings">
          <KeyValueList
            items={item.listings.map((listing) => ({
              label: listing.store_name || listing.store_id,
              value: listing.is_active ? (
                <OutletPrice
                  cents={listing.effective_price_cents}
                  listCents={listing.price_cents ?? item.base_price_cents}
                  currency={currencyAt(listing.store_id)}
                />
              ) : (
                <Text tone="muted">{listing.is_listed ? 'Delisted' : 'Not listed'}</Text>
              ),
            }))}
          />
        </Section>
      )}
      <MerchantGradientButton label="Edit product" icon="create-outline" iconPosition="start" onPress={onEdit} />
      <LinkButton onPress={onManageListings}>Manage outlet listings</LinkButton>
      {canDelete && onDelete && (
        <Button variant="danger" icon="trash-outline" title="Delete product" needsNetwork onPress={onDelete} />
      )}
    </>
  );
}
