import { type KeyboardEvent, use, useRef, useState } from 'react';
import { LineKeysContext } from '#features/bayloft/kit/qty-input.tsx';
import { createScanReader, SHORTEST_CODE_IN_FIELD } from '#features/till/shortcuts/barcode-scanner.ts';
import { TextField, type TextFieldProps } from '#ui/index.ts';

/** A figure of a line, kept as typed. A scan that lands in it leaves it as it was. */
export function LineInput(props: TextFieldProps) {
  const keys = use(LineKeysContext);
  const [reader] = useState(createScanReader);
  const beforeScan = useRef(props.value);

  function onKeyDown(event: KeyboardEvent): void {
    if (!keys || event.repeat) return;
    const { begins, code } = reader.read(event.key, event.timeStamp, { minLength: SHORTEST_CODE_IN_FIELD });
    if (begins) beforeScan.current = props.value;
    if (event.key !== 'Enter') return;
    event.preventDefault();
    if (code === undefined) return void keys.onEnter();
    props.onChange(beforeScan.current);
    keys.onScan(code);
  }

  return (
    <TextField
      labelAt="hidden"
      inputMode="decimal"
      autoComplete="off"
      align="end"
      selectOnFocus
      onKeyDown={onKeyDown}
      {...props}
    />
  );
}
