/*
 * Edits how an outlet takes money and where its payouts go: till tenders, account collection,
 * online checkout and a payout profile. The three method lists sit in the draft's lists and change
 * by replacing a whole list with one option toggled, while the payout details sit in the draft's
 * form. Each card names the source it needs, so a failed one blocks only the cards that depend on
 * it. Edits go back to the draft.
 */
import { PAYOUT_NETWORKS } from '#features/shared/payout-networks.ts';
import type { PaymentOption } from '#services/merchant/outlet-config/payment-options.ts';
import { PAYOUT_NEEDS_NUMBER, PAYOUT_NEEDS_RIGHT } from '#services/merchant/outlet-config/payout.ts';
import type { LedgerMethod } from '#services/sales/payments/policy/policy-rules.ts';
import { Grid, Segmented, Stack, Switch, TextField } from '#ui/index.ts';
import { Captioned, Hint, IfLoaded, SettingsCard, type Sources } from '../pieces.tsx';
import { type FormProps, type OutletDraft, toggleOption } from '../use-outlet-draft.ts';

export const TILL_TENDERS_HINT = 'Tenders cashiers can take at the till. Locked methods need Support Desk.';

interface OptionsProps {
  options: PaymentOption[];
  /**
   * Receives the full list after a change, not just the option that was pressed, so the caller can
   * store it as it comes.
   */
  onChange(options: PaymentOption[]): void;
}

/**
 * A locked option cannot be pressed but still shows its real state, so one that is locked and
 * enabled appears on. The lockedHint is shown for locked options only.
 */
export function OptionSwitches({ options, onChange, lockedHint }: OptionsProps & { lockedHint: string }) {
  // The switch's own new value is not used: toggleOption works out the next list from the current
  // options and the id.
  return (
    <Stack gap="xs">
      {options.map(({ id, label, enabled, locked }) => (
        <Switch
          key={id}
          label={label}
          hint={locked && lockedHint}
          checked={enabled}
          disabled={locked}
          onChange={() => onChange(toggleOption(options, id))}
        />
      ))}
    </Stack>
  );
}

/**
 * Takes its options as props instead of reading the draft, so it can also be used outside
 * PaymentsSection. Everything but sources goes straight on to OptionSwitches.
 */
export const CheckoutCard = ({ sources, ...list }: OptionsProps & { sources: Sources }) => (
  <SettingsCard
    title="Marketplace Checkout Methods"
    hint="Online tenders for this outlet. Locked methods follow Overdeck defaults."
  >
    <IfLoaded sources={sources} needs={['checkout']}>
      <OptionSwitches {...list} lockedHint="Contact Support Desk to turn this on for online checkout." />
    </IfLoaded>
  </SettingsCard>
);

interface PayoutProps extends FormProps {
  sources: Sources;
  /**
   * When false, the network, name and number inputs are disabled and a hint below them gives the
   * reason.
   */
  canUpdate: boolean;
  /** A save was refused for want of the number. */
  needsNumber: boolean;
}

/**
 * The number on file and the number being typed are separate fields. payoutMasked is only for
 * display, and payoutAccountNumber holds what is entered now. The mask is therefore shown as a
 * placeholder and never as the value, where it could be taken for a new number.
 */
export function PayoutCard({ form, onChange, sources, canUpdate, needsNumber }: PayoutProps) {
  const { payoutMasked: masked, payoutStatus: status } = form;
  // A mask of "***123" with the status "pending" reads "On file: ***123 (pending)". Without a mask
  // the text asks for an account instead.
  const onFile = masked
    ? `On file: ${masked}${status ? ` (${status})` : ''}`
    : 'Set the MoMo account for seller payouts.';
  // If the payout source failed, a missing mask proves nothing, so the hint is dropped instead of
  // asking for an account that may exist. The number's error needs both needsNumber and a field
  // that is blank after trimming: it goes away at the first digit, while spaces alone still count
  // as missing.
  return (
    <SettingsCard title="Payout Profile" hint={sources.failed.includes('payout') ? undefined : onFile}>
      <IfLoaded sources={sources} needs={['payout']}>
        <Captioned label="Network">
          <Segmented
            fullWidth
            label="Network"
            options={PAYOUT_NETWORKS}
            disabled={!canUpdate}
            value={form.payoutNetwork}
            onChange={(payoutNetwork) => onChange({ payoutNetwork })}
          />
        </Captioned>
        <TextField
          label="Account name"
          disabled={!canUpdate}
          value={form.payoutAccountName}
          onChange={(payoutAccountName) => onChange({ payoutAccountName })}
        />
        <TextField
          label="Account number"
          type="tel"
          autoComplete="off"
          placeholder={masked ?? 'Mobile money number'}
          autoFocus={needsNumber}
          error={needsNumber && !form.payoutAccountNumber.trim() ? PAYOUT_NEEDS_NUMBER : undefined}
          hint={masked && `Leave empty to keep ${masked}. Enter a new number only to replace it.`}
          disabled={!canUpdate}
          value={form.payoutAccountNumber}
          onChange={(payoutAccountNumber) => onChange({ payoutAccountNumber })}
        />
        {!canUpdate && <Hint>{PAYOUT_NEEDS_RIGHT}</Hint>}
      </IfLoaded>
    </SettingsCard>
  );
}

/**
 * Typed over every LedgerMethod and both lock states, so a method added to that type does not
 * compile until its two texts are written.
 */
const ACCOUNT_HINTS: Record<LedgerMethod, Record<'open' | 'locked', string>> = {
  cheque: {
    open: 'Pending cheques do not change Due until they clear.',
    locked: 'Overdeck must enable cheque on the customer ledger first.',
  },
  mobile_money: {
    open: 'Records a received MoMo transfer. Posts immediately like cash.',
    locked: 'Overdeck must enable MoMo on the customer ledger first.',
  },
};

/**
 * The form props are taken out because the section passes on the draft's own form and onChange.
 */
type PaymentsProps = Omit<PayoutProps, keyof FormProps> & { draft: OutletDraft };

/**
 * What remains in `payout` is sources, canUpdate and needsNumber, passed to PayoutCard together.
 */
export function PaymentsSection({ draft, ...payout }: PaymentsProps) {
  const { sources } = payout;
  const { lists, setLists } = draft;
  // PayoutCard is keyed by needsNumber. When a save is refused for want of the number, the key
  // goes from "false" to "true" and React mounts the card anew, which lets autoFocus take effect;
  // on a card already mounted it would not. Typed text survives the remount because it lives in
  // the draft. The Cash switch is fixed on and drawn by hand, apart from accountPayments.
  return (
    <Grid gap="lg" min={380}>
      <SettingsCard title="In-store POS payments" hint={TILL_TENDERS_HINT}>
        <IfLoaded sources={sources} needs={['tenders']}>
          <OptionSwitches
            options={lists.posPayments}
            onChange={(posPayments) => setLists({ posPayments })}
            lockedHint="Contact Support Desk to turn this on for the till."
          />
        </IfLoaded>
      </SettingsCard>
      <SettingsCard
        title="Account / Field collect"
        hint="Cash, cheque, and MoMo on customer Account History and Field collect. Not till Pay with."
      >
        <IfLoaded sources={sources} needs={['tenders']}>
          <Stack gap="sm">
            <Switch
              label="Cash"
              hint="Always on for field and Account History collections."
              checked
              disabled
              onChange={() => {}}
            />
            {lists.accountPayments.map(({ id, label, enabled, locked }) => (
              <Switch
                key={id}
                label={label}
                hint={ACCOUNT_HINTS[id][locked ? 'locked' : 'open']}
                checked={enabled}
                disabled={locked}
                onChange={() => setLists({ accountPayments: toggleOption(lists.accountPayments, id) })}
              />
            ))}
          </Stack>
        </IfLoaded>
      </SettingsCard>
      <CheckoutCard sources={sources} options={lists.payments} onChange={(payments) => setLists({ payments })} />
      <PayoutCard key={String(payout.needsNumber)} form={draft.form} onChange={draft.onChange} {...payout} />
    </Grid>
  );
}
