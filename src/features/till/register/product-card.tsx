/*
 * Draws one product in the register's grid: picture, stepper, name, price and stock. It combines
 * the product's cart lines with its stock to decide what the stepper allows and how the card
 * looks, and leaves each change of the cart to the actions passed in. Those changes come back
 * through the cart store, which the card watches for its own product only. Name and stock line
 * measure whether they are cut short and offer the full text just then.
 */
import { memo, useRef, useState } from 'react';
import { useShallow } from 'zustand/react/shallow';
import { formatCurrency } from '#lib/money.ts';
import { withUnbrokenFigures } from '#lib/quantity.ts';
import { formatSellQuantityValue } from '#lib/trade/goods/sell-quantity.ts';
import { resolvePosUnitPriceCents } from '#lib/trade/money/product-prices.ts';
import { dotted } from '#lib/values.ts';
import { showInfo } from '#platform/alerts.ts';
import { pendingLocalImagePath } from '#platform/images/image-paths.ts';
import type { RegisterProduct } from '#services/till/register/product.ts';
import {
  formatProductTillStockLabel,
  hasSeveralUnits,
  productCardState,
  unitOfCardPrice,
} from '#services/till/register/stock.ts';
import { ignoresStock, useCartStore } from '#state/cart-store.ts';
import { useIsCut } from '#ui/hooks/use-is-cut.ts';
import { cx, Pressable, ProductImage, Stepper, Tooltip } from '#ui/index.ts';
import { useSettledLines } from '../cart/settled-lines.ts';
import type { ProductActions } from './product-actions.ts';
import styles from './product-card.module.css';

/**
 * Kept outside the component, so the image gets the same style object at each render; the size
 * itself comes from the stylesheet's --photo variable.
 */
const PHOTO_BOX = { width: 'var(--photo)', height: 'var(--photo)' };

/**
 * Only a name that is cut short gets a tooltip: fifty of them would slow every letter of a search. A press adds the
 * product there too, or the second of two quick ones would be lost.
 */
function ProductName({ name, onPress }: { name: string; onPress(): void }) {
  const [watch, isCut] = useIsCut(name);
  return (
    <h3 ref={watch} className={styles.name} aria-description={isCut ? 'Shows full product name' : undefined}>
      {withUnbrokenFigures(name)}
      {isCut && (
        <Tooltip key={name} text={name} showOnPress="briefly">
          {/** biome-ignore lint/a11y: the keyboard has the picture's button */}
          <span className={styles.reveal} onClick={onPress} />
        </Tooltip>
      )}
    </h3>
  );
}

interface StockLineProps {
  productName: string;
  text: string;
  low: boolean;
  /** What the price buys. Beside a large price there is no room for it. */
  unit: string | null;
  /** The list price, while a discount replaces it. */
  was: string | null;
  tabIndex?: number;
}

/** One line; when that cuts it short, a press shows all of it. */
function StockLine({ productName, text, low, unit, was, tabIndex }: StockLineProps) {
  // Takes in the old price as well, because it stands on the same line and uses up room that the
  // stock text needs.
  const [watch, isCut] = useIsCut(`${was} ${text}`);
  return (
    <Pressable
      ref={watch}
      aria-label={`Stock for ${text}`}
      className={cx(styles.stock, low && styles.low, isCut && styles.cut)}
      data-unit={unit ? `/ ${unit}` : undefined}
      disabled={!isCut}
      tabIndex={tabIndex}
      onPress={() => showInfo(productName, dotted(unit && `Price for 1 ${unit}`, text))}
    >
      {was && <s>{was}</s>} {text}
    </Pressable>
  );
}

interface ProductCardProps {
  product: RegisterProduct;
  currency: string;
  /**
   * The time in milliseconds or whatever resolvePosUnitPriceCents compares with; the cards share
   * the parent's value, so a timed discount changes with it.
   */
  now: number;
  fromVan: boolean;
  /** Enter in the search would add this one. */
  pointedAt: boolean;
  /** Tab stops here. */
  isStop?: boolean;
  actions: ProductActions;
}

/**
 * memo skips the card while its props are the same, which needs a stable actions object such as
 * useProductActions returns. Changes in the cart still reach it through its own store hooks.
 */
export const ProductCard = memo(function ProductCard({
  product,
  currency,
  now,
  fromVan,
  pointedAt,
  isStop,
  actions,
}: ProductCardProps) {
  const { id, name } = product;
  // The controls of a card stay out of the Tab order unless the card is the stop. With -1 they can
  // still take focus from a click or from code, as step does with the picture.
  const tabIndex = isStop ? undefined : -1;
  const picture = useRef<HTMLButtonElement>(null);
  // True while the keyboard focus is visible on a direct child of the stepper. On the stop card
  // this shows the picked style even at quantity 0.
  const [isCounting, setCounting] = useState(false);
  // filter returns a new array at each call; useShallow keeps the former one while the lines in it
  // are the same, so a change to another product's line does not redraw this card.
  const lines = useSettledLines(useShallow((items) => items.filter((line) => line.product_id === id)));
  const state = productCardState(product, lines, useCartStore(ignoresStock));
  const { unitPriceCents, listPriceCents } = resolvePosUnitPriceCents(product, product.default_sell_option, now);
  const price = formatCurrency(unitPriceCents, currency);
  const pricedUnit = unitOfCardPrice(product);
  const stock = formatProductTillStockLabel(product);
  // The list price shows only when the card sells for less: 400 against a list price of 500
  // strikes out the 500, and equal prices give null.
  const was = unitPriceCents < listPriceCents ? formatCurrency(listPriceCents, currency) : null;
  const stockText = fromVan ? `Van ${stock}` : stock;
  const localPath = pendingLocalImagePath(product.image_path);
  // A local image that is still pending is enough, so a product can show its photo before it has
  // an address for it.
  const hasPhoto = Boolean(localPath || product.image_url || product.image_thumbnail_url);

  // After the action the cart is read with getState, because the lines above still belong to the
  // render before the step. Going from 1 to 0 removes the line, and the focus moves to the
  // picture; going from 2 to 1 leaves it on the minus.
  function step(direction: -1 | 1): void {
    actions.step(product, direction);
    // The minus goes with the last piece, and must not take the focus along.
    if (direction < 0 && !useCartStore.getState().items.some((line) => line.product_id === id))
      picture.current?.focus();
  }

  return (
    <article
      className={cx(
        styles.card,
        hasPhoto && styles.pictured,
        (state.quantity > 0 || (isCounting && isStop)) && styles.picked,
        state.blocked && styles.out,
        pointedAt && styles.pointedAt,
      )}
      onFocus={({ target }) => setCounting(target.matches(`.${styles.stepper} > :focus-visible`))}
      onBlur={() => setCounting(false)}
    >
      <Pressable
        aria-label={`Add ${name}, ${price}${stock ? `, ${stock} in ${fromVan ? 'Van Inventory' : 'stock'}` : ''}`}
        ref={picture}
        data-row
        tabIndex={tabIndex}
        className={styles.picture}
        onPress={() => actions.add(product)}
      >
        {hasPhoto && (
          <ProductImage
            localPath={localPath}
            imageUrl={product.image_url}
            thumbnailUrl={product.image_thumbnail_url}
            fit="contain"
            showLoading={false}
            fallback=""
            className={styles.image}
            style={PHOTO_BOX}
          />
        )}
      </Pressable>
      <Stepper
        className={styles.stepper}
        name={name}
        folded={state.quantity === 0 && !isStop}
        tabIndex={tabIndex}
        value={formatSellQuantityValue(state.quantity)}
        canDecrease={state.quantity > 0}
        canIncrease={state.canIncrease}
        onStep={step}
        onPressValue={() => actions.typeQuantity(product)}
      />
      <ProductName name={name} onPress={() => actions.add(product)} />
      <div className={styles.foot}>
        <p className={cx(styles.price, pricedUnit && styles.perUnit, stockText && styles.stocked)}>
          {price}
          {pricedUnit && <small>/ {pricedUnit}</small>}
        </p>
        {hasSeveralUnits(product) && (
          <Pressable
            aria-label={`View sell options for ${name}`}
            tabIndex={tabIndex}
            className={styles.units}
            onPress={() => actions.chooseUnit(product)}
          >
            <span />
          </Pressable>
        )}
        {stockText ? (
          <StockLine
            productName={name}
            text={stockText}
            low={state.showLowStockStyle}
            unit={pricedUnit}
            was={was}
            tabIndex={tabIndex}
          />
        ) : (
          was && <s className={styles.stock}>{was}</s>
        )}
      </div>
    </article>
  );
});
