/*
 * Lets the cashier enter what was handed over, by typing, keypad or quick amount, and shows at
 * once what that leaves as change, debt or credit. The state comes from cashEntryOf: controls
 * write to it through type, pick and setOption, and its settled result feeds the figure, the
 * account switches and the big button. Store credit is kept beside it on the checkout, and
 * changing it changes what is due. Keypad, quick amounts and switches hand the focus back to the
 * amount field, so that the next digit lands there. Completing passes a barcode check first, then
 * sends the result shown on screen to payCash.
 */
import { type CSSProperties, type KeyboardEvent, type RefObject, useEffect, useLayoutEffect, useRef } from 'react';
import { formatAmount, formatCurrency, getCurrencySymbol } from '#lib/money.ts';
import { dotted } from '#lib/values.ts';
import {
  looksLikeBarcode,
  type QuickAmount,
  quickAmountKey,
  waitsOnCheque,
} from '#services/till/checkout/cash-tender.ts';
import { payCash } from '#services/till/checkout/tender-actions.ts';
import {
  amountOr,
  applyKeypadKey,
  Choices,
  groupTyped,
  Keypad,
  MoneyField,
  Switch,
  TextField,
  typedMoney,
  useResponsive,
  useUndoScan,
} from '#ui/index.ts';
import { type CashEntryState, cashEntryOf } from './cash-entry.ts';
import { AmountDue, Figure, NextButton, StepError, type StepProps } from './step-parts.tsx';
import styles from './steps.module.css';

/**
 * Kinds without an entry get no class, so their amount keeps the normal colour.
 */
const KIND_COLOURS: Partial<Record<QuickAmount['kind'], string>> = { clear_debt: 'care', use_credit: 'good' };

/**
 * Any other key looks up undefined, which stepThroughQuickAmounts takes as "not mine".
 */
const ARROWS: Record<string, number> = { ArrowDown: 1, ArrowUp: -1 };

const BARCODE_MESSAGE = 'That looks like a barcode, not an amount. Close this to add more items.';

/** Where an overpayment or a shortfall goes. Only a named customer has an account to put it on. */
function AccountOptions({ checkout, cash, onChanged }: StepProps & { cash: CashEntryState; onChanged(): void }) {
  const { result, options, sale, due } = cash;
  // In cents, above zero for an overpayment and below zero for a shortfall. At exactly zero none
  // of the switches is offered.
  const over = result.amountReceived - due;
  // Credit is offered only for change that is left once the whole debt is cleared. With 5000 due,
  // 8000 received and 2000 owed, over is 3000: while debtCleared is 0 only the debt switch shows,
  // and once it is 2000 the credit switch joins it. A customer who owes nothing gets the credit
  // switch straight away.
  const offers = [
    ['balanceByCheque', 'Balance by cheque', over < 0 && checkout.payment.chequesEnabled],
    ['clearDebt', 'Pay off debt with the change', over > 0 && sale.owedCents > 0],
    [
      'changeToCredit',
      'Keep change as store credit',
      over > result.debtCleared && result.debtCleared === sale.owedCents,
    ],
  ] as const;
  return offers.map(
    ([option, label, offered]) =>
      offered && (
        <Switch
          key={option}
          label={label}
          hint={option === 'clearDebt' ? waitsOnCheque(sale, checkout.payment.currency) : null}
          checked={options[option]}
          onChange={(on) => {
            // Switching the debt option either way drops the credit option. Otherwise that could
            // stay on after its switch has gone from view.
            cash.setOption({ [option]: on, ...(option === 'clearDebt' && { changeToCredit: false }) });
            onChanged();
          }}
        />
      ),
  );
}

/** The figure beside what is due, and what the big button says about it. */
interface Outcome {
  label: string;
  cents: number;
  tone: 'warning' | 'success' | 'muted';
  /**
   * Left out, the button says "Complete sale".
   */
  title?: string;
  detail?: string;
}

/**
 * The same newCredit field is read two ways: in the first branch it is the amount still missing,
 * after it the overpayment kept for the customer. An exact payment is not short, so it takes the
 * second way with its change figure.
 */
function outcomeOf({ result, due }: CashEntryState, named: boolean, currency: string): Outcome {
  const money = (cents: number) => formatCurrency(cents, currency);
  if (result.amountReceived < due) {
    const short = { label: named ? 'Still owes' : 'Short by', cents: result.newCredit, tone: 'warning' } as const;
    // Without a named customer the shortfall has no account to go on, so the button promises
    // nothing about one.
    if (!named) return short;
    if (result.balanceByCheque) return { ...short, title: 'Continue to cheque' };
    return { ...short, detail: `${money(result.newCredit)} goes on the account` };
  }
  const kept = [
    result.debtCleared > 0 && `${money(result.debtCleared)} clears debt`,
    result.newCredit > 0 && `${money(result.newCredit)} kept as credit`,
  ];
  const tone = result.change > 0 ? 'success' : 'muted';
  return { label: 'Change', cents: result.change, tone, detail: dotted(...kept) };
}

/** A digit goes into the amount, whichever control has the focus. */
function useDigitsGoTo(field: RefObject<HTMLInputElement | null>): void {
  useEffect(() => {
    // Looked up when the effect runs, after the field is mounted. Outside a dialog there is no
    // sheet and nothing is attached.
    const sheet = field.current?.closest<HTMLElement>('[role=dialog]');
    function onKeyDown({ key, altKey, target }: globalThis.KeyboardEvent) {
      const isTyping = target instanceof HTMLInputElement && target.type === 'text';
      // The focus moves during keydown, before the browser inserts the character, so this same key
      // press ends up in the field. Alt is left out because Alt with a digit chooses a tender, and
      // a digit typed in another text input stays there.
      if (/^[\d.,]$/.test(key) && !altKey && !isTyping) field.current?.focus();
    }
    sheet?.addEventListener('keydown', onKeyDown);
    return () => sheet?.removeEventListener('keydown', onKeyDown);
  }, [field]);
}

export function CashTenderPanel({ checkout }: StepProps) {
  const { payment, credit, named, processing } = checkout;
  const { currency } = payment;
  const { isMobile } = useResponsive();
  const cash = cashEntryOf(checkout);
  const { typed, quick, chosen, result } = cash;
  const field = useRef<HTMLInputElement>(null);
  const focusField = () => field.current?.focus({ preventScroll: true });
  useDigitsGoTo(field);

  // Each restore function holds the values of the render it came from. Both are needed, since
  // picking a quick amount can switch on store credit as well as change the cash.
  useUndoScan({ cash, credit }, (before) => {
    before.credit.restore();
    before.cash.restore();
  });

  // A prefilled amount is selected, so that the first digit replaces it.
  const suggested = typed === null ? formatAmount(result.amountReceived) : null;
  // An emptied field is '' and not null, so it stays empty and shows the placeholder instead of
  // jumping back to the suggestion.
  const shown = suggested ?? groupTyped(typed ?? '');
  // Runs before the browser paints, so the new suggestion is not seen unselected. The focus check
  // leaves the field alone while the cashier is elsewhere.
  useLayoutEffect(() => {
    if (suggested && document.activeElement === field.current) field.current?.select();
  }, [suggested]);

  // Callers may pass undefined, when a lookup finds nothing or the list is empty. The focus still
  // returns to the field.
  function pick(option: QuickAmount | undefined) {
    if (option) cash.pick(option);
    focusField();
  }

  function stepThroughQuickAmounts(event: KeyboardEvent) {
    const step = ARROWS[event.key];
    if (!step) return;
    // Keeps the arrow from also moving the caret in the field.
    event.preventDefault();
    // Wraps at both ends. With four amounts, down from the last gives 4 % 4 = 0, the first, and up
    // from the first gives -1, which at() reads as the last. With none chosen, either arrow starts
    // at the first.
    pick(quick.at(chosen ? (quick.indexOf(chosen) + step) % quick.length : 0));
  }

  function complete() {
    if (!looksLikeBarcode(cash.sale, result.amountReceived)) return checkout.run((payment) => payCash(payment, result));
    // Puts a quick amount in place of the scanned number, so that the barcode does not stay behind
    // as money received.
    pick(quick[0]);
    checkout.setError(BARCODE_MESSAGE);
  }

  // What remains in figure is the label, cents and tone that Figure takes.
  const { title = 'Complete sale', detail, ...figure } = outcomeOf(cash, named, currency);

  return (
    <div className={styles.cash}>
      <AmountDue checkout={checkout} credit={result.creditApplied} />
      <div className={styles.entry}>
        <TextField
          ref={field}
          label="Amount received"
          labelAt="hidden"
          data-money
          size="big"
          className={styles.received}
          style={{ '--characters': (shown || formatAmount(cash.due)).length } as CSSProperties}
          align="end"
          prefix={<span className="eyebrow">Received {getCurrencySymbol(currency)}</span>}
          // The sheet has its own keypad, which the device's would cover.
          inputMode="none"
          autoFocus
          // The next digit goes on with what was typed before the field was there.
          selectOnFocus={typed === null || typed !== checkout.typedAhead}
          readOnly={processing}
          placeholder={formatAmount(cash.due)}
          value={shown}
          onChange={(_, change) => change && cash.type(amountOr(typed ?? '', typedMoney(change, typed ?? '')))}
          onKeyDown={stepThroughQuickAmounts}
        />
        <Choices
          label="Quick amounts"
          layout={isMobile ? 'strip' : 'list'}
          options={quick.map((option) => ({
            id: quickAmountKey(option),
            label: option.label,
            meta: option.description,
            amount: <span className={KIND_COLOURS[option.kind]}>{formatCurrency(option.amount, currency)}</span>,
          }))}
          value={chosen ? quickAmountKey(chosen) : null}
          onChange={(key) => pick(quick.find((option) => quickAmountKey(option) === key))}
        />
        {credit.maxCents > 0 && (
          <MoneyField
            label="Store credit to use"
            className={styles.creditField}
            labelAt="hidden"
            prefix={<span className="eyebrow">Credit to use {getCurrencySymbol(currency)}</span>}
            readOnly={processing}
            value={credit.cashCents || null}
            onChange={credit.setCashCents}
          />
        )}
        {named && (
          <div className={styles.options}>
            <AccountOptions checkout={checkout} cash={cash} onChanged={focusField} />
          </div>
        )}
      </div>
      <Figure {...figure} currency={currency} className={styles.change} />
      <Keypad
        className={styles.keys}
        onKeyPress={(key) => {
          focusField();
          // A suggested amount counts as empty here, so the first key starts a new amount instead
          // of adding to the suggestion.
          cash.type(applyKeypadKey(typed ?? '', key));
        }}
      />
      <div className={styles.foot}>
        <StepError checkout={checkout} />
        <NextButton
          checkout={checkout}
          title={title}
          detail={dotted(payment.fulfillmentMode === 'deliver_later' && 'Paid now, delivered later', detail)}
          keepsFocus
          onPress={complete}
        />
      </div>
    </div>
  );
}
