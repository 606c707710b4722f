// The form that both a payment on account and a payment on one sale fill in.
import { type ReactNode, useRef, useState } from 'react';
import { showErrorToast, showWarningToast } from '#platform/toast.ts';
import {
  type CollectInput,
  type CollectTender,
  formatMajorFromCents,
  parseCollectAmountCents,
  validateCollectInput,
} from '#services/customers/collect-rules.ts';
import { Button, LinkButton, Money, Sheet, Text, useForm } from '#ui/index.ts';
import { ChequeFields, EMPTY_CHEQUE } from './cheque-fields.tsx';
import { MomoCollectFields, RecordSalePaymentCollectFields, TENDERS } from './collect-fields.tsx';
import { type MomoPayer, MomoPrompt, mayTakeOtherTender } from './momo-prompt.tsx';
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
  dueCents: number;
  initialAmountCents?: number;
  initialTender?: CollectTender;
  chequeEnabled: boolean;
  momoEnabled: boolean;
  /** Store credit alone may settle something, so no amount is needed. */
  allowsNoAmount?: boolean;
  loading?: boolean;
  canPrint: boolean;
  /** Said to whoever saves a MoMo payment by hand. */
  momoWarning: string;
  /** Above the amount. */
  children?: ReactNode;
  onSave(input: CollectInput & { amountCents: number }, print: boolean): unknown;
  onMomoPaid(amountCents: number): void;
  onClose(): void;
}

export function CollectSheet(props: CollectSheetProps) {
  const { payer, currencyCode, balance, dueCents, chequeEnabled, momoEnabled, loading } = props;
  const banks = useChequeBanks(props.countryCode);
  const [isCharging, setCharging] = useState(false);
  const print = useRef(false);
  const offered = (tender: CollectTender) =>
    ({ cash: true, cheque: chequeEnabled, mobile_money: momoEnabled })[tender] ? tender : 'cash';

  const form = useForm({
    initial: {
      ...EMPTY_CHEQUE,
      amount: props.initialAmountCents ? formatMajorFromCents(props.initialAmountCents) : '',
      tender: props.initialTender ?? 'cash',
      notes: '',
      network: '',
      phone: '',
    },
    onError: (message) => showErrorToast(message),
    async onSubmit(typed) {
      const amountCents = parseCollectAmountCents(typed.amount) ?? 0;
      // The MoMo prompt checks the network and the number itself.
      const input = { ...typed, amountCents, tender: offered(typed.tender), chequeEnabled, banksCount: banks.length };
      const check = validateCollectInput(input);
      if (!check.ok && !(amountCents === 0 && props.allowsNoAmount)) return showWarningToast(check.message);
      if (input.tender === 'mobile_money') return showWarningToast(props.momoWarning);
      if (await mayTakeOtherTender(payer)) await props.onSave(input, print.current);
      else form.set({ tender: 'mobile_money' });
    },
  });
  const { values } = form;
  const tender = offered(values.tender);
  const amountCents = parseCollectAmountCents(values.amount);
  const locked = form.busy || isCharging;

  function save(withReceipt = false) {
    if (loading || locked) return;
    print.current = withReceipt;
    form.submit();
  }

  const off = loading || isCharging;
  const footer = (
    <>
      <Button title="Cancel" variant="secondary" disabled={form.busy} onPress={props.onClose} />
      {props.canPrint && (
        <Button title="Save and print" variant="outline" disabled={off || form.busy} onPress={() => save(true)} />
      )}
      <Button title="Save" disabled={off} loading={form.busy} onPress={() => save()} />
    </>
  );
  const fillDue = dueCents > 0 && !locked && (
    <LinkButton onPress={() => form.set({ amount: formatMajorFromCents(dueCents) })}>Full amount</LinkButton>
  );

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
        <Text as="p" variant="sm" tone="muted">
          {tender === 'cheque' ? 'A cheque lowers what is owed only once it clears.' : balance.hint}
        </Text>
      </div>
      {props.children}
      <RecordSalePaymentCollectFields
        currencyCode={currencyCode}
        amount={values.amount}
        onAmountChange={(amount) => form.set({ amount })}
        amountAction={fillDue}
        tender={tender}
        onTenderChange={(tender) => form.set({ tender })}
        notes={values.notes}
        onNotesChange={(notes) => form.set({ notes })}
        showNotes={tender !== 'mobile_money'}
        chequeEnabled={chequeEnabled}
        momoEnabled={momoEnabled}
        isProcessing={locked}
        onEnter={() => save()}
      >
        {tender === 'cheque' && <ChequeFields form={form} banks={banks} readOnly={locked} />}
        {tender === 'mobile_money' &&
          (amountCents ? (
            <MomoPrompt
              payer={payer}
              amountCents={amountCents}
              currencyCode={currencyCode}
              wallet={values}
              onCharging={setCharging}
              onPaid={() => props.onMomoPaid(amountCents)}
              onCancel={() => form.set({ tender: 'cash' })}
            />
          ) : (
            <MomoCollectFields values={values} onChange={form.set} />
          ))}
      </RecordSalePaymentCollectFields>
    </Sheet>
  );
}
