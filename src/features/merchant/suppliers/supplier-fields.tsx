// What is known of a supplier beside the name, for both of its forms and its card.
import type { ComponentProps } from 'react';
import { type MerchantSupplier, SUPPLIER_TEXTS, type SupplierText } from '#services/cloud/business/outlet-assets.ts';
import { FormWide, TextArea, TextField } from '#ui/index.ts';

type Look = Pick<ComponentProps<typeof TextField>, 'type' | 'inputMode' | 'autoCapitalize' | 'placeholder'>;

/** `size` is "half" of a line, where there is room for two, or "long" for a text of several lines. */
export const SUPPLIER_FIELDS: Record<SupplierText, { label: string; size?: 'half' | 'long' } & Look> = {
  contact_name: { label: 'Contact name', size: 'half' },
  contact_phone: { label: 'Phone', size: 'half', type: 'tel' },
  contact_email: { label: 'Email', inputMode: 'email', autoCapitalize: 'none' },
  address: { label: 'Address' },
  description: { label: 'Notes', size: 'long', placeholder: 'Delivery days, payment terms' },
};

export const supplierTexts = (supplier?: MerchantSupplier) =>
  Object.fromEntries(SUPPLIER_TEXTS.map((name) => [name, supplier?.[name] ?? ''])) as Record<SupplierText, string>;

type Field = Pick<ComponentProps<typeof TextField>, 'value' | 'onChange' | 'error' | 'readOnly'>;

/** Stands in a grid. */
export const SupplierFields = ({ field }: { field(name: SupplierText): Field }) =>
  SUPPLIER_TEXTS.map((name) => {
    const { size, ...look } = SUPPLIER_FIELDS[name];
    if (size === 'half') return <TextField key={name} {...look} {...field(name)} />;
    const { label, placeholder } = look;
    return (
      <FormWide key={name}>
        {size === 'long' ? (
          <TextArea label={label} placeholder={placeholder} {...field(name)} />
        ) : (
          <TextField {...look} {...field(name)} />
        )}
      </FormWide>
    );
  });
