import { useRef, useState } from 'react';
import {
  formatSellQuantityValue,
  getMinSellQuantity,
  getSellRuleSummary,
  isPosFractionalQuantitySupported,
  type SellUnit,
} from '#services/till/sell-quantity.ts';
import {
  nextSellQuantityDraft,
  parseCartQtyInput,
  quantityDraft,
  sellQuantityErrorMessage,
  WHOLE_UNIT_QUANTITY_MESSAGE,
} from '#services/till/typed-quantity.ts';
import { Button, Keypad, Sheet, Stack, TextField } from '#ui/index.ts';

export interface QuantityQuestion {
  name: string;
  unit: SellUnit;
  unitLabel: string | null;
  /** 0 for what is not in the cart yet. */
  quantity: number;
  ceiling: number | null;
  /** 0 takes it out of the cart. */
  onAnswer(quantity: number): void;
}

/** Asks for a quantity, by the keyboard or by its own keypad. */
export function QuantitySheet({ question, onClose }: { question: QuantityQuestion; onClose(): void }) {
  const { name, unit, unitLabel, ceiling } = question;
  const field = useRef<HTMLInputElement>(null);
  const [draft, setDraft] = useState(() =>
    quantityDraft(question.quantity ? formatSellQuantityValue(question.quantity) : ''),
  );
  const [error, setError] = useState<string>();
  const min = getMinSellQuantity(unit);
  const max = `Max ${formatSellQuantityValue(ceiling ?? 0)}`;
  const typed = parseCartQtyInput(draft.value.replace(/\.$/, ''), unit);

  function type(text: string) {
    const next = nextSellQuantityDraft({
      source: unit,
      text,
      lastValidValue: draft.lastValidValue,
      maxQuantity: ceiling,
    });
    setDraft(next);
    setError(next.rejectedWholeOnly ? WHOLE_UNIT_QUANTITY_MESSAGE : next.clampedToMax ? max : undefined);
  }

  function pressKey(key: string) {
    const replacesAll = field.current?.selectionStart === 0 && field.current.selectionEnd === draft.value.length;
    const kept = replacesAll ? '' : draft.value;
    field.current?.setSelectionRange(draft.value.length, draft.value.length);
    type(key === 'backspace' ? kept.slice(0, -1) : kept + key);
  }

  function submit() {
    if (typed === null) return setError(sellQuantityErrorMessage('invalid'));
    if (typed > 0 && typed < min) return setError(`Min ${formatSellQuantityValue(min)}`);
    if (typed > (ceiling ?? typed)) return setError(max);
    question.onAnswer(typed);
    onClose();
  }

  const removes = typed === 0 && question.quantity > 0;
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
          error={error}
          value={draft.value}
          onChange={type}
        />
        <Keypad allowDecimal={isPosFractionalQuantitySupported(unit)} onKeyPress={pressKey} />
      </Stack>
    </Sheet>
  );
}
