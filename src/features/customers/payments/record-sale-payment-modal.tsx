import type { CollectTender } from '#services/customers/collecting/collect-rules.ts';
import type { LedgerMethod } from '#services/sales/payments/policy/policy-rules.ts';
import type { ChequeInput } from '#services/sales/payments/types.ts';
import { CollectSheet } from './collect-sheet.tsx';
import type { MomoPayer } from './momo-prompt.tsx';

export interface SalePaymentInput {
  /** Never MoMo: that money comes through the prompt, and is reported by `onMomoPaid`. */
  tender: CollectTender;
  amountCents: number;
  notes: string;
  paymentRef?: string;
  cartSessionId?: string;
  cheque?: ChequeInput;
  print: boolean;
}

interface RecordSalePaymentModalProps extends MomoPayer {
  visible: boolean;
  saleId: string;
  customerName?: string | null;
  outstandingCents: number;
  accountDueCents?: number | null;
  loading?: boolean;
  currencyCode: string;
  countryCode?: string | null;
  /** Taken besides cash. */
  methods: readonly LedgerMethod[];
  canPrint?: boolean;
  isFirstStep?: boolean;
  /** The dialog is busy until this settles, and shows what it throws. */
  onSave(input: SalePaymentInput): unknown;
  onMomoPaid(amountCents: number): void;
  onClose(): void;
}

/** Takes money for one sale. The host records it. While it is mounted it keeps what was typed. */
export function RecordSalePaymentModal(props: RecordSalePaymentModalProps) {
  const { storeId, saleId, customerId, customerPhone, visitId, outstandingCents } = props;
  return (
    <CollectSheet
      {...props}
      key={saleId}
      payer={{ storeId, saleId, customerId, customerPhone, visitId }}
      customerName={props.customerName?.trim() || 'Walk-in Customer'}
      balance={{ label: 'Owes', cents: outstandingCents, hint: 'What is still to pay on this order.' }}
      dueCents={outstandingCents}
      initialAmountCents={outstandingCents}
      canPrint={props.canPrint ?? Boolean(customerId)}
      momoWarning="Use the MoMo prompt on this form. Ledger-only MoMo is not available for Hubtel charges."
      onSave={({ tender, amountCents, notes, ...typed }, print) => {
        const cheque = {
          chequeNumber: typed.chequeNumber?.trim() ?? '',
          bankCode: typed.bankCode ?? '',
          photoUrl: typed.photoUrl ?? null,
          chequeDate: typed.chequeDate ?? '',
          dueDate: typed.dueDate ?? '',
        };
        return props.onSave({ tender, amountCents, notes: notes ?? '', print, ...(tender === 'cheque' && { cheque }) });
      }}
    />
  );
}
