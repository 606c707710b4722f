import { formatProductExpiry, normalizeExpiryKind } from '#services/catalog/products/expiry.ts';
import type { ProductDetails } from '#services/catalog/products/product-details.ts';
import { ProductWorkspaceCard, SettingsRow } from '../form/workspace-card.tsx';
import { useCategoryLabel } from './general-fields.tsx';
import { PriceAndUnitsCard } from './price-cards.tsx';
import { StockCard } from './stock-card.tsx';

export const isSalesRepCatalogReadOnly = (member: { memberRole: string | null; workspaceMode: string }): boolean =>
  member.memberRole === 'agent' || member.workspaceMode === 'field';

/** What somebody who sells on the road needs to know, and no control. */
export function SalesRepCards({ details, currency }: { details: ProductDetails; currency: string }) {
  const { product } = details;
  const facts = {
    SKU: product.sku,
    Barcode: product.barcode,
    'Shelf label': product.shelf_label_name,
    Category: useCategoryLabel(product.taxonomy_leaf_id),
    'Shelf life':
      product.expires_on && formatProductExpiry(product.expires_on, normalizeExpiryKind(product.expiry_kind)),
    Description: product.description,
  };
  return (
    <>
      <ProductWorkspaceCard title="General" defaultExpanded>
        {Object.entries(facts).map(
          ([label, value]) =>
            value && (
              <SettingsRow key={label} label={label} stacked={label === 'Description'}>
                {value}
              </SettingsRow>
            ),
        )}
      </ProductWorkspaceCard>
      <StockCard details={details} readOnly />
      <PriceAndUnitsCard details={details} currency={currency} />
    </>
  );
}
