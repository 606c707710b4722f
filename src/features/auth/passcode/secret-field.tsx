import { useState } from 'react';
import { IconButton, TextField, type TextFieldProps } from '#ui/index.ts';

interface SecretFieldProps extends TextFieldProps {
  /** Takes six digits at most, and nothing else. */
  passcode?: boolean;
  /** When omitted, the field has its own show/hide button. */
  revealed?: boolean;
}

export function SecretField({ passcode, revealed, onChange, ...field }: SecretFieldProps) {
  const [shown, setShown] = useState(false);
  const eye = (
    <IconButton
      icon={shown ? 'eye-off-outline' : 'eye-outline'}
      label={`${shown ? 'Hide' : 'Show'} what is typed`}
      onPress={() => setShown(!shown)}
    />
  );
  return (
    <TextField
      {...field}
      type={(revealed ?? shown) ? 'text' : 'password'}
      inputMode={passcode ? 'numeric' : undefined}
      // The browser of a shared till must not offer one cashier's secret to the next.
      autoComplete="one-time-code"
      spellCheck={false}
      suffix={revealed === undefined && eye}
      onChange={(text) => onChange(passcode ? text.replace(/\D/g, '').slice(0, 6) : text)}
    />
  );
}
