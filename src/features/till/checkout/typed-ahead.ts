import { looksLikeBarcode } from '#lib/barcode.ts';
import { applyKeypadKey } from '#ui/index.ts';

/**
 * A busy till takes a moment to open the payment, and a quick cashier types the amount meanwhile. Without its first digits
 * it would be another amount, and in the search they would find goods. Returns what ends the listening with what was typed.
 */
export function hearAmountAhead(): () => string {
  let typed = '';
  function onKeyDown(event: KeyboardEvent): void {
    const { key, ctrlKey, metaKey, altKey } = event;
    if (ctrlKey || metaKey || altKey || !/^([\d.,]|Backspace)$/.test(key)) return;
    event.preventDefault();
    typed = applyKeypadKey(typed, key.toLowerCase());
  }
  window.addEventListener('keydown', onKeyDown, true);
  return () => {
    window.removeEventListener('keydown', onKeyDown, true);
    return looksLikeBarcode(typed) ? '' : typed;
  };
}
