/*
 * Draws the general part of a product's detail page as one field per column, and sends each change
 * to the shared editor. The fields hold no values of their own: they show `editor.master.values`
 * and write back through `field` or `set`. Local state covers just whether the category dialog is
 * open. The category is stored as an id, so its readable label is looked up separately from the
 * taxonomy index.
 */
import { Children, type ReactNode, useState } from 'react';
import { useLocalQuery } from '#features/shared/use-local-query.ts';
import { useSettled } from '#features/shared/use-settled.ts';
import { attempt } from '#lib/attempt.ts';
import { barcodeWarning, typedBarcode } from '#lib/barcode.ts';
import { unitName } from '#lib/trade/goods/unit-name.ts';
import { typingOf } from '#lib/typed-number.ts';
import { withEach } from '#lib/values.ts';
import {
  type GeneralColumn,
  PRODUCT_TEXTS,
  type ProductText,
  productText,
} from '#services/catalog/products/product-columns.ts';
import type { ProductDetails } from '#services/catalog/products/product-details.ts';
import { getGlobalTaxonomyIndex } from '#services/catalog/taxonomy/platform-catalog.ts';
import { leafLabel } from '#services/catalog/taxonomy/taxonomy-index.ts';
import { Grid, NumberField, SelectField, Stack, TextArea, TextField } from '#ui/index.ts';
import { ProductCategoryField } from '../form/product-category-field.tsx';
import { ProductCategoryWizardModal } from '../form/product-category-wizard-modal.tsx';
import { ProductExpiryFields } from '../form/product-expiry-fields.tsx';
import { ProductTaxonomyFields } from '../form/product-taxonomy-fields.tsx';
import type { ProductEditor } from './use-product-editor.ts';

/**
 * Undefined while the index is loading, when it can't be read, and when the id isn't among its
 * leaves. The caller then needs a text of its own.
 */
export function useCategoryLabel(leafId: string | null): string | undefined {
  // Without an id the index isn't asked for. `attempt` takes the failure of a read, so a missing
  // label doesn't break the page.
  const read = async () => leafId && attempt('[ProductDetail] No category label:', () => getGlobalTaxonomyIndex());
  const index = useLocalQuery(read, [leafId]).data;
  // The index holds the whole taxonomy, so the one leaf is picked out here by its id.
  const leaf = index ? index.leaves.find(({ id }) => id === leafId) : undefined;
  return leaf && leafLabel(leaf);
}

/**
 * Saving isn't done here. Changes collect in the editor, whose `save.busy` and permissions decide
 * what can be typed.
 */
export function GeneralFields({ details, editor }: { details: ProductDetails; editor: ProductEditor }) {
  const { values, field, set } = editor.master;
  const { subcategoryId, specSchemaVersion, specValues, shelfLabelId, threshold, thresholdUomId } = values;
  // The four values that the shelf field and the category dialog take together. Each of them
  // writes back its own share of these.
  const taxonomy = { subcategoryId, specSchemaVersion, specValues, shelfLabelId };
  const [choosing, setChoosing] = useState(false);
  // The warning under the barcode follows this settled value, while the field itself shows each
  // keystroke at once. A half-typed code would otherwise be warned about.
  const settledBarcode = useSettled(values.barcode);
  // The field for the category falls back on "Category set" when there is an id but no label, so a
  // failed lookup doesn't look like an empty category.
  const label = useCategoryLabel(subcategoryId);
  // Follows the permission alone. The pickers use it, while the typed fields use `readOnly`, which
  // also holds them still during a save.
  const disabled = !editor.may.masters;
  const readOnly = disabled || editor.save.busy;
  // Builds the plain text fields. A column with a number of `lines` becomes a text area of that
  // height, and one without becomes a single line. The SKU is also marked with `data-wants-codes`.
  const text = (column: ProductText) => {
    const { label, lines } = productText(column);
    return lines ? (
      <TextArea label={label} rows={lines} readOnly={readOnly} {...field(column)} />
    ) : (
      <TextField
        data-wants-codes={column === 'sku' || undefined}
        label={label}
        readOnly={readOnly}
        {...field(column)}
      />
    );
  };

  /** In their order. Null: it stands beside another, or on a card of its own. */
  const fields: Record<GeneralColumn, ReactNode> = {
    ...withEach(
      {
        name: <TextField label="Name" required readOnly={readOnly} {...field('name')} />,
        sku: text('sku'),
        barcode: (
          <TextField
            data-wants-codes
            label={productText('barcode').label}
            readOnly={readOnly}
            {...field('barcode')}
            hint={barcodeWarning(settledBarcode)}
            onChange={(text) => set({ barcode: typedBarcode(text) })}
          />
        ),
        // The number and its unit are set together: neither means anything beside a stored other.
        low_stock_threshold: (
          <Grid min={140}>
            <NumberField
              label="Low stock from"
              hint="At every outlet"
              {...typingOf(details.units.some((unit) => unit.uom_id === thresholdUomId && unit.is_fractional))}
              readOnly={readOnly}
              value={threshold}
              onChange={(threshold) => set({ threshold, thresholdUomId })}
            />
            {details.units.length > 0 && (
              <SelectField
                label="Counted in"
                disabled={disabled}
                options={details.units.map((unit) => ({ id: unit.uom_id, label: unitName(unit) }))}
                value={thresholdUomId}
                onChange={(thresholdUomId) => set({ threshold, thresholdUomId })}
              />
            )}
          </Grid>
        ),
      },
      PRODUCT_TEXTS,
      text,
    ),
    shelf_label_id: (
      <ProductTaxonomyFields
        shelfLabels={details.shelfLabels}
        value={taxonomy}
        disabled={disabled}
        onChange={({ shelfLabelId }) => set({ shelfLabelId })}
      />
    ),
    taxonomy_leaf_id: (
      <ProductCategoryField
        valueLabel={label ?? (subcategoryId && 'Category set')}
        disabled={disabled}
        onPress={() => setChoosing(true)}
      />
    ),
    spec_values: null,
    expires_on: (
      <ProductExpiryFields
        kind={values.expiryKind}
        expiresOn={values.expiresOn}
        disabled={disabled}
        onKindChange={(expiryKind) => set({ expiryKind })}
        onExpiresOnChange={(expiresOn) => set({ expiresOn })}
      />
    ),
    expiry_kind: null,
    tax_exempt: null,
  };

  // `Object.values` keeps the order in which the fields were written above, so moving an entry
  // moves it on the page. `Children.toArray` drops the null entries and gives the others their
  // keys.
  return (
    <Stack>
      {Children.toArray(Object.values(fields))}
      <ProductCategoryWizardModal
        visible={choosing}
        storeId={details.storeId}
        productName={values.name}
        initialClassifier={taxonomy}
        onClose={() => setChoosing(false)}
        onSave={({ label: _, ...category }) => {
          // The label is left out, because the editor keeps the id and `useCategoryLabel` finds
          // the text from it. The rest goes in as one change, so the category and its
          // specifications stay together.
          set(category);
          setChoosing(false);
        }}
      />
    </Stack>
  );
}
