/*
 * Lays out the cart on the till. The lines come from the cart store, are grouped by product and
 * cut into blocks, and each is drawn by a memoized component, so that a tap redraws as few of them
 * as possible. The mark of the current line is kept apart from the rest of the line for the same
 * reason. Buttons are drawn once a line has settled, with placeholders until then. An empty cart
 * shows the last recorded sale or a hint instead.
 */
import { memo, useEffect, useRef, useState } from 'react';
import { useLocalQuery } from '#features/shared/use-local-query.ts';
import { formatCurrency } from '#lib/money.ts';
import { withUnbrokenFigures } from '#lib/quantity.ts';
import { formatSellQuantityValue, getSellRuleSummary, stepSellQuantity } from '#lib/trade/goods/sell-quantity.ts';
import { countText } from '#lib/trade/goods/unit-counts.ts';
import { chunk } from '#lib/values.ts';
import { getCartLineMaxQuantity } from '#services/till/cart/line.ts';
import { type CartGroup, getCartLineUnitLabel, groupCartItemsByProduct } from '#services/till/cart/line-view.ts';
import { removeFromCart, stepCartLine } from '#services/till/cart/quantities.ts';
import { cartLineTotalCents, cartTotalCents } from '#services/till/cart/totals.ts';
import { readUnseenSale } from '#services/till/session/unseen-receipt.ts';
import { ignoresStock, useCartStore } from '#state/cart-store.ts';
import type { CartItem } from '#state/cart-types.ts';
import { useIsCut } from '#ui/hooks/use-is-cut.ts';
import { Button, cx, EmptyState, Icon, Pressable, Stepper } from '#ui/index.ts';
import { useShortcutLabel } from '../shortcuts/use-shortcut.ts';
import { useTillCurrency } from '../use-till-currency.ts';
import { lineQuantityQuestion, useCartActions } from './cart-actions.tsx';
import styles from './cart-lines.module.css';
import { currentLineOf, useCurrentLineId } from './current-line.ts';
import { CartUnitPrice, PartnerBookLineLabel } from './line-price.tsx';
import { LineQuantityField } from './line-quantity.tsx';
import type { QuantityQuestion } from './quantity-sheet.tsx';
import { useMarkedLine, useSettledLines } from './settled-lines.ts';

/**
 * Takes a list so that a product's heading can remove all its units with one call, while a single
 * line passes only itself.
 */
function RemoveButton({ label, lines }: { label: string; lines: CartItem[] }) {
  return (
    <Pressable aria-label={label} className={styles.drop} onPress={() => removeFromCart(...lines.map(({ id }) => id))}>
      <Icon name="close" size={16} />
    </Pressable>
  );
}

/** A stepper whose figure opens a sheet, or a field; a field alone; a stepper alone. */
type QuantityBy = 'sheet' | 'field' | 'open-field' | 'steps';

interface LineProps {
  quantityBy: QuantityBy;
  line: CartItem;
  /** One of several units under a product's heading. */
  inGroup: boolean;
  ceiling: number | null;
  isCurrent: boolean;
  currency: string;
  askQuantity(question: QuantityQuestion): void;
  agreePrices(lineId: string): void;
}

/** Only what is longer than two lines is clipped: each clipped text makes all later taps a little slower. */
function LineName({ text }: { text: string }) {
  const [watch] = useIsCut(text);
  return (
    <h3 ref={watch} className={styles.name}>
      {withUnbrokenFigures(text)}
    </h3>
  );
}

/**
 * Outside a group, a line with unit "kg" and factor 1 gets " · kg" after its price, and one
 * without a unit gets " each". A pack with factor 12 and base quantity 24 gets no suffix there, as
 * its count and base follow in a span of their own; inside a group its suffix is " · base 24".
 */
function LineFacts({ line, inGroup, currency, agreePrices }: Omit<LineProps, 'isCurrent'>) {
  const unit = getCartLineUnitLabel(line);
  const isPack = line.conversion_factor !== 1;
  const base = formatSellQuantityValue(line.base_quantity);
  const groupSuffix = isPack ? ` · base ${base}` : '';
  const ownSuffix = unit ? (isPack ? '' : ` · ${unit}`) : ' each';
  const rules = getSellRuleSummary(line);
  return (
    <p className={styles.facts}>
      <Pressable className={styles.price} onPress={() => agreePrices(line.id)}>
        <CartUnitPrice item={line} currencyCode={currency} suffix={inGroup ? groupSuffix : ownSuffix} />
      </Pressable>
      {!inGroup && unit && isPack && <span>{`${countText({ quantity: line.quantity, unit })} · Base ${base}`}</span>}
      <PartnerBookLineLabel item={line} />
      {!inGroup && rules && <small>{rules}</small>}
      {line.unavailable_reason && <b className="bad">{line.unavailable_reason}</b>}
    </p>
  );
}

/**
 * An open field takes precedence and never becomes a stepper. Otherwise the stepper is shown, and
 * pressing its figure opens the sheet or, for 'field', swaps the stepper for a field until that
 * reports it is done. In 'steps' the figure cannot be pressed.
 */
function LineQuantity({ line, ceiling, quantityBy, askQuantity }: Omit<LineProps, 'isCurrent'>) {
  const [typing, setTyping] = useState(false);
  const { name, quantity } = line;
  if (quantityBy === 'open-field') return <LineQuantityField line={line} ceiling={ceiling} />;
  if (typing) return <LineQuantityField line={line} ceiling={ceiling} onDone={() => setTyping(false)} />;
  // The quantity after one step down, where 0 means that the line would go and null that no step
  // is possible. With 'steps', 0 shows the bin and null disables the button. In the other modes
  // both show the bin and the button stays enabled.
  const down = stepSellQuantity(quantity, -1, line, ceiling);
  const edit = quantityBy === 'sheet' ? () => askQuantity(lineQuantityQuestion(line)) : () => setTyping(true);
  return (
    <Stepper
      className={styles.stepper}
      name={name}
      value={formatSellQuantityValue(quantity)}
      valueLabel={`Qty ${name}`}
      bin={quantityBy === 'steps' ? down === 0 : !down}
      canDecrease={quantityBy !== 'steps' || down !== null}
      canIncrease={stepSellQuantity(quantity, 1, line, ceiling) !== null}
      onStep={(direction) => stepCartLine(line, direction)}
      onPressValue={quantityBy === 'steps' ? undefined : edit}
    />
  );
}

/** All but the mark of the line that was touched last: the next tap moves only that away from it. */
const LineParts = memo(function LineParts(props: Omit<LineProps, 'isCurrent'>) {
  const { line, inGroup, currency, quantityBy } = props;
  const { id, name } = line;
  // The selector gives a plain boolean, so a change in the settled lines redraws this line only if
  // its own answer changes.
  const isSettled = useSettledLines((lines) => lines.some((line) => line.id === id));
  // Until the line settles, empty spans with the same classes as the buttons take their place. A
  // line with an open field does not wait, so its input is there from the start.
  const hasButtons = isSettled || quantityBy === 'open-field';
  // Units in a group leave removal to the heading's button, except with open fields, where each
  // has its own as well.
  const canRemove = !inGroup || quantityBy === 'open-field';
  return (
    <>
      <LineName text={inGroup ? (getCartLineUnitLabel(line) ?? 'Unit') : name} />
      <p className={styles.total}>{formatCurrency(cartLineTotalCents(line), currency)}</p>
      <LineFacts {...props} />
      {hasButtons ? (
        <>
          {canRemove && <RemoveButton label={`Remove ${name}`} lines={[line]} />}
          <LineQuantity {...props} />
        </>
      ) : (
        <>
          {canRemove && <span className={cx(styles.drop, styles.coming)} />}
          <span className={cx(styles.stepper, styles.coming)} />
        </>
      )}
    </>
  );
});

/**
 * `isCurrent` is taken out of the props here and not passed on. LineParts compares the rest one by
 * one, so moving the current line does not redraw its contents.
 */
const CartLine = memo(function CartLine({ isCurrent, ...parts }: LineProps) {
  const { line, inGroup, quantityBy } = parts;
  const box = useRef<HTMLDivElement>(null);
  const { id, quantity } = line;
  // Gives the quantity at which this line was marked, or null for any other line. A line that is
  // unmarked before and after a tap gets null both times and is not redrawn. The figure is also
  // the key of the flash: going from 2 to 3 makes a new element instead of keeping the old one.
  const markedAt = useMarkedLine((marked) => (marked?.id === id ? marked.quantity : null));
  // biome-ignore lint/correctness/useExhaustiveDependencies: each change of the quantity brings the line back into sight
  useEffect(() => {
    // 'nearest' leaves a line that is already fully in sight where it is. Carts with 'steps' are
    // not scrolled at all.
    if (isCurrent && quantityBy !== 'steps') box.current?.scrollIntoView({ block: 'nearest' });
  }, [isCurrent, quantity]);
  return (
    <div ref={box} className={cx(styles.line, inGroup && styles.unit, markedAt !== null && styles.current)}>
      {markedAt !== null && <i key={markedAt} className={styles.flash} />}
      <LineParts {...parts} />
    </div>
  );
});

function GroupHeading({ group: { name, lines }, currency }: { group: CartGroup; currency: string }) {
  return (
    <div className={styles.heading}>
      <LineName text={name} />
      <p className={styles.facts}>{`${lines.length} units · ${formatCurrency(cartTotalCents(lines), currency)}`}</p>
      <RemoveButton label={`Remove all ${name}`} lines={lines} />
    </div>
  );
}

function EmptyCart() {
  const currency = useTillCurrency();
  const lastSold = useCartStore((cart) => cart.lastSold);
  // Read again whenever `lastSold` changes, so that the text follows the sale just made.
  const { data: unseen } = useLocalQuery(readUnseenSale, [lastSold]);
  // A change of 0 is left out just like a missing one, so the sentence then ends with the total.
  const change = unseen?.changeDueCents ? `, change ${formatCurrency(unseen.changeDueCents, currency)}` : '';
  return (
    <div className={styles.empty}>
      <EmptyState
        icon="cart-outline"
        title="Ready for the next sale"
        description={
          unseen
            ? `The last sale is recorded: ${formatCurrency(unseen.totalCents, currency)}${change}.`
            : 'Scan a barcode or tap a product.'
        }
      />
      <Button
        variant="ghost"
        size="sm"
        className={styles.keys}
        title="Keys"
        keyHint={useShortcutLabel('showKeys')}
        onPress={useCartActions().showKeys}
      />
    </div>
  );
}

/** So many products are laid out, painted and searched for what was pressed as one. */
const BLOCK = 8;

/** The cart's lines by product. They take one or two rows each, as their box allows. */
export function CartLines({ quantityBy = 'sheet' }: { quantityBy?: QuantityBy }) {
  const items = useCartStore((cart) => cart.items);
  const ignoreStock = useCartStore(ignoresStock);
  // The current line is compared by identity further down, so the grouping must pass on the same
  // line objects that the cart holds.
  const current = currentLineOf(items, useCurrentLineId());
  const currency = useTillCurrency();
  // These come from the memoized actions and keep their identity between renders. Wrapping them in
  // new functions here would defeat the memo on every CartLine.
  const { askQuantity, agreePrices } = useCartActions();
  // Must stay below all the hooks above, as their number may not change when the cart becomes
  // empty or gets its first line.
  if (items.length === 0) return <EmptyCart />;
  // 20 products make blocks of 8, 8 and 4. With three blocks only place 0 is below 3 - 2 = 1 and
  // is styled as old; with one or two blocks none is.
  const blocks = chunk(groupCartItemsByProduct(items), BLOCK);
  return (
    // biome-ignore lint/a11y/useSemanticElements: blocks stand between the list and its items
    <div role="list" className={cx(styles.lines, quantityBy === 'open-field' && styles.dense)} aria-label="Cart lines">
      {blocks.map((groups, place) => (
        // The last two are laid out wherever they stand: a tap brings the newest line into sight past them.
        // biome-ignore lint/suspicious/noArrayIndexKey: a block is its place
        <div key={place} className={cx(styles.block, place < blocks.length - 2 && styles.old)}>
          {groups.map((group) => (
            // biome-ignore lint/a11y/useSemanticElements: as above
            <div key={group.productId} role="listitem">
              {group.lines.length > 1 && <GroupHeading group={group} currency={currency} />}
              {group.lines.map((line) => (
                <CartLine
                  key={line.id}
                  line={line}
                  currency={currency}
                  askQuantity={askQuantity}
                  agreePrices={agreePrices}
                  quantityBy={quantityBy}
                  inGroup={group.lines.length > 1}
                  ceiling={getCartLineMaxQuantity(line, group.lines, ignoreStock)}
                  isCurrent={line === current}
                />
              ))}
            </div>
          ))}
        </div>
      ))}
    </div>
  );
}
