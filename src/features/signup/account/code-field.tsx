import { normalizePhoneDigits } from '#lib/phone.ts';
import { TextField, type TextFieldProps } from '#ui/index.ts';
import styles from './account.module.css';

/** Six large digits. No `maxLength`: it would cut a pasted "123 456" before the space is dropped. */
export const CodeField = ({ onChange, ...field }: TextFieldProps) => (
  <TextField
    size="big"
    labelAt="hidden"
    inputMode="numeric"
    className={styles.code}
    {...field}
    onChange={(text) => onChange(normalizePhoneDigits(text).slice(0, 6))}
  />
);
