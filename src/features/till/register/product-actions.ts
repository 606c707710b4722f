/*
 * Decides what a press on a product card does: add the usual unit, step the quantity, or ask for a
 * unit or an amount. The register passes in the two functions that open those questions, and the
 * cart is read when the press happens. Refusals end in a warning toast.
 */
import { useMemo } from 'react';
import { unitName } from '#lib/trade/goods/unit-name.ts';
import { showWarningToast } from '#platform/toast.ts';
import type { SellOption } from '#services/catalog/sell-options.ts';
import type { RegisterProduct } from '#services/till/register/product.ts';
import { addDefaultUnit, isSoldAtTill, quickStep, setUnitQuantity } from '#services/till/register/quick-step.ts';
import { hasSeveralUnits, productCardState, unitInCart } from '#services/till/register/stock.ts';
import { ignoresStock, useCartStore } from '#state/cart-store.ts';
import type { QuantityQuestion } from '../cart/quantity-sheet.tsx';
import type { UnitChoice } from './sell-unit-sheet.tsx';

/**
 * Reads the cart through getState, so the actions need no subscription and still see the lines as
 * they are at the press.
 */
const cardStateOf = (product: RegisterProduct) =>
  productCardState(
    product,
    useCartStore.getState().items.filter((line) => line.product_id === product.id),
    ignoresStock(),
  );

const notSold = (product: RegisterProduct) => showWarningToast(`${product.name} is not sold at the till.`);

/**
 * The question starts from what the cart holds of this unit, or 0 without a line. The ceiling is
 * worked out now, when the question is built, not when it is answered.
 */
export function unitQuantityQuestion(product: RegisterProduct, unit: SellOption | null): QuantityQuestion {
  const { line, ceiling } = unitInCart(product, unit, useCartStore.getState().items, ignoresStock());
  return {
    name: product.name,
    unit,
    unitLabel: unit && unitName(unit),
    quantity: line?.quantity ?? 0,
    ceiling,
    onAnswer: (quantity) => setUnitQuantity(product, unit, quantity),
  };
}

/** A scanned item is physically there, so a negative (miscounted) stock doesn't block it. */
export function addOne(product: RegisterProduct): void {
  const refusal = addDefaultUnit(product);
  if (refusal) showWarningToast(refusal);
}

const outOfStock = (product: RegisterProduct) => showWarningToast(`${product.name} is out of stock.`);

const createProductActions = (
  openUnits: (choice: UnitChoice) => void,
  askQuantity: (question: QuantityQuestion) => void,
) => ({
  chooseUnit: (product: RegisterProduct) => openUnits({ product }),
  add(product: RegisterProduct) {
    // Only a count below 0 stops here. An unknown stock counts as 0 and goes on to addDefaultUnit,
    // which can refuse with its own text. At -2 a press adds nothing, while a direct call of
    // addOne still tries.
    if ((product.stock_quantity ?? 0) < 0 && !ignoresStock()) outOfStock(product);
    else addOne(product);
  },
  step(product: RegisterProduct, direction: -1 | 1) {
    const outcome = quickStep(product, direction);
    if (outcome === 'choose-unit') openUnits({ product, forMore: direction > 0 });
    if (outcome === 'not-sold') notSold(product);
  },
  typeQuantity(product: RegisterProduct) {
    // The order matters: with several units and some in the cart, the amount alone would not say
    // which unit is meant, so the unit sheet comes first. A blocked product that is already in the
    // cart still gets the question, so that its quantity can be lowered.
    const { quantity, blocked } = cardStateOf(product);
    if (hasSeveralUnits(product) && quantity > 0) openUnits({ product });
    else if (!isSoldAtTill(product)) notSold(product);
    else if (blocked && quantity === 0) outOfStock(product);
    else askQuantity(unitQuantityQuestion(product, product.default_sell_option));
  },
});

export type ProductActions = ReturnType<typeof createProductActions>;

/** Stable between renders, so that the product cards don't re-render. */
export const useProductActions: typeof createProductActions = (openUnits, askQuantity) =>
  useMemo(() => createProductActions(openUnits, askQuantity), [openUnits, askQuantity]);
