import { useState } from 'react';
import { useLocalQuery } from '#features/shared/use-local-query.ts';
import { attempt } from '#lib/attempt.ts';
import { unitName } from '#lib/trade/goods/unit-name.ts';
import { typingOf } from '#lib/typed-number.ts';
import type { ProductDetails } from '#services/catalog/products/product-details.ts';
import { getGlobalTaxonomyIndex } from '#services/catalog/taxonomy/platform-catalog.ts';
import { leafLabel } from '#services/catalog/taxonomy/taxonomy-index.ts';
import { AnimatedInfield, Grid, NumberField, SelectField, Stack, TextArea } from '#ui/index.ts';
import { ProductCategoryField } from '../form/product-category-field.tsx';
import { ProductCategoryWizardModal } from '../form/product-category-wizard-modal.tsx';
import { ProductExpiryFields } from '../form/product-expiry-fields.tsx';
import { ProductTaxonomyFields } from '../form/product-taxonomy-fields.tsx';
import type { ProductEditor } from './use-product-editor.ts';

export function useCategoryLabel(leafId: string | null): string | undefined {
  const read = async () => leafId && attempt('[ProductDetail] No category label:', () => getGlobalTaxonomyIndex());
  const index = useLocalQuery([], read, [leafId]).data;
  const leaf = index ? index.leaves.find(({ id }) => id === leafId) : undefined;
  return leaf && leafLabel(leaf);
}

export function GeneralFields({ details, editor }: { details: ProductDetails; editor: ProductEditor }) {
  const { values, field, set } = editor.master;
  const { subcategoryId, specSchemaVersion, specValues, shelfLabelId, threshold, thresholdUomId } = values;
  const taxonomy = { subcategoryId, specSchemaVersion, specValues, shelfLabelId };
  const [choosing, setChoosing] = useState(false);
  const label = useCategoryLabel(subcategoryId);
  const disabled = !editor.may.masters;
  const readOnly = disabled || editor.save.busy;
  return (
    <Stack>
      <AnimatedInfield label="Name" readOnly={readOnly} {...field('name')} />
      <AnimatedInfield data-wants-codes label="SKU" readOnly={readOnly} {...field('sku')} />
      <AnimatedInfield data-wants-codes label="Barcode" readOnly={readOnly} {...field('barcode')} />
      {/* The number and its unit are set together: neither means anything beside a stored other. */}
      <Grid min={140}>
        <NumberField
          label="Low stock from"
          labelAt="inside"
          {...typingOf(details.units.some((unit) => unit.uom_id === thresholdUomId && unit.is_fractional))}
          readOnly={readOnly}
          value={threshold}
          onChange={(threshold) => set({ threshold, thresholdUomId })}
        />
        {details.units.length > 0 && (
          <SelectField
            label="Counted in"
            labelAt="inside"
            disabled={disabled}
            options={details.units.map((unit) => ({ id: unit.uom_id, label: unitName(unit) }))}
            value={thresholdUomId}
            onChange={(thresholdUomId) => set({ threshold, thresholdUomId })}
          />
        )}
      </Grid>
      <TextArea label="Description" labelAt="inside" rows={2} readOnly={readOnly} {...field('description')} />
      <ProductTaxonomyFields
        shelfLabels={details.shelfLabels}
        value={taxonomy}
        disabled={disabled}
        onChange={({ shelfLabelId }) => set({ shelfLabelId })}
      />
      <ProductCategoryField
        valueLabel={label ?? (subcategoryId && 'Category set')}
        disabled={disabled}
        onPress={() => setChoosing(true)}
      />
      <ProductExpiryFields
        kind={values.expiryKind}
        expiresOn={values.expiresOn}
        disabled={disabled}
        onKindChange={(expiryKind) => set({ expiryKind })}
        onExpiresOnChange={(expiresOn) => set({ expiresOn })}
      />
      <ProductCategoryWizardModal
        visible={choosing}
        storeId={details.storeId}
        productName={values.name}
        initialClassifier={taxonomy}
        onClose={() => setChoosing(false)}
        onSave={({ label: _, ...category }) => {
          set(category);
          setChoosing(false);
        }}
      />
    </Stack>
  );
}
