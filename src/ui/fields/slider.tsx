import type { CSSProperties } from 'react';
import { Field, type FieldProps, splitFieldProps } from './field.tsx';
import styles from './slider.module.css';

export interface SliderProps extends FieldProps {
  value: number;
  onChange(value: number): void;
  min?: number;
  max?: number;
  step?: number;
  /** Shows the value at the end, in this form. */
  format?(value: number): string;
  disabled?: boolean;
}

export function Slider(props: SliderProps) {
  const [field, { value, onChange, min = 0, max = 100, step, format, disabled }] = splitFieldProps(props);
  const filled = max > min ? ((value - min) / (max - min)) * 100 : 0;
  return (
    <Field {...field} bare>
      {(control) => (
        <div className={styles.row}>
          <input
            {...control}
            {...{ value, min, max, step, disabled }}
            type="range"
            aria-valuetext={format?.(value)}
            className={styles.slider}
            style={{ '--filled': `${filled}%` } as CSSProperties}
            onChange={(event) => onChange(event.target.valueAsNumber)}
          />
          {format && <output aria-hidden>{format(value)}</output>}
        </div>
      )}
    </Field>
  );
}
