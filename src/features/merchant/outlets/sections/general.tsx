/*
 * Edits an outlet's identity, audience, environment and fulfillment rule. It keeps no state of its
 * own: inputs show the form they are given and report edits as partial changes through onChange.
 * The identity fields are a component apart, so they can be used without the rest of the section.
 * The audience chips also look at the saved value, because that decides whether wholesale may be
 * picked.
 */
import type { OutletForm } from '#services/merchant/outlet-config/form.ts';
import { OUTLET_DISPLAY_NAME_MAX } from '#services/merchant/outlet-config/form.ts';
import { isStoreTypeScopeComplete } from '#services/outlets/store-type-scope.ts';
import { FilterChip, Grid, Row, Stack, Switch, showInfoToast, TextArea, TextField } from '#ui/index.ts';
import { EnvironmentFields } from '../environment-fields.tsx';
import styles from '../outlets.module.css';
import { Captioned, Hint, SettingsCard } from '../pieces.tsx';
import type { FormProps } from '../use-outlet-draft.ts';

/**
 * One text for the toast, the locked chip's accessible name and the hint under the chips, so the
 * three stay in step.
 */
const WHOLESALE_LOCK = 'Platform or support can add a trade outlet.';

/**
 * nameIsFixed affects the display name alone. The reference code is read-only in either case,
 * which is why its onChange does nothing, while phone, email and address stay editable.
 */
export function IdentityFields({ form, onChange, nameIsFixed }: FormProps & { nameIsFixed?: boolean }) {
  return (
    <>
      <TextField
        label="Outlet Display Name"
        hint="Prints on receipts and the public storefront. Does not change organisation legal name."
        maxLength={OUTLET_DISPLAY_NAME_MAX}
        autoCapitalize="words"
        readOnly={nameIsFixed}
        value={form.displayName}
        onChange={(displayName) => onChange({ displayName })}
      />
      <Grid gap="md" min={190}>
        <TextField label="Internal Reference Code" readOnly value={form.code} onChange={() => {}} />
        <TextField label="Support Phone" type="tel" value={form.phone} onChange={(phone) => onChange({ phone })} />
      </Grid>
      <TextField
        label="Store Email"
        inputMode="email"
        autoCapitalize="none"
        value={form.email}
        onChange={(email) => onChange({ email })}
      />
      <TextArea label="Physical Address" rows={2} value={form.address} onChange={(address) => onChange({ address })} />
    </>
  );
}

interface GeneralProps extends FormProps {
  nameIsFixed?: boolean;
  /**
   * Extra line under the fulfillment switch; without it no hint is drawn there.
   */
  warehouseLine?: string;
  /** Which a press on the other one must not lose. */
  savedAudience: OutletForm['audience'];
  /** For want of something here, a save was refused. */
  wasRefused?: boolean;
}

/**
 * The props are also spread whole into IdentityFields, which picks out form, onChange and
 * nameIsFixed.
 */
export function GeneralSection(props: GeneralProps) {
  const { form, onChange, warehouseLine, savedAudience, wasRefused } = props;
  // Judged by the saved audience, not the one in the form. When a trade outlet is switched to
  // retail, form.audience becomes 'b2c' while savedAudience is still 'b2b', so the wholesale chip
  // stays open for a change of mind. Judged by the form, that first press would lock the user out
  // of the way back. For an outlet saved as 'b2c' the chip carries a lock, and pressing it shows a
  // toast and leaves the form alone.
  const isTrade = savedAudience === 'b2b';
  // After a refused save the environment fields ask for focus only if the store type scope is
  // still incomplete. A refusal for some other reason does not pull the user here.
  return (
    <div className={styles.columns}>
      <Stack gap="lg">
        <SettingsCard
          title="Outlet Identity & Contact"
          hint="Primary information printed on receipts and customer invoices."
        >
          <IdentityFields {...props} />
        </SettingsCard>
        <SettingsCard title="Target Audience & Operating Mode">
          <Captioned label="Target Customer Audience">
            <Row wrap>
              <FilterChip
                label="Retail (B2C)"
                selected={form.audience === 'b2c'}
                onPress={() => onChange({ audience: 'b2c' })}
              />
              <FilterChip
                label="Wholesale (B2B)"
                icon={isTrade ? undefined : 'lock-closed-outline'}
                aria-label={isTrade ? undefined : `Wholesale (B2B), locked. ${WHOLESALE_LOCK}`}
                selected={form.audience === 'b2b'}
                onPress={() => (isTrade ? onChange({ audience: 'b2b' }) : showInfoToast(WHOLESALE_LOCK))}
              />
            </Row>
            <Hint>{form.audience === 'b2b' ? 'This outlet is a trade (B2B) outlet.' : WHOLESALE_LOCK}</Hint>
          </Captioned>
          <EnvironmentFields
            value={form}
            countryCode={form.countryCode}
            onChange={onChange}
            autoFocus={wasRefused && !isStoreTypeScopeComplete(form.storeTypeScope, form.openMarketId)}
          />
        </SettingsCard>
      </Stack>
      <SettingsCard title="Fulfillment Rules">
        <Switch
          label="Fulfill from Linked Warehouse"
          hint="E-commerce orders draw stock automatically."
          checked={form.fulfillFromWarehouse}
          onChange={(fulfillFromWarehouse) => onChange({ fulfillFromWarehouse })}
        />
        {warehouseLine && <Hint>{warehouseLine}</Hint>}
      </SettingsCard>
    </div>
  );
}
