// Questions and notices that any room may raise. The kit's `ActionSheetProvider` draws them.

import { createSignal } from '#lib/signal.ts';

export interface ActionSheetButton {
  text: string;
  style?: 'default' | 'cancel' | 'destructive';
  /** Where it should look like another kind of answer. */
  look?: 'default' | 'cancel';
  onPress?: () => void;
}

export interface ActionSheetRequest {
  title: string;
  message: string;
  buttons: ActionSheetButton[];
}

type Host = (request: ActionSheetRequest | null) => void;

let host: Host | null = null;
/** Tells whoever waits for the question on screen that no answer will come. */
let abandon: (() => void) | undefined;

let shown: ActionSheetRequest | null = null;
let question: ActionSheetRequest | null = null;
const questionSignal = createSignal('[ActionSheet]');

/** Whoever asks is waiting for the user, and not at work: from the moment of the answer on, it works again. */
export const isAsking = (): boolean => shown !== null && shown === question;

export const onAsking = questionSignal.subscribe;

/** Notices of `showUntilRead` that nobody has answered yet. */
let unread: ActionSheetRequest[] = [];

function present(request: ActionSheetRequest | null, onAbandoned?: () => void): void {
  abandon?.();
  abandon = onAbandoned;
  shown = request;
  if (host) {
    host(request);
  } else if (request) {
    console.warn('[ActionSheet] No ActionSheet mounted. Falling back to console:', request.title, request.message);
    question = null;
    onAbandoned?.();
  }
  questionSignal.emit();
}

export function registerActionSheet(callback: Host): () => void {
  host = callback;
  return () => {
    if (host === callback) host = null;
  };
}

/** One at a time: a new request replaces the one on screen, whose handlers never run. */
export function showActionSheet(title: string, message = '', buttons: ActionSheetButton[] = []): void {
  present({ title, message, buttons: buttons.length > 0 ? buttons : [{ text: 'OK' }] });
}

export const hideActionSheet = (): void => present(null);

const HANDLER_DELAY_MS = 100;

/** For the host. The handler runs once the sheet is gone and the focus is back, so it may open the next one. */
export function answerActionSheet(button: ActionSheetButton | undefined): void {
  abandon = undefined;
  unread = unread.filter((notice) => notice !== shown);
  present(null);
  if (button?.onPress) setTimeout(button.onPress, HANDLER_DELAY_MS);
  if (unread.length > 0) setTimeout(showNextUnread, 2 * HANDLER_DELAY_MS);
}

function showNextUnread(): void {
  if (unread[0] && !shown) present(unread[0]);
}

/** For what must not be missed, such as money to hand back: it comes again until somebody has answered it. */
export function showUntilRead(title: string, message: string): void {
  unread.push({ title, message, buttons: [{ text: 'OK' }] });
  // A sheet that opens in the same moment, such as a receipt, would keep screen readers off it.
  setTimeout(showNextUnread, HANDLER_DELAY_MS);
}

export const showAlert = showActionSheet;

/** A notice with "OK" alone, for good news and for failures alike: the title says which. */
export const showInfo = (title: string, message?: string, onOk?: () => void): void =>
  showActionSheet(title, message, [{ text: 'OK', onPress: onOk }]);

interface ConfirmOptions {
  confirmText?: string;
  cancelText?: string;
  destructive?: boolean;
  /** The way back is the likelier next step, and so the blue one. */
  prefersCancel?: boolean;
}

/** False too when the question is dismissed, replaced by another, or cannot be shown. */
export function confirm(title: string, message = '', options: ConfirmOptions = {}): Promise<boolean> {
  const { confirmText = 'Confirm', cancelText = 'Cancel', destructive, prefersCancel } = options;
  return new Promise((resolve) => {
    const buttons: ActionSheetButton[] = [
      { text: cancelText, style: 'cancel', onPress: () => resolve(false), ...(prefersCancel && { look: 'default' }) },
      {
        text: confirmText,
        style: destructive ? 'destructive' : 'default',
        onPress: () => resolve(true),
        ...(prefersCancel && { look: 'cancel' }),
      },
    ];
    question = { title, message, buttons };
    present(question, () => resolve(false));
  });
}

interface Choice<Answer> {
  text: string;
  answer: Answer;
}

/** Null when none is chosen: also when the question is replaced by another, or cannot be shown. */
export function choose<Answer>(title: string, message: string, choices: Choice<Answer>[]): Promise<Answer | null> {
  return new Promise((resolve) => {
    const buttons: ActionSheetButton[] = [
      { text: 'Cancel', style: 'cancel', onPress: () => resolve(null) },
      ...choices.map(({ text, answer }) => ({ text, onPress: () => resolve(answer) })),
    ];
    question = { title, message, buttons };
    present(question, () => resolve(null));
  });
}

/** Ends when the notice is gone, whichever way: for a next step that must not depend on a press of "OK". */
export function acknowledge(title: string, message = '', text = 'OK'): Promise<void> {
  return new Promise((resolve) => {
    present({ title, message, buttons: [{ text, style: 'cancel', onPress: resolve }] }, resolve);
  });
}
