/*
 * Lists the units that a product can be sold in, each with its price, its quantity in the cart and
 * a stepper. Steps and number keys change the cart at once, so there is nothing to save on
 * closing. The sheet remembers how much was in the cart when it opened, and that decides whether
 * its main button adds one of the usual unit or only closes.
 */
import { useRef, useState } from 'react';
import { formatCurrency } from '#lib/money.ts';
import { formatSellQuantityValue, getSellRuleSummary, QUICK_QUANTITY_STEP } from '#lib/trade/goods/sell-quantity.ts';
import { unitName } from '#lib/trade/goods/unit-name.ts';
import { dotted, sumBy } from '#lib/values.ts';
import type { SellOption } from '#services/catalog/sell-options.ts';
import { buildCartLine, getAvailableBaseQuantity } from '#services/till/cart/line.ts';
import { filterPosSellableOptions } from '#services/till/cart/pricing.ts';
import type { RegisterProduct } from '#services/till/register/product.ts';
import { stepUnit, unitStockRefusal } from '#services/till/register/quick-step.ts';
import { formatProductTillStockLabel, unitInCart } from '#services/till/register/stock.ts';
import { ignoresStock, useCartStore } from '#state/cart-store.ts';
import { Button, Icon, KeyHint, Row, Sheet, Stack, Stepper, Text } from '#ui/index.ts';
import { useCartActions } from '../cart/cart-actions.tsx';
import { usePaymentDigitShortcuts, useShortcut } from '../shortcuts/use-shortcut.ts';
import { useTillCurrency } from '../use-till-currency.ts';
import { unitQuantityQuestion } from './product-actions.ts';

function SellUnitRow({ product, unit, position }: { product: RegisterProduct; unit: SellOption; position: number }) {
  const cart = useCartStore();
  const currency = useTillCurrency();
  const { askQuantity } = useCartActions();
  const { line, canStepUp } = unitInCart(product, unit, cart.items, ignoresStock(cart));
  const quantity = formatSellQuantityValue(line?.quantity ?? 0);
  // A unit in the cart shows the price its line has. For one that is not, a line is built just to
  // learn its price under the cart's partner pricing, and is not added.
  const priceCents = (line ?? buildCartLine(product, unit, cart.partnerPricing)).price_cents;
  // The reason is asked for only when the plus is off, and stands under the price to explain it.
  const refusal = canStepUp ? null : unitStockRefusal(product, unit, cart.items);
  const rules = getSellRuleSummary(unit);
  return (
    <Row gap="sm">
      <KeyHint>{String(position)}</KeyHint>
      <Stack gap={2} grow>
        <Text weight="semiBold" lines={1}>
          {unitName(unit)}
        </Text>
        <Text variant="sm" tone="muted" numeric>
          {dotted(formatCurrency(priceCents, currency), rules)}
        </Text>
        {refusal && (
          <Row gap="xs" className="care">
            <Icon name="alert-circle-outline" size={14} />
            <Text variant="xs" tone="warning">
              {refusal}
            </Text>
          </Row>
        )}
      </Stack>
      <Stepper
        name={unitName(unit)}
        value={quantity}
        valueLabel={`${quantity} in cart`}
        canDecrease={line !== undefined}
        canIncrease={canStepUp}
        onStep={(direction) => stepUnit(product, unit, direction)}
        onPressValue={() => askQuantity(unitQuantityQuestion(product, unit))}
      />
    </Row>
  );
}

export interface UnitChoice {
  product: RegisterProduct;
  /** Opened by the card's plus: one more is wanted, also of what the cart holds. */
  forMore?: boolean;
}

/** The units that a product is sold in. A unit's number adds one of it. */
export function SellUnitSheet({ product, forMore, onClose }: UnitChoice & { onClose(): void }) {
  const units = filterPosSellableOptions(product);
  const stock = formatProductTillStockLabel(product);
  const rows = useRef<HTMLDivElement>(null);
  // Shared by the number keys and Enter, so both work inside this dialog and are tied to its rows.
  const keys = { inDialog: true, within: rows };
  const cart = useCartStore();
  const lines = cart.items.filter((line) => line.product_id === product.id);
  const inCart = sumBy(lines, (line) => line.quantity);
  // The quantity at opening, kept only while one more may still be wanted: opened by the plus with
  // 3 in the cart it is 3, opened another way with 3 it is null. Different units are simply
  // summed, as the number serves only to notice a change.
  const [before, setBefore] = useState<number | null>(forMore || inCart === 0 ? inCart : null);
  // Set during render, so React renders again before showing a button that is out of date; the
  // null check keeps this from looping. It never goes back to a number: after 0, 1 and 0 again,
  // Enter adds nothing.
  if (before !== null && before !== inCart) setBefore(null);
  const usual = product.default_sell_option ?? null;
  // The button names next while the usual unit has no line yet, and the quick step once it has
  // one.
  const { line, next, canStepUp } = unitInCart(product, usual, cart.items, ignoresStock(cart));
  // Whoever came to add it and chose nothing wants one. Whoever has just taken it out again does not.
  const addsOne = before !== null && usual !== null && canStepUp;
  // False while the cart holds nothing of the product, so the subtitle then gives the stock alone.
  const left =
    lines.length > 0 &&
    formatProductTillStockLabel({
      ...product,
      stock_quantity: getAvailableBaseQuantity(product.stock_quantity, lines, product.id),
    });

  // Only the button and Enter come through here. Closing the sheet in another way calls onClose
  // directly and adds nothing.
  function finish() {
    if (addsOne) stepUnit(product, usual, 1);
    onClose();
  }
  // A number without a unit does nothing. The sheet stays open, and a step that changed the cart
  // turns the button to "Done", so 1 and then Enter adds one, not two.
  usePaymentDigitShortcuts((index) => units[index] && stepUnit(product, units[index], 1), keys);
  useShortcut('primaryContinue', finish, keys);
  return (
    <Sheet
      visible
      title={product.name}
      subtitle={stock && dotted(`${stock} in stock`, left && `${left} left after this sale`)}
      footer={
        <Button
          size="lg"
          fullWidth
          title={
            addsOne
              ? `Add ${formatSellQuantityValue(line ? QUICK_QUANTITY_STEP : next)} ${unitName(usual).toLowerCase()}`
              : 'Done'
          }
          keyHint="Enter"
          onPress={finish}
        />
      }
      onClose={onClose}
    >
      <Stack ref={rows} gap="md">
        <Text variant="sm" tone="muted" style={{ alignSelf: 'end' }}>
          In the cart
        </Text>
        {units.map((unit, index) => (
          <SellUnitRow key={unit.uom_id} product={product} unit={unit} position={index + 1} />
        ))}
      </Stack>
    </Sheet>
  );
}
