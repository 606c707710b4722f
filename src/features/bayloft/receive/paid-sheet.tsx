/*
 * Asks for the price of one pack and hands it back in the same unit it came in, working in cents
 * in between. Before saving, the price is brought down to one base unit and compared with the
 * product's own cost and selling price, and the user may have to agree to it.
 */
import { agreesToCost } from '#features/catalog/cost-doubt.ts';
import { useTillCurrency } from '#features/till/use-till-currency.ts';
import { centsToDollars, dollarsToCents } from '#lib/money.ts';
import type { BayloftProduct, BayloftUnit } from '#services/bayloft/model.ts';
import { Button, FormError, MoneyField, Sheet, useForm } from '#ui/index.ts';

interface PaidSheetProps {
  product: BayloftProduct;
  /** Whose price is asked. */
  pack: BayloftUnit;
  /**
   * For one pack, not one base unit; null leaves the field empty.
   */
  paidGhs: number | null;
  onSave(paidGhs: number): void;
  onClose(): void;
}

/** What the supplier asks this time. Once the delivery is in, the product costs that. */
export function PaidSheet({ product, pack, paidGhs, onSave, onClose }: PaidSheetProps) {
  const currency = useTillCurrency();
  const form = useForm({
    initial: { cents: paidGhs === null ? null : dollarsToCents(paidGhs) },
    async onSubmit({ cents }) {
      // Refuses zero as well as an empty field.
      if (!cents) throw new FormError({ cents: 'Enter what it costs' });
      const ofOne = (ghs: number) => dollarsToCents(ghs) || null;
      // 2400 cents for a pack with factor 24 is compared as 100 cents. The rounding touches only
      // this comparison; the full pack price is what gets saved.
      const cost = Math.round(cents / pack.factor);
      const news = { cost, last: ofOne(product.unitCostGhs), price: ofOne(product.unitPriceGhs) };
      // Without agreement the sheet stays open with the typed amount.
      if (!(await agreesToCost(news, currency))) return;
      onSave(centsToDollars(cents));
      onClose();
    },
  });
  return (
    <Sheet
      visible
      title="What does the supplier ask?"
      subtitle={product.name}
      width={400}
      onSubmit={form.submit}
      onClose={onClose}
      footer={<Button type="submit" fullWidth title="Save cost" loading={form.busy} />}
    >
      <MoneyField
        label={`Cost of 1 ${pack.label}`}
        hint="Once it is received, the product has this cost."
        required
        autoFocus
        currency={currency}
        {...form.field('cents')}
      />
    </Sheet>
  );
}
