// A paper of goods that is typed with scanner and keyboard alone: scan, type the count, Enter, scan.

import { type ReactNode, useEffect, useRef, useState } from 'react';
import { flushSync } from 'react-dom';
import { ProductThumb } from '#features/shared/product-cells.tsx';
import { useLocalQuery } from '#features/shared/use-local-query.ts';
import { router } from '#features/shell/navigation.tsx';
import { useUSBBarcodeScanner } from '#features/till/shortcuts/use-barcode-scanner.ts';
import { findByCode, looksLikeBarcode } from '#lib/barcode.ts';
import { recordMeaningfulActivity } from '#services/auth/session/activity.ts';
import { type BayloftProduct, byId } from '#services/bayloft/model.ts';
import { goneText, readProductNames } from '#services/bayloft/products.ts';
import {
  Banner,
  type BannerProps,
  hasOpenLayer,
  IconButton,
  isTextBox,
  type Option,
  SearchableSelect,
  Text,
} from '#ui/index.ts';
import { useBayloft } from '../bayloft-provider.tsx';
import { AddLineField } from './add-line-field.tsx';
import { STOCK_LOADING } from './bayloft-screen.tsx';
import styles from './line-sheet.module.css';
import { LineKeysContext } from './qty-input.tsx';

interface LineSheetProps {
  /** The paper's own fields, above its lines. */
  header: ReactNode;
  heading: string;
  columns: [product: string, quantity: string, figure: string];
  /** Makes a line, or finds the one that has the product, and answers its key. Without a product: an empty line. */
  onAdd(product?: BayloftProduct): string;
  /** While it is being saved nothing can be changed. */
  busy?: boolean;
  /** No lines can be added. */
  closed?: boolean;
  /** `GoodsLine`s, the newest first, so that the hand stays where it is. */
  children: ReactNode[];
}

export function LineSheet({ header, heading, columns, onAdd, busy, closed, children }: LineSheetProps) {
  const { products, can, hydrate } = useBayloft();
  const sheet = useRef<HTMLFieldSetElement>(null);
  const search = useRef<HTMLInputElement>(null);
  const [query, setQuery] = useState('');

  function add(product?: BayloftProduct): void {
    recordMeaningfulActivity();
    // At once, since the count's first digit may be on its way already.
    const key = flushSync(() => {
      setQuery('');
      return onAdd(product);
    });
    const field = sheet.current?.querySelector(`[data-line="${key}"] ${product ? '[data-qty]' : 'button'}`);
    if (field instanceof HTMLElement) field.focus();
    if (field instanceof HTMLInputElement) field.select();
    // The name that is typed next is looked for in the list.
    else if (field instanceof HTMLButtonElement) field.click();
  }

  function onScan(code: string): void {
    const product = findByCode(products, code);
    if (product) return void add(product);
    flushSync(() => setQuery(code));
    search.current?.focus();
    search.current?.select();
  }
  /** The paper is kept, and the new product is found in this field afterwards. */
  function makeProduct(): void {
    const barcode = query.trim();
    router.push({ pathname: '/product/create', params: looksLikeBarcode(barcode) ? { barcode } : {} });
  }
  // A waybill has a barcode too, and keeps it.
  const isMisplaced = (code: string) => findByCode(products, code) !== undefined;
  useUSBBarcodeScanner({ onScan, isMisplaced, enabled: !busy && !closed });

  useEffect(() => {
    function onKeyDown(event: KeyboardEvent): void {
      if (event.key !== '/' || hasOpenLayer() || isTextBox(event.target)) return;
      event.preventDefault();
      search.current?.focus();
    }
    document.addEventListener('keydown', onKeyDown);
    return () => document.removeEventListener('keydown', onKeyDown);
  }, []);

  return (
    <fieldset ref={sheet} className={styles.sheet} disabled={busy}>
      <div className={styles.header}>{header}</div>
      <AddLineField
        field={search}
        products={products}
        loading={hydrate === 'loading'}
        query={query}
        onQuery={setQuery}
        onAdd={add}
        onNewProduct={can('products', 'create') && makeProduct}
        disabled={closed}
      />
      <h2 className="sr">{heading}</h2>
      {children.length === 0 ? (
        <p className={styles.nothing}>Scan a product, or type its name.</p>
      ) : (
        <LineKeysContext value={{ onScan, onEnter: () => search.current?.focus() }}>
          <div className={styles.captions} aria-hidden>
            {columns.map((caption) => (
              <span key={caption}>{caption}</span>
            ))}
          </div>
          <ul aria-label={heading}>{children}</ul>
        </LineKeysContext>
      )}
    </fieldset>
  );
}

/** A colleague has withdrawn or hidden it since it was put on the paper. */
function GoneProduct({ id }: { id: string }) {
  const { data: names } = useLocalQuery((db) => readProductNames([id], db), [id]);
  return (
    names && (
      <Text as="p" variant="sm" tone="danger" role="alert">
        {goneText(names)}
      </Text>
    )
  );
}

interface GoodsLineProps {
  line: { key: string; productId: string };
  index: number;
  product: BayloftProduct | undefined;
  catalog: readonly Option[];
  placeholder: string;
  onPickProduct(productId: string): void;
  onRemove(): void;
  quantity: ReactNode;
  figure: ReactNode;
  /** Across the line, under the rest. */
  children?: ReactNode;
}

/** A row of the table, and on a phone a card. */
export function GoodsLine(props: GoodsLineProps) {
  const { line, index, product, catalog, placeholder, onPickProduct, onRemove, quantity, figure, children } = props;
  const { products, hydrate } = useBayloft();
  const row = useRef<HTMLLIElement>(null);
  const sku = product?.sku.trim();
  const isGone = !product && line.productId !== '' && hydrate === 'ready';
  function thumbOf({ id }: Option) {
    const offered = byId(products, id);
    return offered && <ProductThumb product={offered} size={28} />;
  }
  return (
    <li ref={row} className={styles.line} data-line={line.key}>
      <div className={styles.product}>
        {product && <ProductThumb product={product} />}
        <SearchableSelect
          label={`Product row ${index + 1}`}
          labelAt="hidden"
          className={styles.picker}
          hint={product ? sku && `SKU: ${sku}` : 'Select product to begin'}
          placeholder={placeholder}
          wantsCodes
          nextField={() => row.current?.querySelector<HTMLElement>('[data-qty]')}
          searchPlaceholder="Name, SKU, or barcode"
          emptyText={hydrate === 'loading' ? STOCK_LOADING : undefined}
          options={catalog}
          leading={thumbOf}
          value={product?.id ?? null}
          onChange={(id) => id !== product?.id && onPickProduct(id)}
        />
      </div>
      <div className={styles.quantity}>{product ? quantity : <p className={styles.waiting}>Select a product</p>}</div>
      <div className={styles.figure}>{figure}</div>
      <IconButton icon="trash-outline" label={`Remove row ${index + 1}`} className={styles.remove} onPress={onRemove} />
      {(children || isGone) && (
        <div className={styles.across}>
          {isGone && <GoneProduct id={line.productId} />}
          {children}
        </div>
      )}
    </li>
  );
}

/** Why a save was refused. It stands in the footer, where the eye is however long the paper has grown. */
export const RefusalNote = ({ reason, ...banner }: BannerProps & { reason: string | null }) =>
  reason && <Banner tone="danger" title={reason} className={styles.refusal} {...banner} />;
