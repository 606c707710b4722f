/*
 * Records a cheque for what store credit, and cash in a split payment, leave to pay. The form
 * gathers the details, its submit checks them, and checkout.run books them with payByCheque. When
 * credit covers the whole sale the fields give way to a notice, but the button still goes through
 * the same submit.
 */
import { ChequeFields, EMPTY_CHEQUE } from '#features/customers/payments/cheque-fields.tsx';
import { useChequeBanks } from '#features/customers/payments/use-cheque-banks.ts';
import { chequeProblems } from '#services/customers/collecting/collect-rules.ts';
import { planFor } from '#services/till/checkout/payment.ts';
import { payByCheque } from '#services/till/checkout/tender-actions.ts';
import { useAuthStore } from '#state/auth-store.ts';
import { Banner, FormError, useForm } from '#ui/index.ts';
import { AmountDue, NextButton, PlainStep, type StepProps } from './step-parts.tsx';

export function ChequeStep({ checkout }: StepProps) {
  const { payment, split, processing } = checkout;
  const country = useAuthStore((auth) => auth.selectedStore?.country_code);
  const banks = useChequeBanks(country);
  const plan = planFor(payment, 'cheque');
  // A split brings its own credit and cash figures, so the plan's full cover does not count then
  // and the cheque fields stay.
  const covered = plan.paidByCredit && !split;
  const form = useForm({
    initial: EMPTY_CHEQUE,
    onError: checkout.setError,
    onSubmit(cheque) {
      const problems = chequeProblems({ ...cheque, banksCount: banks.length });
      // A covered sale submits the form still empty, so its problems must not stop it. Otherwise
      // the throw ends the submit before anything is booked.
      if (!covered && Object.keys(problems).length > 0) throw new FormError(problems);
      return checkout.run((payment) => payByCheque(payment, { form: cheque, banksCount: banks.length, split }));
    },
  });

  const next = (
    <NextButton
      checkout={checkout}
      title={covered ? 'Complete with credit' : 'Record cheque'}
      detail={covered ? undefined : 'Stays due until the cheque clears'}
      autoFocus={covered}
      onPress={form.submit}
    />
  );

  return (
    <PlainStep checkout={checkout} foot={next}>
      <AmountDue
        checkout={checkout}
        label="Cheque for"
        credit={split?.creditApplied ?? plan.creditAppliedCents}
        cash={split?.cashReceived}
      />
      {covered ? (
        <Banner tone="success">Store credit covers this sale. No cheque is needed.</Banner>
      ) : (
        <ChequeFields form={form} banks={banks} readOnly={processing} autoFocus />
      )}
    </PlainStep>
  );
}
