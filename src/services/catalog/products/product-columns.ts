// What people type about a product, in one table that its forms, saving, audit, lists and files follow: a new column does not
// compile until it has its line here.
import type { EnteredColumn, Row } from '#db/schema/index.ts';
import type { DateInput } from '#lib/dates.ts';
import type { JsonRecord } from '#lib/values.ts';

type Entered = EnteredColumn<'products'>;

/** Typed, kept and shown as it is. Its line is all that it needs. */
interface TypedText {
  /** Of its field, its value, and its column in lists and files. */
  label: string;
  /** Of its field, if it takes several. */
  lines?: number;
  /** Of its column in the inventory tab. */
  width?: number;
  /** What else a file may call it, written as an import compares headings. */
  aliases?: string;
  /** It stands on the product's own pages alone. */
  isListed?: false;
}

/** Has a field or a wording of its own in each place, which the compiler asks for. Null: that place doesn't have it. */
interface Shaped {
  field: keyof ShapedFields | null;
  /** In files. */
  imported: string | null;
  /** In the inventory tab. */
  listed: string | null;
}

/** What a form says of them. */
interface ShapedFields {
  name?: string;
  shelfLabelId?: string | null;
  subcategoryId?: string | null;
  specValues?: JsonRecord | null;
  priceCents?: number;
  costCents?: number | null;
  baseUomId?: string | null;
  lowStockThreshold?: number | null;
  taxExempt?: boolean;
  expiresOn?: string | null;
  expiryKind?: string | null;
  discountPriceCents?: number | null;
  discountPercentage?: number | null;
  /** A bare YYYY-MM-DD means that whole day at the outlet. */
  discountStartDate?: DateInput | null;
  discountEndDate?: DateInput | null;
}

export const PRODUCT_COLUMNS = {
  name: { field: 'name', imported: 'name', listed: 'name' },
  sku: {
    label: 'SKU',
    width: 120,
    aliases:
      'code itemcode productcode stockcode ref reference skucode skuno itemno itemnumber productno productnumber productid itemid partno partnumber',
  },
  barcode: {
    label: 'Barcode',
    aliases: 'ean ean13 upc gtin eancode upccode barcodeno barcodenumber productbarcode itembarcode',
  },
  /** In files, a column of that name holds the products' names. */
  description: { label: 'Description', lines: 2, isListed: false },
  shelf_label_id: { field: 'shelfLabelId', imported: 'shelf', listed: 'shelf' },
  taxonomy_leaf_id: { field: 'subcategoryId', imported: null, listed: null },
  spec_values: { field: 'specValues', imported: null, listed: null },
  low_stock_threshold: { field: 'lowStockThreshold', imported: 'low', listed: 'threshold' },
  expires_on: { field: 'expiresOn', imported: null, listed: null },
  expiry_kind: { field: 'expiryKind', imported: null, listed: null },
  tax_exempt: { field: 'taxExempt', imported: null, listed: null },
  base_uom_id: { field: 'baseUomId', imported: 'uom', listed: null },
  price_cents: { field: 'priceCents', imported: 'price', listed: 'price' },
  cost_cents: { field: 'costCents', imported: 'cost', listed: 'cost' },
  discount_price_cents: { field: 'discountPriceCents', imported: null, listed: null },
  discount_percentage: { field: 'discountPercentage', imported: null, listed: null },
  discount_start_date: { field: 'discountStartDate', imported: null, listed: null },
  discount_end_date: { field: 'discountEndDate', imported: null, listed: null },
  is_active: { field: null, imported: null, listed: 'active' },
} as const satisfies { [C in Entered]: string extends Row<'products'>[C] ? TypedText | Shaped : Shaped };

type Columns = typeof PRODUCT_COLUMNS;

export type ProductColumn = keyof Columns;

export type ProductText = { [C in ProductColumn]: Columns[C] extends TypedText ? C : never }[ProductColumn];

/** The texts that lists and files have too. */
export type ListedText = { [C in ProductText]: Columns[C] extends { isListed: false } ? never : C }[ProductText];

type ShapedColumn = Exclude<ProductColumn, ProductText>;

/** As an import calls them. */
export type ImportedAs = NonNullable<Columns[ShapedColumn]['imported']> | ListedText;

/** As the inventory tab calls them. */
export type ListedAs = NonNullable<Columns[ShapedColumn]['listed']> | ListedText;

type DiscountColumn = Extract<ProductColumn, `discount_${string}`>;

/** What stands under "General": prices, units and whether it is on sale are typed elsewhere. */
export type GeneralColumn = Exclude<
  ProductColumn,
  'price_cents' | 'cost_cents' | DiscountColumn | 'base_uom_id' | 'is_active'
>;

/** What is said of a new product. */
export type NewProductField = Exclude<
  NonNullable<Columns[ShapedColumn]['field']> | ProductText,
  Columns[DiscountColumn]['field']
>;

/** What an import says of a new product. */
export type ImportedField =
  { [C in ShapedColumn]: Columns[C]['imported'] extends null ? never : Columns[C]['field'] }[ShapedColumn] | ListedText;

/** What a form says about a product. A field that is left out changes nothing. */
export interface ProductFields extends ShapedFields, Partial<Record<ProductText, string | null>> {
  specSchemaVersion?: number | null;
  imageUrl?: string | null;
  imageThumbnailUrl?: string | null;
  imagePath?: string | null;
  imagekitFileId?: string | null;
}

export const productText = (column: ProductText): TypedText => PRODUCT_COLUMNS[column];

export const PRODUCT_TEXTS = (Object.keys(PRODUCT_COLUMNS) as ProductColumn[]).filter(
  (column): column is ProductText => 'label' in PRODUCT_COLUMNS[column],
);

export const LISTED_TEXTS = PRODUCT_TEXTS.filter(
  (column): column is ListedText => productText(column).isListed !== false,
);

/** Columns under the names that forms have for them. */
export const toProductFields = (columns: { [C in ProductColumn]?: unknown }): ProductFields =>
  Object.fromEntries(
    Object.entries(columns).map(([name, value]) => {
      const column: TypedText | Shaped = PRODUCT_COLUMNS[name as ProductColumn];
      return [('field' in column && column.field) || name, value];
    }),
  );
