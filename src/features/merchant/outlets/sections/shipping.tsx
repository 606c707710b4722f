import { formatMoneyInput, getCurrencySymbol } from '#lib/money.ts';
import { FilterChip, Row, TextField } from '#ui/index.ts';
import { Captioned, IfLoaded, SettingsCard, type Sources } from '../pieces.tsx';
import type { FormProps } from '../use-outlet-draft.ts';

const DELIVERY_MODES = [
  { id: 'manual', label: 'Manual' },
  { id: 'flat_rate', label: 'Flat rate' },
  { id: 'free_over_threshold', label: 'Free over threshold' },
] as const;

export function DeliveryFields({ form, onChange }: FormProps) {
  const amount = (label: string, name: 'deliveryFlatFee' | 'freeDeliveryThreshold') => (
    <TextField
      label={`${label} (${getCurrencySymbol(form.currencyCode).trim()})`}
      inputMode="decimal"
      selectOnFocus
      value={form[name]}
      onChange={(text) => onChange({ [name]: formatMoneyInput(text) })}
    />
  );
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
      <TextField
        label="Max in-store discount %"
        inputMode="numeric"
        placeholder="No limit"
        value={form.maxDiscountPercent}
        // Text that is no number would lift the cap.
        onChange={(text) => /^(\d{1,3}(\.\d*)?)?$/.test(text) && onChange({ maxDiscountPercent: text })}
      />
    </IfLoaded>
  </SettingsCard>
);
