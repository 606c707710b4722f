import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { type ActionSheetRequest, answerActionSheet, confirm, registerActionSheet, showInfo } from './alerts.ts';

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

  unregister();
  vi.spyOn(console, 'warn').mockImplementation(() => {});
  expect(await confirm('Void sale?')).toBe(false);
});

test('an answer that was given stands, even when another alert follows at once', async () => {
  const answer = confirm('Void sale?');
  answerActionSheet(shown!.buttons[1]);
  showInfo('Printer offline');
  expect(await answer).toBe(true);
});
