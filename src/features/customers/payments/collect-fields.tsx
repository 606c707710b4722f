/*
 * Draws the amount, the tender buttons and the notes of a payment, with a slot between them for
 * the chosen tender's own fields, and also the two inputs that describe a mobile money wallet.
 * Values come from the host and changes go back to it, so nothing is stored here. One table names
 * the tenders and gives them their icons, and the buttons follow its order.
 */
import type { ComponentProps, ReactNode } from 'react';
import { type CollectTender, MOMO_NETWORKS } from '#services/customers/collecting/collect-rules.ts';
import { Grid, Icon, type IconName, MoneyField, Pressable, SelectField, TextField } from '#ui/index.ts';
import styles from './payments.module.css';

/**
 * The order of the keys is the order of the buttons. `Record` makes a new tender a type error
 * until it has a label and an icon here.
 */
export const TENDERS: Record<CollectTender, { label: string; icon: IconName }> = {
  cash: { label: 'Cash', icon: 'cash-outline' },
  cheque: { label: 'Cheque', icon: 'document-text-outline' },
  mobile_money: { label: 'MoMo', icon: 'phone-portrait-outline' },
};

interface CollectFieldsProps {
  currencyCode: string;
  /**
   * These props are spread after `readOnly`, so the type leaves that one out to keep a host from
   * overriding it.
   */
  amount: Pick<ComponentProps<typeof MoneyField>, 'value' | 'onChange' | 'error'>;
  /** At the end of the amount field. */
  amountAction?: ReactNode;
  tender: CollectTender;
  onTenderChange(tender: CollectTender): void;
  notes: Pick<ComponentProps<typeof TextField>, 'value' | 'onChange'>;
  showNotes: boolean;
  /** Offered besides cash. */
  methods: readonly CollectTender[];
  isProcessing: boolean;
  /**
   * Not held back by `isProcessing`, so the host has to ignore Enter while it is busy, as `save`
   * in the collect sheet does.
   */
  onEnter(): void;
  /** The chosen tender's own fields. */
  children?: ReactNode;
}

export function RecordSalePaymentCollectFields(props: CollectFieldsProps) {
  const { tender, isProcessing, onEnter } = props;
  // Cash stays whatever `methods` holds: `['mobile_money']` gives cash and mobile money. An empty
  // list gives cash alone, and then no buttons are drawn, as there is nothing to choose.
  const tenders = (Object.keys(TENDERS) as CollectTender[]).filter((id) => id === 'cash' || props.methods.includes(id));
  return (
    <>
      <div className={styles.amount} data-tender={tender}>
        <MoneyField
          label="Amount"
          aria-label="Payment amount"
          align="start"
          currency={props.currencyCode}
          suffix={props.amountAction}
          autoFocus
          readOnly={isProcessing}
          {...props.amount}
          onEnter={onEnter}
        />
      </div>
      {tenders.length > 1 && (
        <div className={styles.tenders}>
          {tenders.map((id) => (
            <Pressable
              key={id}
              className={styles.tender}
              data-tender={id}
              aria-pressed={id === tender}
              disabled={isProcessing}
              onPress={() => props.onTenderChange(id)}
            >
              <Icon name={TENDERS[id].icon} />
              {TENDERS[id].label}
            </Pressable>
          ))}
        </div>
      )}
      {props.children}
      {props.showNotes && (
        <TextField
          label="Notes (optional)"
          aria-label="Payment notes"
          placeholder="Payment reference or notes"
          readOnly={isProcessing}
          {...props.notes}
          onEnter={onEnter}
        />
      )}
    </>
  );
}

export interface MomoValues {
  network: string;
  phone: string;
}

export function MomoCollectFields(props: {
  values: MomoValues;
  disabled?: boolean;
  /**
   * Carries only the key that changed, for the host to merge. Choosing a network therefore leaves
   * the phone untouched, and the sheet can go on showing the customer's own number.
   */
  onChange(changed: Partial<MomoValues>): void;
}) {
  const { values, disabled, onChange } = props;
  return (
    <Grid>
      <SelectField
        label="Network"
        aria-label="Select MoMo network"
        placeholder="Select network"
        options={MOMO_NETWORKS.map(({ code, name }) => ({ id: code as string, label: name }))}
        disabled={disabled}
        value={values.network}
        onChange={(network) => onChange({ network })}
      />
      <TextField
        label="MoMo number"
        inputMode="tel"
        placeholder="024 123 4567"
        disabled={disabled}
        value={values.phone}
        onChange={(phone) => onChange({ phone })}
      />
    </Grid>
  );
}
