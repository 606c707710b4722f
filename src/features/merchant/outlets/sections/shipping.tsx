/*
 * Edits an outlet's delivery pricing and its limit on in-store discounts. The chosen delivery mode
 * decides which amounts are shown, and edits leave as partial form changes. The delivery fields
 * carry no load gate of their own; the section adds it, along with the discount limit.
 */
import { FilterChip, MoneyField, moneyAsText, NumberField, numberAsText, Row } from '#ui/index.ts';
import { Captioned, IfLoaded, SettingsCard, type Sources } from '../pieces.tsx';
import type { FormProps } from '../use-outlet-draft.ts';

/**
 * `as const` keeps the ids as literal types, so a pressed chip yields one of these three modes and
 * not just any string.
 */
const DELIVERY_MODES = [
  { id: 'manual', label: 'Manual' },
  { id: 'flat_rate', label: 'Flat rate' },
  { id: 'free_over_threshold', label: 'Free over threshold' },
] as const;

export function DeliveryFields({ form, onChange }: FormProps) {
  // Builds the field for either amount. The computed key writes the text back to the same form
  // field it was read from.
  const amount = (label: string, name: 'deliveryFlatFee' | 'freeDeliveryThreshold') => (
    <MoneyField
      label={label}
      currency={form.currencyCode}
      align="start"
      {...moneyAsText(form[name], (text) => onChange({ [name]: text }))}
    />
  );
  // Manual shows no amount, flat rate shows the fee, and free over threshold shows both the fee
  // and the threshold. A chip changes deliveryMode alone, so this code does not clear an amount it
  // hides.
  return (
    <>
      <Captioned label="Delivery pricing">
        <Row wrap role="group" aria-label="Delivery pricing">
          {DELIVERY_MODES.map(({ id, label }) => (
            <FilterChip
              key={id}
              label={label}
              selected={id === form.deliveryMode}
              onPress={() => onChange({ deliveryMode: id })}
            />
          ))}
        </Row>
      </Captioned>
      {form.deliveryMode !== 'manual' && amount('Flat fee', 'deliveryFlatFee')}
      {form.deliveryMode === 'free_over_threshold' && amount('Free over threshold', 'freeDeliveryThreshold')}
    </>
  );
}

export const ShippingSection = ({ form, onChange, sources }: FormProps & { sources: Sources }) => (
  <SettingsCard title="Shipping" hint="Delivery pricing and max in-store discount.">
    <IfLoaded sources={sources} needs={['shop']}>
      <DeliveryFields form={form} onChange={onChange} />
      <NumberField
        label="Max in-store discount %"
        placeholder="No limit"
        decimals={2}
        {...numberAsText(form.maxDiscountPercent, (text) => onChange({ maxDiscountPercent: text }))}
      />
    </IfLoaded>
  </SettingsCard>
);
