/*
 * Adds a partner coupon to the sale being paid, or takes it off again, with one button. With no
 * coupon applied, the button opens a sheet that passes the trimmed code to coupon.apply; with one
 * applied, it calls coupon.remove at once, without a sheet. After a submit the sheet closes by
 * itself only when apply resolves to nothing, and a refusal is shown at the field instead.
 */
import { useState } from 'react';
import { formatCurrency } from '#lib/money.ts';
import { Button, Sheet, TextField } from '#ui/index.ts';
import type { Checkout } from './use-checkout.ts';

function CouponSheet({ coupon, onClose }: Pick<Checkout, 'coupon'> & { onClose(): void }) {
  const [code, setCode] = useState('');
  const [problem, setProblem] = useState<string | null>(null);
  const [asking, setAsking] = useState(false);

  async function submit() {
    if (!code.trim()) return setProblem('Enter the code of the coupon');
    setAsking(true);
    const refusal = await coupon.apply(code.trim());
    setAsking(false);
    if (refusal) setProblem(refusal);
    else onClose();
  }

  const footer = <Button title="Apply coupon" type="submit" loading={asking} />;
  return (
    <Sheet visible title="Partner coupon" width={400} busy={asking} footer={footer} onSubmit={submit} onClose={onClose}>
      <TextField
        label="Coupon code"
        autoFocus
        autoCapitalize="characters"
        value={code}
        error={problem}
        onChange={(code) => {
          // A refusal belongs to the code it was given for, so the first edit clears it.
          setProblem(null);
          setCode(code);
        }}
      />
    </Sheet>
  );
}

/** For the members of a partner group. */
export function CouponControl({ checkout: { coupon, payment, split, processing, stands } }: { checkout: Checkout }) {
  const [open, setOpen] = useState(false);
  if (!coupon.offered) return null;
  const { applied } = coupon;
  // The discount is held as a positive amount and negated for the title: 500 cents off is
  // formatted as -500 after the code.
  const title = applied ? `${applied.code} ${formatCurrency(-applied.discountCents, payment.currency)}` : 'Add coupon';
  return (
    <>
      <Button
        variant="ghost"
        size="sm"
        icon={applied ? 'close' : 'ticket-outline'}
        title={title}
        aria-label={applied ? `Remove coupon ${title}` : undefined}
        disabled={processing || stands || split !== null}
        onPress={applied ? coupon.remove : () => setOpen(true)}
      />
      {open && <CouponSheet coupon={coupon} onClose={() => setOpen(false)} />}
    </>
  );
}
