/*
 * Holds a draft quantity in a sheet and hands it over once, on submit; until then the cart is not
 * involved. Typing and the keypad both go through `useTypedNumber`, which passes numbers to `take`
 * and keeps the raw text and any refusal. `submit` then checks what is left: refused text, an
 * empty field, and the minimum. Only an accepted answer closes the sheet from there.
 */
import { useRef, useState } from 'react';
import {
  formatSellQuantityValue,
  getMinSellQuantity,
  getSellRuleSummary,
  isPosFractionalQuantitySupported,
  type SellUnit,
} from '#lib/trade/goods/sell-quantity.ts';
import { readSellQuantity } from '#services/till/typed-quantity.ts';
import { Button, Keypad, Sheet, Stack, TextField, useTypedNumber } from '#ui/index.ts';

export interface QuantityQuestion {
  name: string;
  unit: SellUnit;
  unitLabel: string | null;
  /** 0 for what is not in the cart yet. */
  quantity: number;
  /**
   * Null means that there is no limit.
   */
  ceiling: number | null;
  /** 0 takes it out of the cart. */
  onAnswer(quantity: number): void;
}

/** Asks for a quantity, by the keyboard or by its own keypad. */
export function QuantitySheet({ question, onClose }: { question: QuantityQuestion; onClose(): void }) {
  const { name, unit, unitLabel, ceiling } = question;
  const field = useRef<HTMLInputElement>(null);
  // A quantity of 0 opens as an empty field, not as a "0" to be cleared first.
  const [quantity, setQuantity] = useState(question.quantity || null);
  const [lastValid, setLastValid] = useState(quantity);
  const [error, setError] = useState<string>();
  const min = getMinSellQuantity(unit);
  // The 0 is never shown: this text is used only when a ceiling was exceeded, so there is one.
  const max = `Max ${formatSellQuantityValue(ceiling ?? 0)}`;

  function take(typed: number | null) {
    // An excess is cut down at once: with a ceiling of 18, a typed 25 sets the quantity to 18 and
    // shows "Max 18".
    const isOver = typed !== null && ceiling !== null && typed > ceiling;
    setQuantity(isOver ? ceiling : typed);
    // Null and 0 are passed over, so emptying the field doesn't lose the quantity to fall back on.
    if (typed) setLastValid(isOver ? ceiling : typed);
    setError(isOver ? max : undefined);
  }
  const typing = useTypedNumber({ value: quantity, onChange: take }, (text) => readSellQuantity(text, unit));
  const text = typing.text ?? (quantity === null ? '' : formatSellQuantityValue(quantity));

  function pressKey(key: string) {
    // A fully selected text is replaced, as a real keyboard would do: with "12" selected, 5 gives
    // "5" and backspace gives an empty field.
    const replacesAll = field.current?.selectionStart === 0 && field.current.selectionEnd === text.length;
    const kept = replacesAll ? '' : text;
    // Drops the selection, or the next key would replace the text again: after the 5, a 0 must
    // make "50".
    field.current?.setSelectionRange(text.length, text.length);
    typing.type(key === 'backspace' ? kept.slice(0, -1) : kept + key);
  }

  function submit() {
    if (typing.refusal) {
      setQuantity(lastValid);
      return setError(typing.refusal);
    }
    if (quantity === null) return setError('Enter a valid quantity.');
    // 0 passes, since it is the answer for removal. With a minimum of 0.5, 0.25 is refused and 0
    // goes through.
    if (quantity > 0 && quantity < min) return setError(`Min ${formatSellQuantityValue(min)}`);
    question.onAnswer(quantity);
    onClose();
  }

  // An item that isn't in the cart yet has nothing to remove, so its button keeps the usual title.
  const removes = quantity === 0 && question.quantity > 0;
  return (
    <Sheet
      visible
      title={name}
      subtitle={getSellRuleSummary(unit)}
      width={380}
      onClose={onClose}
      onSubmit={submit}
      footer={
        <Button
          type="submit"
          size="lg"
          fullWidth
          keyHint="Enter"
          title={removes ? 'Remove from cart' : 'Set quantity'}
        />
      }
    >
      <Stack gap="sm">
        <TextField
          ref={field}
          label="Qty"
          aria-label={`Qty ${name}`}
          size="big"
          inputMode="none"
          autoComplete="off"
          autoFocus
          selectOnFocus
          suffix={unitLabel}
          hint={ceiling === null ? 'No limit' : `Up to ${formatSellQuantityValue(ceiling)}`}
          error={typing.refusal ?? error}
          value={text}
          onChange={(text) => typing.type(text)}
        />
        <Keypad allowDecimal={isPosFractionalQuantitySupported(unit)} onKeyPress={pressKey} />
      </Stack>
    </Sheet>
  );
}
