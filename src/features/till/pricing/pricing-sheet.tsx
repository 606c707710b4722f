/*
 * Turns the cart lines and the bargain typed so far into new prices, and writes them to the cart
 * only on submit. Each render derives everything from `items` and `bargain`: `agreedLines` gives
 * the prices, and the totals are sums over them. An edit goes up as a whole new bargain and
 * returns as a prop, so closing the sheet leaves the cart as it was.
 */
import { useLocalQuery } from '#features/shared/use-local-query.ts';
import { formatCurrency } from '#lib/money.ts';
import { isEqual, sumBy } from '#lib/values.ts';
import { loadUnitCosts } from '#services/till/agreed-prices.ts';
import { applyAgreedPrices } from '#services/till/cart/prices.ts';
import { cartLineTotalCents } from '#services/till/cart/totals.ts';
import { agreedLineCents, agreedLines, type Bargain, givenAwayCents } from '#services/till/price-arithmetic.ts';
import { useCartStore } from '#state/cart-store.ts';
import type { AgreedPriceApproval, CartItem } from '#state/cart-types.ts';
import { Button, MoneyField, Sheet, Stack, Total, useUndoScan } from '#ui/index.ts';
import { useTillCurrency } from '../use-till-currency.ts';
import { PriceLine, priorCentsOf } from './price-line.tsx';
import styles from './pricing-sheet.module.css';

interface PricingSheetProps {
  /** Whose price is typed first: the first one's, unless it says another. */
  lineId?: string;
  approval: AgreedPriceApproval;
  /**
   * `drafts` holds unit prices by line id, where null stands for an emptied field; `targetCents`
   * is the total typed for the whole cart, or null.
   */
  bargain: Bargain;
  onChange(bargain: Bargain): void;
  onClose(): void;
}

export function PricingSheet({ lineId, approval, bargain, onChange, onClose }: PricingSheetProps) {
  const { drafts, targetCents } = bargain;
  const items = useCartStore((cart) => cart.items);
  const currency = useTillCurrency();
  const costs = useLocalQuery((db) => loadUnitCosts(items, db), [items], { once: true }).data;

  // The asked line may be missing from the cart or not given at all; then the first line gets the
  // focus.
  const firstId = items.some(({ id }) => id === lineId) ? lineId : items[0]?.id;
  // A total is passed along only for a line that already has an agreed one. Whole cents per unit
  // cannot express every total: 1000 for 3 pieces lies between 3 × 333 = 999 and 3 × 334 = 1002.
  const lines = items.map((line) => ({
    id: line.id,
    quantity: line.quantity,
    unitPriceCents: line.price_cents,
    totalCents: line.agreed_total_cents ? cartLineTotalCents(line) : null,
  }));
  const agreed = agreedLines(lines, bargain);
  // Editing one line stores all of these as drafts and drops the target. If a target has brought
  // two lines to 900 and 450, typing 800 for the first leaves the second at 450 and does not let
  // it jump back.
  const prices = Object.fromEntries(agreed.map((line) => [line.id, line.unitPriceCents]));
  const costOf = (line: CartItem) => costs?.get(line.id) ?? null;
  const total = sumBy(agreed, agreedLineCents);
  const priorCents = new Map(items.map((line) => [line.id, priorCentsOf(line)]));
  // Divides the line total by the quantity rather than taking the rounded unit price: 3 pieces for
  // 1000 count as 333.33 each, so the rounding is not reported as money given away.
  const givenAway = sumBy(agreed, (line) =>
    givenAwayCents(priorCents.get(line.id) ?? 0, agreedLineCents(line) / line.quantity, line.quantity),
  );

  useUndoScan(bargain, onChange);

  function apply() {
    // `items`, `lines` and `agreed` are matched by position, so all three must keep the same
    // order. Lines that come out equal to how they went in are left out, and so get no approval
    // recorded for a price nobody changed.
    const changed = items.flatMap((line, at) => {
      const now = agreed[at];
      if (!now || isEqual(now, lines[at])) return [];
      return { ...now, priorUnitPriceCents: priorCentsOf(line), unitCostCents: costOf(line) };
    });
    // With nothing changed the cart is not touched and the sheet just closes.
    if (changed.length > 0) applyAgreedPrices(changed, approval);
    onClose();
  }

  const footer = (
    <Stack gap="sm" grow>
      <Total
        label="New total"
        note={givenAway > 0 && <span className="bad">{formatCurrency(givenAway, currency)} given away</span>}
        cents={total}
        currency={currency}
      />
      <Button type="submit" size="lg" fullWidth keyHint="Enter" title="Apply prices" />
    </Stack>
  );
  return (
    <Sheet
      visible
      title="Dynamic Pricing"
      subtitle="Type what the customer pays, not what you take off."
      width={900}
      footer={footer}
      onSubmit={apply}
      onClose={onClose}
    >
      <div className={styles.columns}>
        <div>
          {items.map((line) => (
            <PriceLine
              key={line.id}
              line={line}
              cents={prices[line.id] ?? line.price_cents}
              isBlank={drafts[line.id] === null && !targetCents}
              costCents={costOf(line)}
              currency={currency}
              autoFocus={line.id === firstId}
              onChange={(cents) => onChange({ drafts: { ...prices, [line.id]: cents }, targetCents: null })}
            />
          ))}
        </div>
        <div className={styles.target}>
          <MoneyField
            label="Agreed total"
            hint={
              targetCents && targetCents !== total
                ? `The nearest these lines come is ${formatCurrency(total, currency)}.`
                : 'What the customer pays for everything. Each price goes down by the same share.'
            }
            selectOnFocus
            currency={currency}
            value={targetCents}
            onChange={(cents) => onChange({ drafts, targetCents: cents })}
          />
        </div>
      </div>
    </Sheet>
  );
}
