// The form that both a payment on account and a payment on one sale fill in.
import { type ReactNode, useEffect, useRef, useState } from 'react';
import { CLEARS_LATER } from '#lib/trade/money/payment-methods.ts';
import { confirm } from '#platform/alerts.ts';
import { showErrorToast, showWarningToast } from '#platform/toast.ts';
import {
  type CollectInput,
  type CollectTender,
  validateCollectInput,
} from '#services/customers/collecting/collect-rules.ts';
import {
  balanceRemainderConfirmMessage,
  validatePaymentAgainstCustomerDue,
} from '#services/customers/collecting/payment-rules.ts';
import { openChargeOf } from '#services/sales/payments/online/open-charges.ts';
import { chargeSubjectOf, foreseeUnderWay, mayTakePayment } from '#services/sales/payments/online/under-way.ts';
import type { LedgerMethod } from '#services/sales/payments/policy/policy-rules.ts';
import { Button, FormError, HelperText, LinkButton, Money, Sheet, Text, useAction, useForm } from '#ui/index.ts';
import { ChequeFields, EMPTY_CHEQUE } from './cheque-fields.tsx';
import { MomoCollectFields, RecordSalePaymentCollectFields, TENDERS } from './collect-fields.tsx';
import { type MomoPayer, MomoPrompt } from './momo-prompt.tsx';
import styles from './payments.module.css';
import { useChequeBanks } from './use-cheque-banks.ts';

interface CollectSheetProps {
  payer: MomoPayer;
  /** False keeps what was typed, for coming back. */
  visible: boolean;
  customerName: string;
  currencyCode: string;
  countryCode?: string | null;
  balance: { label: string; cents: number | undefined; hint: string };
  /**
   * The sum that "Full amount" fills in. At zero or below the link isn't shown.
   */
  dueCents: number;
  /** What the customer owes in all, where the money goes on their account. To leave them credit is asked about. */
  accountDueCents?: number | null;
  /**
   * Zero opens the field empty, just as leaving it out does.
   */
  initialAmountCents?: number;
  initialTender?: CollectTender;
  /** Taken besides cash. */
  methods: readonly LedgerMethod[];
  /** Store credit alone may settle something, so no amount is needed. */
  allowsNoAmount?: boolean;
  loading?: boolean;
  canPrint: boolean;
  /** The host asks next what the money pays: nothing is recorded yet, and the buttons must not say so. */
  isFirstStep?: boolean;
  /** Said to whoever saves a MoMo payment by hand. */
  momoWarning: string;
  /** Above the amount. */
  children?: ReactNode;
  /**
   * The amount can be 0 when `allowsNoAmount` is set. `print` tells which of the two buttons was
   * used.
   */
  onSave(input: CollectInput & { amountCents: number }, print: boolean): unknown;
  onMomoPaid(amountCents: number): void;
  onClose(): void;
}

/**
 * Money leaves this form by two paths. Cash and cheque go through `save` and the form's submit to
 * `onSave`; mobile money goes through `prompt` to a step of its own, which reports by
 * `onMomoPaid`. Both ask `mayLeaveCredit` first. The form's state lives above the early return for
 * that step, so what was typed is still there on the way back.
 */
export function CollectSheet(props: CollectSheetProps) {
  const { payer, currencyCode, balance, dueCents, methods, loading, isFirstStep } = props;
  const banks = useChequeBanks(props.countryCode);
  // A phone number without a customer id is not offered as the customer's own.
  const ownPhone = (payer.customerId && payer.customerPhone) || '';
  const [isCharging, setCharging] = useState(false);
  // Null shows the form; an amount opens the mobile money step and stays fixed while it is open.
  const [promptCents, setPromptCents] = useState<number | null>(null);
  // A ref, because `save` sets it and submits in the same call: a state update wouldn't have been
  // rendered by the time `onSubmit` reads it.
  const print = useRef(false);
  // The form may hold a tender that `methods` doesn't include, for instance from `initialTender`.
  // Drawing and saving both go through this fallback, so what is shown as cash is also saved as
  // cash.
  const offered = (tender: CollectTender): CollectTender => methods.find((id) => id === tender) ?? 'cash';

  /** One nought too many would become store credit without a word. */
  async function mayLeaveCredit(amountCents: number, type: string): Promise<boolean> {
    if (typeof props.accountDueCents !== 'number') return true;
    const check = validatePaymentAgainstCustomerDue({ dueCents: props.accountDueCents, amountCents, type });
    // True means go on. Only a sum that passes the check and would leave credit is asked about:
    // with 5000 owed, 50000 typed leaves 45000 over.
    if (!check.ok || !check.needsBalanceConfirm) return true;
    const question = balanceRemainderConfirmMessage(check.storeCreditCents, currencyCode);
    return confirm('Confirm payment', question, { confirmText: 'Continue' });
  }

  const { storeId, customerId, saleId } = payer;
  // Depends on the three ids and not on `payer`, so a new object with the same ids doesn't run it
  // again.
  useEffect(() => foreseeUnderWay({ storeId, customerId, saleId }), [storeId, customerId, saleId]);

  const form = useForm({
    initial: {
      ...EMPTY_CHEQUE,
      amountCents: props.initialAmountCents || null,
      tender: props.initialTender ?? 'cash',
      notes: '',
      network: '',
      // Until something is typed, the customer's own.
      phone: null as string | null,
    },
    onError: (message) => showErrorToast(message),
    async onSubmit(typed) {
      const amountCents = typed.amountCents ?? 0;
      // The keys after `...typed` win, so the tender checked and saved is the offered one and an
      // empty amount counts as 0.
      const input = {
        ...typed,
        momoNetwork: typed.network,
        momoPhone: typed.phone ?? ownPhone,
        amountCents,
        tender: offered(typed.tender),
        chequeEnabled: methods.includes('cheque'),
        momoEnabled: methods.includes('mobile_money'),
        banksCount: banks.length,
      };
      const check = validateCollectInput(input);
      // With no amount the "MoMo prompt" button submits the form instead of opening the step, and
      // this puts the message at the amount field.
      if (!check.ok && !amountCents && input.tender === 'mobile_money')
        throw new FormError({ amountCents: check.message });
      // A failed check is passed over only at an amount of 0 where the host allows that. Any
      // failure with money typed stops here.
      if (!check.ok && !(amountCents === 0 && props.allowsNoAmount)) return showWarningToast(check.message);
      // Enter in the amount field submits whatever the tender, so mobile money can arrive here
      // with a valid amount. It is never handed to `onSave`.
      if (input.tender === 'mobile_money') return showWarningToast(props.momoWarning);
      if (!(await mayLeaveCredit(amountCents, input.tender))) return;
      // Asked last, just before saving. On a refusal nothing is saved, and if a charge is open for
      // this payer the mobile money step is shown instead.
      if (await mayTakePayment(payer)) await props.onSave(input, print.current);
      else if (openChargeOf(chargeSubjectOf(payer))) setPromptCents(amountCents);
    },
  });
  const { values } = form;
  const { amountCents } = values;
  // `??` keeps an emptied field empty: null means untouched and gives the customer's own number,
  // while '' is what the user left.
  const wallet = { network: values.network, phone: values.phone ?? ownPhone };
  const tender = offered(values.tender);

  // The question about credit comes before the step opens, so declining it leaves the form as it
  // was.
  const prompt = useAction(async () => {
    if (amountCents && (await mayLeaveCredit(amountCents, tender))) setPromptCents(amountCents);
  });

  // Enter gets here without passing a disabled button, hence the check for a busy form. `print` is
  // set on each call, so a plain save after a failed "Save and print" doesn't print.
  function save(withReceipt = false) {
    if (loading || form.busy) return;
    print.current = withReceipt;
    form.submit();
  }

  const footer = (
    <>
      <Button title="Cancel" variant="secondary" disabled={form.busy} onPress={props.onClose} />
      {props.canPrint && tender !== 'mobile_money' && (
        <Button
          title={isFirstStep ? 'Next and print' : 'Save and print'}
          variant="outline"
          disabled={loading || form.busy}
          onPress={() => save(true)}
        />
      )}
      {tender === 'mobile_money' ? (
        <Button title="MoMo prompt" onPress={amountCents ? prompt.run : form.submit} />
      ) : (
        <Button title={isFirstStep ? 'Next' : 'Save'} disabled={loading} loading={form.busy} onPress={() => save()} />
      )}
    </>
  );
  // Hidden during a save, as it would change the amount even though the field itself is read-only.
  const fillDue = dueCents > 0 && !form.busy && (
    <LinkButton onPress={() => form.set({ amountCents: dueCents })}>Full amount</LinkButton>
  );

  // A step of its own: it needs the sheet's whole height, and its amount must not change under it.
  if (promptCents) {
    // Used only while no charge is running. Once one is, closing goes to the host's `onClose`,
    // because returning to the form would offer other tenders for the same money.
    const back = () => setPromptCents(null);
    return (
      <Sheet
        key="momo"
        visible
        title="Mobile money"
        subtitle={props.customerName}
        width={480}
        onClose={isCharging ? props.onClose : back}
      >
        <MomoPrompt
          payer={payer}
          amountCents={promptCents}
          currencyCode={currencyCode}
          wallet={wallet}
          onCharging={setCharging}
          onPaid={props.onMomoPaid}
          onCancel={back}
        />
      </Sheet>
    );
  }

  return (
    <Sheet
      visible={props.visible}
      title="Record payment"
      subtitle={props.customerName}
      width={tender === 'cheque' ? 720 : 480}
      busy={form.busy}
      onClose={props.onClose}
      footer={footer}
    >
      <div className={styles.band} data-tender={tender}>
        <div>
          <Text as="p" variant="sm" tone="muted">
            {balance.label} · {TENDERS[tender].label}
          </Text>
          {balance.cents === undefined ? '…' : <Money cents={balance.cents} currency={currencyCode} lead exact />}
        </div>
        {CLEARS_LATER.includes(tender) ? (
          <Text as="p" variant="sm" tone="muted">
            {`A ${TENDERS[tender].label.toLowerCase()} lowers what is owed only once it clears.`}
          </Text>
        ) : (
          <HelperText as="p">{balance.hint}</HelperText>
        )}
      </div>
      {props.children}
      <RecordSalePaymentCollectFields
        currencyCode={currencyCode}
        amount={form.field('amountCents')}
        amountAction={fillDue}
        tender={tender}
        onTenderChange={(tender) => form.set({ tender })}
        notes={form.field('notes')}
        showNotes={tender !== 'mobile_money'}
        methods={methods}
        isProcessing={form.busy}
        onEnter={() => save()}
      >
        {tender === 'cheque' && <ChequeFields form={form} banks={banks} readOnly={form.busy} />}
        {tender === 'mobile_money' && <MomoCollectFields values={wallet} onChange={form.set} />}
      </RecordSalePaymentCollectFields>
    </Sheet>
  );
}
