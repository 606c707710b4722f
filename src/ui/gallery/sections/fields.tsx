/*
 * Lays out the input controls of the kit, each bound to local state through one small hook. Most
 * fields own their value; a few share one or show it elsewhere, which makes visible what a field
 * reports back. Nothing is submitted or stored beyond the page.
 */
import { useState } from 'react';
import { getDefaultPhoneValue, toE164 } from '#lib/phone.ts';
import {
  AnimatedInfield,
  applyKeypadKey,
  DateRangeField,
  FileField,
  INTERVAL_SELECT_QUICK_IDS,
  IntervalSelect,
  intervalSelectOptions,
  Keypad,
  MoneyField,
  MultiSelect,
  NumberField,
  PasscodeField,
  PhoneField,
  PhotoField,
  PickerField,
  QuantityStepper,
  SearchableSelect,
  SearchField,
  SelectField,
  Slider,
  TagField,
  Text,
  TextArea,
  TextField,
} from '../../index.ts';
import { Columns, Line, Specimen } from '../specimen.tsx';

const GOODS = ['Perfumed rice', 'Sardines in oil', 'Milk powder', 'Tomato paste'];
/**
 * A list long enough to put load on the searchable select. Index 5 gives id p5, label Sardines in
 * oil 5 and meta SKU-100005.
 */
const PRODUCTS = Array.from({ length: 20_000 }, (_, n) => ({
  id: `p${n}`,
  label: `${GOODS[n % 4]} ${n}`,
  meta: `SKU-${100_000 + n}`,
}));
const OUTLETS = ['Adum', 'Bantama', 'Kejetia', 'Oforikrom'].map((label) => ({ id: label, label }));
/**
 * Typed as string so that the ids match the period state, which is a plain string as well.
 */
const PERIODS = intervalSelectOptions<string>([...INTERVAL_SELECT_QUICK_IDS, 'custom']);

/**
 * Names the pair after the props that fields take, so the result can be spread straight onto one.
 * Being a hook, it must run in the same order on each render: the calls inside the JSX below may
 * not be moved into a condition or a loop of changing length.
 */
function useValue<T>(first: T) {
  const [value, onChange] = useState(first);
  return { value, onChange };
}

export default function Fields() {
  // Shared by Business name and Customer, so typing in one changes the other.
  const name = useValue('Mama Adwoa Provisions');
  const outlet = useValue<string | null>('Adum');
  // Kept out of the JSX because the hint also reads it, to show the E.164 form of what is typed.
  const phone = useValue(getDefaultPhoneValue());
  // Whole cents, so 130_000 is ₵1,300.00, and null means empty. The hint uses ?? and so says 0
  // cents for a zero, and No cents only for null.
  const cents = useValue<number | null>(130_000);
  const period = useValue('today');
  // The keypad holds no text itself: each key is applied to this string and the result is stored.
  // An empty string is displayed as 0.
  const typed = useValue('');
  // Holds an object URL made from the first picked file, or null when there is no photo.
  const photo = useValue<string | null>(null);
  // Only the name of the picked file is kept; its content is not read.
  const fileName = useValue('');
  return (
    <Specimen title="Fields" about="Big where money is typed. An error says what to do, under its field.">
      <Columns>
        <SearchField placeholder="Search or scan" keyHint="/" {...useValue('')} />
        <AnimatedInfield label="Trading name" {...useValue('')} />
        <AnimatedInfield label="Business name" {...name} />
        <SelectField label="Outlet" labelAt="inside" options={OUTLETS} {...outlet} />
      </Columns>
      <Columns>
        <TextField label="Customer" clearable {...name} />
        <TextField label="Email" error="Enter a valid email address" {...useValue('adwoa@')} />
        <NumberField
          label="Payment terms"
          suffix="days"
          hint="Counted from the day of the sale"
          {...useValue<number | null>(14)}
        />
        <MoneyField label="Credit limit" currency="GHS" disabled {...useValue<number | null>(100_000)} />
        <SearchableSelect
          label="Product"
          options={PRODUCTS}
          searchPlaceholder="Name, SKU, or barcode"
          {...useValue<string | null>(null)}
        />
        <PickerField label="Category" value={null} placeholder="Opens a sheet" onPress={() => {}} />
        <MultiSelect label="Sold at" options={OUTLETS} {...useValue(['Adum'])} />
        <TagField label="Tags" placeholder="Add a tag" {...useValue(['Wholesale'])} />
        <Slider label="Margin" format={(value) => `${value}%`} {...useValue(35)} />
        <PhoneField
          label="Mobile number"
          size="big"
          placeholder="24 481 2711"
          hint={`Stored as ${toE164(phone.value)}`}
          {...phone}
        />
        <MoneyField label="Received" currency="GHS" size="big" hint={`${cents.value ?? 'No'} cents`} {...cents} />
        <TextArea label="Note" {...useValue('')} />
        <DateRangeField {...useValue({ from: '2026-03-01', to: '2026-03-31' })} />
        <FileField
          label="Price list"
          accept=".csv"
          fileName={fileName.value}
          onPick={([file]) => fileName.onChange(file.name)}
        />
        <PhotoField
          label="Photo"
          src={photo.value}
          onPick={([file]) => photo.onChange(URL.createObjectURL(file))}
          onRemove={() => photo.onChange(null)}
        />
      </Columns>
      <Line>
        <QuantityStepper name="rice" max={12} {...useValue(2)} />
        <QuantityStepper name="sugar" step={0.1} decimals={3} {...useValue(0.2)} />
        <RemovableStepper />
        <IntervalSelect options={PERIODS} selectedId={period.value} onSelect={period.onChange} />
      </Line>
      <Columns>
        <div>
          <Text as="p" variant="xl" weight="bold" align="right" numeric>
            {typed.value || '0'}
          </Text>
          <Keypad onKeyPress={(key) => typed.onChange(applyKeypadKey(typed.value, key))} />
        </div>
        <PasscodeField {...useValue('')} />
      </Columns>
    </Specimen>
  );
}

/**
 * Offers removal only while something is left: at 1 the handler exists, and using it sets 0, which
 * takes the handler away until the quantity is raised again.
 */
function RemovableStepper() {
  const quantity = useValue(1);
  return (
    <QuantityStepper
      name="sardines"
      {...quantity}
      onRemove={quantity.value > 0 ? () => quantity.onChange(0) : undefined}
    />
  );
}
