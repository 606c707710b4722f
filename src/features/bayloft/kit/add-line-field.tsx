/*
 * Searches the products for what is typed or scanned and adds the chosen one to the sheet. The
 * query belongs to the parent, which can therefore put a scanned code into the field; only the
 * highlight is kept here. Matches are worked out from the query, the arrows move the highlight
 * among them, and Enter or a press hands one to `onAdd`. Focus stays in the input throughout, and
 * the highlighted option is announced through `aria-activedescendant`.
 */
import { type KeyboardEvent, type RefObject, useId, useMemo, useState } from 'react';
import { ProductThumb } from '#features/shared/product-cells.tsx';
import type { BayloftProduct } from '#services/bayloft/model.ts';
import { searchProducts } from '#services/bayloft/product-search.ts';
import { Button, Icon, KeyHint, Pressable, useReveal } from '#ui/index.ts';
import { STOCK_LOADING } from './bayloft-screen.tsx';
import styles from './line-sheet.module.css';

const MOST_SHOWN = 6;

interface AddLineFieldProps {
  field: RefObject<HTMLInputElement | null>;
  products: readonly BayloftProduct[];
  /** More products are on their way. */
  loading: boolean;
  query: string;
  onQuery(query: string): void;
  /** Without a product: an empty line, with its list of products open. */
  onAdd(product?: BayloftProduct): void;
  /** Offered where nothing is found. */
  onNewProduct: (() => void) | false;
  disabled?: boolean;
}

/** Takes a scan or a few letters; the arrows choose among what it finds, and Enter adds it. */
export function AddLineField(props: AddLineFieldProps) {
  const { field, products, loading, query, onQuery, onAdd, onNewProduct, disabled } = props;
  const listId = useId();
  // The steps are stored with the query they were made under, so a changed query puts the
  // highlight back on the first match without an effect to reset it.
  const [moved, setMoved] = useState({ query, by: 0 });
  const found = useMemo(() => searchProducts(products, query).slice(0, MOST_SHOWN), [products, query]);
  const list = useReveal<HTMLDivElement>(found.length > 0);
  // The remainder wraps the highlight round: with 6 found, step 6 is row 0 again. `Math.max` keeps
  // the divisor at 1 for an empty list, where a remainder by 0 would be NaN.
  const active = moved.query === query ? moved.by % Math.max(1, found.length) : 0;

  function addFound(): void {
    if (found[active]) onAdd(found[active]);
    // So that the next scan replaces a code that nothing has.
    else {
      field.current?.focus();
      field.current?.select();
    }
  }

  function onKeyDown(event: KeyboardEvent<HTMLInputElement>): void {
    // Going up is written as a step of length minus one, so the sum never turns negative: with 6
    // found, row 0 goes to 5, and row 3 to 8, which wraps to 2.
    const step = { ArrowDown: 1, ArrowUp: found.length - 1 }[event.key];
    if (step !== undefined && found.length > 0) setMoved({ query, by: active + step });
    else if (event.key === 'Escape' && query) onQuery('');
    else if (event.key !== 'Enter' || event.nativeEvent.isComposing) return;
    else addFound();
    // Reached only by keys that were handled here. Ordinary typing, arrows without matches, Escape
    // in an empty field and the Enter that ends an input method's composition have returned above
    // and keep their usual effect.
    event.preventDefault();
  }

  // The button adds the highlighted match when something is typed, and an empty line when the
  // field is blank. It and the options are out of the tab order, so Tab does not walk through the
  // matches.
  return (
    <div className={styles.adding}>
      <div className={styles.add}>
        <Pressable tabIndex={-1} disabled={disabled} onPress={() => (query.trim() ? addFound() : onAdd())}>
          <Icon name="barcode-outline" />
          Add line item
        </Pressable>
        <input
          ref={field}
          role="combobox"
          aria-label="Add line item"
          aria-controls={listId}
          aria-expanded={found.length > 0}
          aria-activedescendant={found.length > 0 ? `${listId}-${active}` : undefined}
          placeholder="Name, SKU, or barcode"
          autoComplete="off"
          autoCapitalize="none"
          spellCheck={false}
          disabled={disabled}
          value={query}
          onChange={(event) => onQuery(event.target.value)}
          onKeyDown={onKeyDown}
        />
        <KeyHint>/</KeyHint>
      </div>
      <div
        ref={list}
        id={listId}
        role="listbox"
        aria-label="Products"
        hidden={found.length === 0}
        className={styles.found}
      >
        {found.map((product, index) => (
          <Pressable
            key={product.id}
            id={`${listId}-${index}`}
            role="option"
            aria-selected={index === active}
            tabIndex={-1}
            onPress={() => onAdd(product)}
          >
            <ProductThumb product={product} size={28} />
            <span className="clip">{product.name}</span>
            <small>{product.sku}</small>
          </Pressable>
        ))}
      </div>
      {query.trim() && found.length === 0 && (
        <div className={styles.unknown}>
          <p role="alert">{loading ? STOCK_LOADING : `No product matches “${query.trim()}”.`}</p>
          {onNewProduct && !loading && (
            <Button size="sm" variant="secondary" title="New product" onPress={onNewProduct} />
          )}
        </div>
      )}
    </div>
  );
}
