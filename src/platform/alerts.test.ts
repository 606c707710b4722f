/*
 * Registers a sheet that only remembers the latest request, then presses its buttons by hand to
 * see how alerts that replace one another settle.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import {
  type ActionSheetRequest,
  answerActionSheet,
  confirm,
  registerActionSheet,
  showInfo,
  showUntilRead,
} from './alerts.ts';

let shown: ActionSheetRequest | null = null;
let unregister: () => void;

beforeEach(() => {
  unregister = registerActionSheet((request) => {
    shown = request;
  });
});
afterEach(() => unregister());

test('a question that is replaced, or cannot be shown, counts as declined', async () => {
  const replaced = confirm('Void sale?');
  showInfo('Printer offline');
  expect(await replaced).toBe(false);

  // afterEach calls this once more, so a second call must do no harm.
  unregister();
  vi.spyOn(console, 'warn').mockImplementation(() => {});
  expect(await confirm('Void sale?')).toBe(false);
});

test('an answer that was given stands, even when another alert follows at once', async () => {
  const answer = confirm('Void sale?');
  // The second button is the one that agrees.
  answerActionSheet(shown!.buttons[1]);
  showInfo('Printer offline');
  expect(await answer).toBe(true);
});

test('money to hand back is told again after another alert has taken its place', async () => {
  showUntilRead('Refund', 'Hand back 13');
  showInfo('Printer offline');
  showUntilRead('Refund', 'Hand back 20');
  // The printer alert, which has no message, is in front first; then both refunds come back in the
  // order they were told.
  for (const message of [undefined, 'Hand back 13', 'Hand back 20']) {
    await expect.poll(() => shown?.message || undefined).toBe(message);
    answerActionSheet(shown!.buttons[0]);
  }
  // Leaves time for a late repeat, so that null means both were told for good.
  await new Promise((resolve) => setTimeout(resolve, 300));
  expect(shown).toBeNull();
});
