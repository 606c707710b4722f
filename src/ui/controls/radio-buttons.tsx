/*
 * Draws options as a radio group and leaves the look of each to the `children` function. The
 * chosen value lives with the caller: a press reports an id through `onChange`, and the next
 * `value` moves the check mark and the tab stop. An arrow key goes the same way, by focusing and
 * clicking a neighbouring button.
 */
import type { KeyboardEvent, ReactNode, Ref } from 'react';
import { Pressable } from './button.tsx';
import type { OneOfProps, Option } from './option.ts';

const STEPS: Record<string, number> = { ArrowRight: 1, ArrowDown: 1, ArrowLeft: -1, ArrowUp: -1 };

function chooseNeighbour(event: KeyboardEvent<HTMLElement>): void {
  const step = STEPS[event.key];
  if (!step) return;
  // Keeps the arrow key from scrolling the page as well.
  event.preventDefault();
  const buttons = [...event.currentTarget.querySelectorAll<HTMLElement>('[role=radio]:enabled')];
  // Wraps at both ends: of three buttons, the last plus 1 gives 3 % 3 = 0, the first; the first
  // minus 1 gives -1, which `at` reads as the last. With no enabled button `next` is undefined.
  const next = buttons.at((buttons.indexOf(event.target as HTMLElement) + step) % buttons.length);
  next?.focus();
  next?.click();
}

interface RadioButtonsProps<Id extends string, Item> extends OneOfProps<Id, Item> {
  ref?: Ref<HTMLDivElement>;
  itemClassName?: string;
  children(option: Item): ReactNode;
}

/** One tab stop, and the arrow keys choose: what segments and choices have in common. */
export function RadioButtons<Id extends string, Item extends Option<Id>>(props: RadioButtonsProps<Id, Item>) {
  const { ref, label, options, value, onChange, disabled, className, itemClassName, children } = props;
  const usable = options.filter((option) => !option.disabled);
  // If nothing is chosen, or the chosen option is disabled, the first usable one takes the tab
  // stop; otherwise Tab could not reach the group.
  const tabStop = usable.find((option) => option.id === value) ?? usable[0];
  return (
    <div ref={ref} role="radiogroup" aria-label={label} className={className} onKeyDown={chooseNeighbour}>
      {options.map((option) => (
        <Pressable
          key={option.id}
          role="radio"
          aria-checked={option.id === value}
          tabIndex={option === tabStop ? 0 : -1}
          disabled={disabled || option.disabled}
          className={itemClassName}
          onPress={() => onChange(option.id)}
        >
          {children(option)}
        </Pressable>
      ))}
    </div>
  );
}
