/*
 * Edits an outlet's tax switch and, for outlets the Ghana check accepts, the EVAT setup below it.
 * The choices narrow step by step: the Ghana check decides whether the setup appears, the tax
 * switch whether it offers a mode, and the mode whether key, TIN and branch are asked for.
 * Collecting tax and stamping sales are two separate form flags, and several controls here set the
 * second along with their own value.
 */
import { taxRatePercent } from '#services/merchant/outlet-config/form.ts';
import { isGhanaOutletForm } from '#services/sales/fiscal/outlet-form.ts';
import { isFiscalLiveHidden } from '#services/sales/fiscal/outlet-mode.ts';
import { Banner, Button, Segmented, Switch, TextField } from '#ui/index.ts';
import { Captioned, Hint, IfLoaded, SettingsCard, type Sources } from '../pieces.tsx';
import type { FormProps } from '../use-outlet-draft.ts';

export const EVAT_MODES = [
  { id: 'simulator', label: 'Simulator' },
  { id: 'sandbox', label: 'GRA sandbox' },
  { id: 'live', label: 'Live' },
] as const;

type TaxProps = FormProps & { canUpdate: boolean };

function AuthorityFields({ form, onChange, canUpdate }: TaxProps) {
  // Gives a text field its value, its edit handler and its lock in one spread, so the three
  // credentials behave alike.
  const bound = (name: 'fiscalKey' | 'fiscalTin' | 'fiscalBranch') => ({
    disabled: !canUpdate,
    value: form[name],
    // The TIN is put in capitals in code, so "c00x" is stored as "C00X". The field's
    // autoCapitalize only guides on-screen keyboards and would miss pasted text. Key and branch
    // are passed on as typed.
    onChange: (text: string) => onChange({ [name]: name === 'fiscalTin' ? text.toUpperCase() : text }),
  });
  // fiscalHasKey says that a key is stored, while fiscalKey holds what is being typed. The hint
  // about keeping the stored key shows as long as the field is blank after trimming and gives way
  // once a new key is entered.
  return (
    <>
      <Banner tone="warning">
        GRA sandbox and Live cannot stamp yet — Instant Pro HTTP is stubbed until the vendor contract is frozen. Use
        Simulator for fake stamps, or receipts will stay pending/failed.
      </Banner>
      <TextField label="Instant Pro security key" type="password" autoComplete="new-password" {...bound('fiscalKey')} />
      <TextField label="TIN" autoCapitalize="characters" {...bound('fiscalTin')} />
      <TextField label="Branch" {...bound('fiscalBranch')} />
      {form.fiscalHasKey && !form.fiscalKey.trim() && (
        <Hint>A security key is stored on the server. Leave blank to keep it — it is never shown again.</Hint>
      )}
      <Hint>Sandbox and live require a security key, TIN, and branch. The key never leaves the server.</Hint>
    </>
  );
}

function GhanaEvatSetupFields(props: TaxProps) {
  const { form, onChange, canUpdate } = props;
  // With taxes off, neither mode nor credentials are offered, just a hint on what the tax switch
  // brings with it.
  if (!form.taxIncluded) {
    return <Hint>Turning on taxes also turns on Ghana EVAT stamping. Simulator needs no Instant Pro key.</Hint>;
  }
  const liveHidden = isFiscalLiveHidden();
  // For an outlet that collects taxes while stamping is off. Choosing a mode below also sets
  // fiscalEnabled, so either way makes the banner go away. The button is shown only to those who
  // may update.
  const start = () => onChange({ fiscalEnabled: true });
  return (
    <>
      {!form.fiscalEnabled && (
        <Banner action={canUpdate && <Button size="sm" variant="secondary" title="Turn on EVAT" onPress={start} />}>
          This outlet collects taxes, but its sales are not stamped yet.
        </Banner>
      )}
      <Captioned label="EVAT mode · Single select">
        <Segmented
          fullWidth
          label="EVAT mode"
          options={EVAT_MODES.filter(({ id }) => !liveHidden || id !== 'live')}
          disabled={!canUpdate}
          value={form.fiscalMode}
          onChange={(fiscalMode) => onChange({ fiscalMode, fiscalEnabled: true })}
        />
        {liveHidden && <Hint>Live GRA is blocked on this staging API.</Hint>}
      </Captioned>
      {form.fiscalMode === 'simulator' ? (
        <Hint>Simulator writes fake EVAT fields and never talks to GRA. Receipts say they are not a GRA invoice.</Hint>
      ) : (
        <AuthorityFields {...props} />
      )}
    </>
  );
}

function rateHint(rate: number, isGhana: boolean): string {
  const stamping = 'Turning this on also enables EVAT stamping.';
  // A rate of 0 is treated as no rate on record and falls through to the general texts. With a
  // rate, a Ghana outlet gets the percentage followed by the stamping sentence.
  if (rate) return `Tax rate on record: ${taxRatePercent(rate)}%${isGhana ? `. ${stamping}` : ''}`;
  return isGhana ? `${stamping} Rates are managed by the platform.` : 'Tax rate managed by platform.';
}

/**
 * The switch sets both flags at once. In Ghana, on gives taxIncluded and fiscalEnabled true, and
 * off gives both false; elsewhere fiscalEnabled becomes false whichever way it is turned. Without
 * canUpdate the switch is disabled for Ghana outlets, where it moves the stamping flag too.
 */
export function TaxSection({ sources, ...props }: TaxProps & { sources: Sources }) {
  const { form, onChange, canUpdate } = props;
  const isGhana = isGhanaOutletForm(form);
  return (
    <SettingsCard
      title="Tax"
      hint={
        isGhana
          ? 'Collect taxes and Ghana EVAT mode for this outlet.'
          : 'Tax inclusion for this outlet. Rates are managed by the platform.'
      }
    >
      <IfLoaded sources={sources} needs={['fiscal']}>
        <Switch
          label={isGhana ? 'Collect taxes' : 'Prices include tax'}
          hint={rateHint(form.taxRate, isGhana)}
          disabled={isGhana && !canUpdate}
          checked={form.taxIncluded}
          onChange={(taxIncluded) => onChange({ taxIncluded, fiscalEnabled: isGhana && taxIncluded })}
        />
        {isGhana && <GhanaEvatSetupFields {...props} />}
      </IfLoaded>
    </SettingsCard>
  );
}
