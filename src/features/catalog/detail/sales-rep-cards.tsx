/*
 * Shows a product to somebody who sells on the road: general facts, stock and prices, all for
 * reading only. The facts are built column by column and those without a value drop out, while the
 * stock and price cards are the ones the workspace uses, here without an editor.
 */
import { Children, type ReactNode } from 'react';
import { withEach } from '#lib/values.ts';
import { formatProductExpiry, normalizeExpiryKind } from '#services/catalog/products/expiry.ts';
import {
  type GeneralColumn,
  PRODUCT_TEXTS,
  type ProductText,
  productText,
} from '#services/catalog/products/product-columns.ts';
import type { ProductDetails } from '#services/catalog/products/product-details.ts';
import { ProductWorkspaceCard, SettingsRow } from '../form/workspace-card.tsx';
import { useCategoryLabel } from './general-fields.tsx';
import { PriceAndUnitsCard } from './price-cards.tsx';
import { StockCard } from './stock-card.tsx';

/**
 * Either is enough: an agent gets this view in every mode, and in `field` mode every role does.
 */
export const isSalesRepCatalogReadOnly = (member: { memberRole: string | null; workspaceMode: string }): boolean =>
  member.memberRole === 'agent' || member.workspaceMode === 'field';

/** What somebody who sells on the road needs to know, and no control. */
export function SalesRepCards({ details, currency }: { details: ProductDetails; currency: string }) {
  const { product } = details;
  // An empty value gives no row, so no label is left standing alone.
  const fact = (label: string, value: string | null | undefined, stacked = false) =>
    value && (
      <SettingsRow label={label} stacked={stacked}>
        {value}
      </SettingsRow>
    );
  // Columns that come with `lines` get a stacked row.
  const text = (column: ProductText) => {
    const { label, lines } = productText(column);
    return fact(label, product[column], lines !== undefined);
  };
  // Without a date there is nothing to format, and the row is left out.
  const expiry =
    product.expires_on && formatProductExpiry(product.expires_on, normalizeExpiryKind(product.expiry_kind));
  /** In their order. Null: it stands beside another, or is no concern of theirs. */
  const facts: Record<GeneralColumn, ReactNode> = withEach(
    {
      name: null,
      sku: text('sku'),
      barcode: text('barcode'),
      shelf_label_id: fact('Shelf label', product.shelf_label_name),
      taxonomy_leaf_id: fact('Category', useCategoryLabel(product.taxonomy_leaf_id)),
      spec_values: null,
      expires_on: fact('Shelf life', expiry),
      expiry_kind: null,
      low_stock_threshold: null,
      tax_exempt: null,
    },
    PRODUCT_TEXTS,
    text,
  );
  // `Children.toArray` drops the nulls and gives the remaining rows the keys that a plain array of
  // elements lacks.
  return (
    <>
      <ProductWorkspaceCard title="General" defaultExpanded>
        {Children.toArray(Object.values(facts))}
      </ProductWorkspaceCard>
      <StockCard details={details} readOnly />
      <PriceAndUnitsCard details={details} currency={currency} />
    </>
  );
}
