import { Pressable } from '../controls/button.tsx';
import { Icon } from '../controls/icon.tsx';
import { cx } from '../cx.ts';
import styles from './keypad.module.css';

const KEYS = ['7', '8', '9', '4', '5', '6', '1', '2', '3', '.', '0', 'backspace'];

export interface KeypadProps {
  /** A digit, `.` or `backspace`: `applyKeypadKey` turns it into text. */
  onKeyPress(key: string): void;
  allowDecimal?: boolean;
  disabled?: boolean;
  className?: string;
}

/** For amounts and quantities. It never takes the focus from the field that it types into. */
export function Keypad({ onKeyPress, allowDecimal = true, disabled, className }: KeypadProps) {
  return (
    <div className={cx(styles.keypad, className)}>
      {KEYS.map((key) => (
        <Pressable
          key={key}
          aria-label={key === 'backspace' ? 'Delete' : undefined}
          tabIndex={-1}
          disabled={disabled || (key === '.' && !allowDecimal)}
          onMouseDown={(event) => event.preventDefault()}
          onPress={() => onKeyPress(key)}
        >
          {key === 'backspace' ? <Icon name="backspace-outline" size={24} /> : key}
        </Pressable>
      ))}
    </div>
  );
}
