/*
 * Draws a range input in a Field, with the filled share passed to the stylesheet as a custom
 * property and the formatted value after it. Changes go through a hook that holds back those of a
 * touch, while mouse and keyboard changes reach the caller at once. The hook's handlers share one
 * ref: pointer down sets it, a change stores its value there, and acceptance or the end of the
 * touch empties it.
 */
import { type ComponentProps, type CSSProperties, useRef } from 'react';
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

/**
 * A finger must move more than this many CSS pixels sideways; exactly 8 is not yet a drag.
 */
const DRAG_FROM_PX = 8;

/** The browser moves the knob to a finger as it lands. That is held back until it proves a tap or a sideways drag. */
function useSidewaysChange(onChange: (value: number) => void): ComponentProps<'input'> {
  // Null means that no touch is being weighed. A ref and not state, since the handlers must see
  // each other's writes without a render between.
  const landed = useRef<{ x: number; y: number; value?: number } | null>(null);
  function forget() {
    landed.current = null;
  }
  // Forgets before it reports, so later changes of the same drag find null and go straight
  // through. A touch that changed nothing has no value to report.
  function accept() {
    const value = landed.current?.value;
    forget();
    if (value !== undefined) onChange(value);
  }
  return {
    onPointerDown({ pointerType, clientX, clientY }) {
      landed.current = pointerType === 'touch' ? { x: clientX, y: clientY } : null;
    },
    onPointerMove({ clientX, clientY }) {
      const from = landed.current;
      // 12 across and 5 down is accepted; 12 across and 20 down is not, as the finger moves mostly
      // along the page.
      if (from && Math.abs(clientX - from.x) > Math.max(DRAG_FROM_PX, Math.abs(clientY - from.y))) accept();
    },
    // A finger that scrolls the page ends without this.
    onPointerUp: accept,
    onTouchEnd: forget,
    onTouchCancel: forget,
    onChange({ target }) {
      if (landed.current) landed.current.value = target.valueAsNumber;
      else onChange(target.valueAsNumber);
    },
  };
}

export function Slider(props: SliderProps) {
  const [field, { value, onChange, min = 0, max = 100, step, format, disabled }] = splitFieldProps(props);
  const handlers = useSidewaysChange(onChange);
  // A value of 30 between 20 and 60 fills 25 percent. A range without width gives 0 and avoids
  // dividing by zero.
  const filled = max > min ? ((value - min) / (max - min)) * 100 : 0;
  return (
    <Field {...field} bare>
      {(control) => (
        <div className={styles.row}>
          <input
            {...control}
            value={value}
            min={min}
            max={max}
            step={step}
            disabled={disabled}
            type="range"
            aria-valuetext={format?.(value)}
            className={styles.slider}
            style={{ '--filled': `${filled}%` } as CSSProperties}
            {...handlers}
          />
          {format && <output aria-hidden>{format(value)}</output>}
        </div>
      )}
    </Field>
  );
}
