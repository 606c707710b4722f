import { useState } from 'react';
import { DatePickerField } from '#ui/index.ts';

/** Cannot be cleared: what is no day is not passed on, and the last one comes back when the field is left. */
export function ReceiveDateField(props: { label: string; value: string; onChange(day: string): void }) {
  const { label, value, onChange } = props;
  const [incomplete, setIncomplete] = useState(false);
  const [visit, setVisit] = useState(0);
  return (
    <DatePickerField
      key={visit}
      label={label}
      value={incomplete ? '' : value}
      onChange={(day) => {
        setIncomplete(!day);
        if (day) onChange(day);
      }}
      onBlur={() => {
        if (incomplete) setVisit(visit + 1);
        setIncomplete(false);
      }}
    />
  );
}
