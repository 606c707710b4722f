/*
 * Lists the paused sales that the caller passes in and lets the cashier resume or clear them. A
 * press on a row or its number key runs the same resume action, which asks first when the sale
 * belongs to another customer, closes the sheet and then tells what changed. Clearing goes past
 * that action: it asks, then takes the session out of the parked store.
 */
import { useRef } from 'react';
import { formatCurrency } from '#lib/money.ts';
import { MINUTE_MS, nowMs, parseTimeMs } from '#lib/time.ts';
import { confirm, showInfo } from '#platform/alerts.ts';
import { showErrorToast, showInfoToast } from '#platform/toast.ts';
import { chargeInWords, chargeOfSale } from '#services/till/cart/standing.ts';
import { cartTotalCents } from '#services/till/cart/totals.ts';
import { resumeParkedTill } from '#services/till/session/resume.ts';
import type { CartActiveVisit } from '#state/cart-types.ts';
import { clearParkedTill, type ParkedTillSession } from '#state/parked-till-store.ts';
import { EmptyState, IconButton, KeyHint, ListRow, Sheet, useAction } from '#ui/index.ts';
import { useCartCustomer } from '../cart/use-cart-customer.ts';
import { useSaleCharge } from '../checkout/use-sale-charge.ts';
import { usePaymentDigitShortcuts } from '../shortcuts/use-shortcut.ts';
import { useTillCurrency } from '../use-till-currency.ts';
import styles from './register.module.css';

/**
 * Both units round down: 59 minutes reads "59 min ago", 119 minutes "1 h ago". A time that
 * parseTimeMs gives nothing for counts as now, and so does one slightly ahead of the clock; both
 * read "Just now".
 */
function waitingSince(pausedAt: string): string {
  const minutes = Math.floor((nowMs() - (parseTimeMs(pausedAt) ?? nowMs())) / MINUTE_MS);
  if (minutes < 1) return 'Just now';
  return minutes < 60 ? `${minutes} min ago` : `${Math.floor(minutes / 60)} h ago`;
}

async function askToClear({ id, label, cart }: ParkedTillSession): Promise<void> {
  const options = { confirmText: 'Clear sale', destructive: true };
  // Read at the press, so the question tells how the payment stands at that moment. With a charge,
  // paid or still out, the text must not say that the sale is gone, since clearing the paused copy
  // does not undo the payment.
  const charge = chargeOfSale(cart.saleId);
  const fate = charge?.paid
    ? 'The customer has paid for it, so it is still sold and saved.'
    : charge
      ? 'A payment is out for it. If the customer pays, it is still sold and saved.'
      : `${label} will be gone for good.`;
  if (await confirm('Clear this paused sale?', fate, options)) clearParkedTill(id);
}

function askToSellHere({ label }: ParkedTillSession, { customerName = 'this customer' }: CartActiveVisit) {
  return confirm(
    `Sell this to ${customerName}?`,
    `“${label}” was paused for another customer. You are at ${customerName} now.`,
    { confirmText: `Sell to ${customerName}`, cancelText: 'Keep it paused' },
  );
}

interface PausedRowProps {
  session: ParkedTillSession;
  number: number;
  onPress(): void;
}

/**
 * The note under the amount has two uses: a sale with a charge tells how the payment stands, any
 * other how long it has waited.
 */
function PausedRow({ session, number, onPress }: PausedRowProps) {
  const { label, cart, pausedAt } = session;
  const currency = useTillCurrency();
  const charge = useSaleCharge(cart.saleId);
  return (
    <ListRow
      leading={<KeyHint>{String(number)}</KeyHint>}
      title={label}
      subtitle={cart.items.map((line) => line.name).join(', ')}
      value={formatCurrency(cartTotalCents(cart.items), currency)}
      note={charge ? chargeInWords(charge) : waitingSince(pausedAt)}
      noteTone={charge ? (charge.paid ? 'success' : 'warning') : undefined}
      accessibilityLabel={`Resume ${label}`}
      trailing={<IconButton icon="trash-outline" label={`Clear ${label}`} onPress={() => askToClear(session)} />}
      onPress={onPress}
    />
  );
}

export function PausedSalesSheet({ sessions, onClose }: { sessions: ParkedTillSession[]; onClose(): void }) {
  const { customer } = useCartCustomer();
  const rows = useRef<HTMLDivElement>(null);

  const resume = useAction(async (session: ParkedTillSession | undefined) => {
    if (!session) return;
    const result = await resumeParkedTill(session.id, customer?.name, (visit) => askToSellHere(session, visit));
    // Only now: what is rung up before the sale is on the till would land in another one.
    onClose();
    // The sheet is closed by now, so a failure can only be told in a toast. The reason
    // "other-customer" gets none.
    if (!result.ok) return result.reason !== 'other-customer' && showErrorToast('This sale could not be resumed.');
    if (result.swapped) showInfoToast('The sale that was open is now paused.');
    if (result.clampedNames.length > 0) {
      showInfo('Stock has changed', `Lowered to what is in stock, or taken out: ${result.clampedNames.join(', ')}.`);
    }
  });
  // The index counts from 0 while the rows show index + 1, so the row marked 3 is sessions[2]. A
  // number beyond the last row gives undefined, which resume ignores.
  usePaymentDigitShortcuts((index) => void resume.run(sessions[index]), { within: rows });

  return (
    <Sheet visible flush title="Paused sales" width={520} onClose={onClose}>
      {sessions.length === 0 && (
        <EmptyState
          icon="pause-outline"
          title="No paused sales"
          description="Pause a sale to serve somebody else first."
        />
      )}
      <div ref={rows} className={styles.waiting}>
        {sessions.map((session, index) => (
          <PausedRow key={session.id} session={session} number={index + 1} onPress={() => resume.run(session)} />
        ))}
      </div>
    </Sheet>
  );
}
