import { type KeyboardEvent, use } from 'react';
import { LineKeysContext } from '#features/bayloft/kit/qty-input.tsx';
import { TextField, type TextFieldProps } from '#ui/index.ts';

/** A figure of a line, kept as typed. */
export function LineInput(props: TextFieldProps) {
  const keys = use(LineKeysContext);

  function onKeyDown(event: KeyboardEvent): void {
    if (!keys || event.repeat || event.key !== 'Enter') return;
    event.preventDefault();
    keys.onEnter();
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
