import type { ChangeEvent } from 'react';
import { formatMoneyInput, unformatMoney } from '#lib/money.ts';
import { readMoney } from '#lib/typed-number.ts';

const isPlain = (typed: string): boolean => /^\d*\.?\d*$/.test(typed);

/** Thousands are grouped for as long as nobody types a comma: theirs may be a decimal sign. */
export const groupTyped = (typed: string): string => (isPlain(typed) ? formatMoneyInput(typed) : typed);

/** The text before and behind the caret, without the commas that the field has put there itself. */
function ungrouped({ target, nativeEvent }: ChangeEvent<HTMLInputElement>, before: string): [string, string] {
  const { value } = target;
  const { data, inputType } = nativeEvent as Partial<InputEvent>;
  if (!inputType || (data == null && !inputType.startsWith('delete'))) {
    // Put there by a program, which may have read it from here.
    const bare = unformatMoney(value);
    return [groupTyped(bare) === value ? bare : value, ''];
  }
  const caret = target.selectionStart ?? value.length;
  const start = caret - (data?.length ?? 0);
  const own = isPlain(before) ? unformatMoney : String;
  return [own(value.slice(0, start)) + value.slice(start, caret), own(value.slice(caret))];
}

/**
 * What somebody has typed into a field that showed `groupTyped(before)`. It is grouped anew before React does that,
 * which would throw the caret to the end.
 */
export function typedMoney(change: ChangeEvent<HTMLInputElement>, before: string): string {
  const [head, tail] = ungrouped(change, before);
  const typed = head + tail;
  const shown = groupTyped(typed);
  if (shown !== change.target.value) {
    let caret = 0;
    for (let left = head.length; left > 0 && caret < shown.length; caret++)
      if (shown === typed || shown[caret] !== ',') left--;
    change.target.value = shown;
    change.target.setSelectionRange(caret, caret);
  }
  return isPlain(typed) ? unformatMoney(shown) : typed;
}

/** The amount as it now reads, or `before` where the new text is none: at the till the odd key is best ignored. */
export function amountOr(before: string, typed: string): string {
  if (readMoney(typed).refusal) return before;
  // A space or a lone minus would make every digit after it an odd key.
  const amount = typed.replace(/[^\d.,]/g, '');
  return (isPlain(amount) ? unformatMoney(formatMoneyInput(amount)) : amount)
    .replace(/^0+(?=\d)/, '')
    .replace(/^\./, '0.');
}

/** What an amount reads after one key of a keypad: a digit, `.` or `backspace`. */
export const applyKeypadKey = (text: string, key: string): string =>
  key === 'backspace' ? text.slice(0, -1) : amountOr(text, text + key);
