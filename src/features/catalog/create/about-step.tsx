/*
 * Draws the step of the product wizard that asks what the product is: catalog, name, codes, photo,
 * texts, category, expiry and the other outlets to sell it at. The form lives with the caller;
 * each field reads from `form` and hands a partial change to `set`. Only the open dialog is state
 * of this step, and what a dialog yields goes into the same form. Queries beside the form supply
 * similar products, outlets and shelf labels. Once `savedId` is there, catalog and outlets are
 * locked.
 */
import { Children, type ReactNode, useState } from 'react';
import { useCloudQuery } from '#features/shared/use-cloud-query.ts';
import { useLocalQuery } from '#features/shared/use-local-query.ts';
import { useSettled } from '#features/shared/use-settled.ts';
import { barcodeWarning, typedBarcode } from '#lib/barcode.ts';
import { DEFAULT_LOW_STOCK_THRESHOLD } from '#lib/trade/goods/stock-status.ts';
import { dotted, toggled, withEach } from '#lib/values.ts';
import { categoryService } from '#services/catalog/category-service.ts';
import { isProductRowActive, productService } from '#services/catalog/product-service.ts';
import {
  type GeneralColumn,
  PRODUCT_TEXTS,
  type ProductText,
  productText,
} from '#services/catalog/products/product-columns.ts';
import { catalogOutletsQuery } from '#services/catalog/queries.ts';
import {
  Banner,
  Checkbox,
  FormGroup,
  Grid,
  IconButton,
  NumberField,
  numberAsText,
  Stack,
  Switch,
  Text,
  TextArea,
  TextField,
} from '#ui/index.ts';
import { ProductCategoryField } from '../form/product-category-field.tsx';
import { ProductCategoryWizardModal } from '../form/product-category-wizard-modal.tsx';
import { ProductExpiryFields } from '../form/product-expiry-fields.tsx';
import { ProductTaxonomyFields } from '../form/product-taxonomy-fields.tsx';
import { BarcodeScannerModal } from '../scanner/barcode-scanner-modal.tsx';
import { CreateProductCatalogField } from './catalog-field.tsx';
import { PhotoSlot } from './photo-slot.tsx';
import type { ProductForm, ProductHome, SetProductForm } from './product-form.ts';
import { CREATE_PRODUCT_SIMILAR_NAME_MIN_CHARS } from './wizard-rules.ts';

interface AboutStepProps {
  form: ProductForm;
  set: SetProductForm;
  home: ProductHome;
  /** Once the product is saved, its catalog and outlets are no longer changed here. */
  savedId?: string;
}

/**
 * Null means no conflict, while an empty name is a conflict with a product whose name is not
 * known: '' gives "Already used on another product."
 */
const heldBy = (name: string | null) => (name === null ? null : `Already used on ${name || 'another product'}.`);

function SimilarProducts({ form, home, savedId }: AboutStepProps) {
  // Trimmed before it becomes a key of the query, so a space typed at the end starts no new
  // search.
  const query = form.name.trim();
  // The saved product's own id is excluded, or going back to this step would report it as similar
  // to itself.
  const { data } = useLocalQuery(
    (db) => productService.findSimilarProducts({ ...home, query, excludeProductId: savedId }, db),
    [query, home.storeId, home.merchantId, savedId],
  );
  // This has to come after the query, because hooks must run in the same order on each render. A
  // short name therefore hides the banner but does not skip the call.
  if (query.length < CREATE_PRODUCT_SIMILAR_NAME_MIN_CHARS || !data?.length) return null;
  return (
    <Banner title="You already have similar products">
      {data.map((product) => (
        <Text as="p" key={product.id}>
          {dotted(product.name, product.sku, !isProductRowActive(product) && 'Inactive')}
        </Text>
      ))}
    </Banner>
  );
}

function OtherOutlets({ form, set, home, savedId }: AboutStepProps) {
  const { isMaster, storeId, merchantId } = home;
  // An unchosen catalog is an empty string in the form and becomes null for the query, as it is
  // for a product that is no master.
  const catalogId = isMaster ? form.catalogId || null : null;
  const outlets = useCloudQuery(catalogOutletsQuery, { merchantId, storeId, catalogId }).data;
  const chosen = form.alsoListAtStoreIds;
  if (!outlets?.length) return null;
  return (
    <FormGroup title="Also sell it at">
      {outlets.map(({ id, name, catalog_listing_mode: mode }) => {
        // Such an outlet is shown ticked and locked, but its id is not added to
        // `alsoListAtStoreIds`: the tick comes from its mode and not from the form.
        const sellsAll = mode === 'auto_all';
        return (
          <Checkbox
            key={id}
            label={name}
            hint={sellsAll ? 'Sells every new product' : undefined}
            checked={sellsAll || chosen.includes(id)}
            disabled={sellsAll || Boolean(savedId)}
            onChange={() => set({ alsoListAtStoreIds: toggled(chosen, id) })}
          />
        );
      })}
    </FormGroup>
  );
}

export function AboutStep(props: AboutStepProps) {
  const { form, set, home, savedId } = props;
  const { storeId } = home;
  // One state for both dialogs, so they cannot be open together.
  const [dialog, setDialog] = useState<'scanner' | 'category' | null>(null);
  // Without a store the answer is an empty list, and the field for the labels is not drawn either.
  const shelfLabels = useLocalQuery(
    async (db) => (storeId ? categoryService.getOffered(storeId, undefined, db) : []),
    [storeId],
  );
  const close = () => setDialog(null);
  // Only the warning is worked out from this; the field itself shows `form.barcode`, so typing is
  // not held up.
  const settledBarcode = useSettled(form.barcode);
  // Typing and scanning both come through here. The conflict was found for the old code, so it is
  // cleared with the change and does not stand beside a new one.
  const setBarcode = (barcode: string) => set({ barcode, barcodeConflictName: null });

  // Makes the field for one text column, which `withEach` calls for those in `PRODUCT_TEXTS`. A
  // column with a number of lines gets a text area of that height, any other a single line.
  const text = (column: ProductText) => {
    const { label, lines } = productText(column);
    const field = { label, value: form[column], onChange: (typed: string) => set({ [column]: typed }) };
    return lines ? <TextArea rows={lines} {...field} /> : <TextField {...field} />;
  };

  /** In their order. Null: it stands beside another. */
  const fields: Record<GeneralColumn, ReactNode> = {
    ...withEach(
      {
        name: (
          <Stack>
            <TextField
              autoFocus
              label="Product name"
              required
              placeholder="Tomato paste 400 g"
              value={form.name}
              onChange={(name) => set({ name })}
            />
            <SimilarProducts {...props} />
          </Stack>
        ),
        barcode: (
          <Grid align="start">
            <TextField
              data-wants-codes
              label="Barcode"
              hint={barcodeWarning(settledBarcode) ?? 'Scan it, or leave it blank for a new one.'}
              error={heldBy(form.barcodeConflictName)}
              value={form.barcode}
              onChange={(text) => setBarcode(typedBarcode(text))}
              suffix={<IconButton icon="barcode-outline" label="Scan barcode" onPress={() => setDialog('scanner')} />}
            />
            <TextField
              data-wants-codes
              label="SKU"
              hint="Leave it blank for a new one."
              error={heldBy(form.skuConflictName)}
              value={form.sku}
              onChange={(sku) => set({ sku, skuConflictName: null })}
            />
          </Grid>
        ),
        sku: null,
        photo: <PhotoSlot photo={form.photo} home={home} onChange={(photo) => set({ photo })} />,
      },
      PRODUCT_TEXTS,
      text,
    ),
    shelf_label_id: storeId && (
      <ProductTaxonomyFields
        shelfLabels={shelfLabels.data ?? []}
        value={form.taxonomy}
        onChange={(taxonomy) => set({ taxonomy })}
      />
    ),
    taxonomy_leaf_id: <ProductCategoryField valueLabel={form.categoryLabel} onPress={() => setDialog('category')} />,
    spec_values: null,
    expires_on: (
      <ProductExpiryFields
        kind={form.expiryKind}
        expiresOn={form.expiresOn}
        onKindChange={(expiryKind) => set({ expiryKind })}
        onExpiresOnChange={(expiresOn) => set({ expiresOn })}
      />
    ),
    expiry_kind: null,
    low_stock_threshold: (
      <NumberField
        label="Low stock from"
        hint="You are warned when this many are left."
        placeholder={String(DEFAULT_LOW_STOCK_THRESHOLD)}
        {...numberAsText(form.lowStockThreshold, (lowStockThreshold) => set({ lowStockThreshold }))}
      />
    ),
    tax_exempt: (
      <Switch
        label="Tax exempt"
        hint="No tax is charged on this product."
        checked={form.taxExempt}
        onChange={(taxExempt) => set({ taxExempt })}
      />
    ),
  };

  // The order on screen is the order of the keys in `fields`. `Children.toArray` drops the null
  // entries and gives the rest their React keys; `sku`, for one, is null because its field is
  // drawn in the barcode's grid. A change of catalog empties the chosen outlets, since those on
  // offer are asked for by catalog and the old choice might not be among them.
  return (
    <Stack gap="group">
      <CreateProductCatalogField
        {...home}
        mode={home.isMaster ? 'merchant' : 'store'}
        catalogId={form.catalogId}
        locked={Boolean(savedId)}
        onCatalogId={(catalogId) => set({ catalogId, alsoListAtStoreIds: [] })}
      />
      {Children.toArray(Object.values(fields))}
      <OtherOutlets {...props} />

      <BarcodeScannerModal
        visible={dialog === 'scanner'}
        onClose={close}
        onScan={(code) => {
          // The scanned code is stored as it comes, without the `typedBarcode` step that typed
          // text goes through.
          setBarcode(code);
          close();
        }}
      />
      <ProductCategoryWizardModal
        visible={dialog === 'category'}
        storeId={storeId}
        productName={form.name}
        initialClassifier={form.taxonomy}
        onClose={close}
        onSave={({ label, ...category }) => {
          // Spread over the present taxonomy, so that what the category dialog does not return,
          // such as a shelf label chosen in this step, is kept. The label is taken out first
          // because the form holds it apart, for display only in the category field here.
          set({ taxonomy: { ...form.taxonomy, ...category }, categoryLabel: label });
          close();
        }}
      />
    </Stack>
  );
}
