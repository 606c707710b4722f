import { type ReactNode, useEffect, useLayoutEffect, useState } from 'react';
import { type ActionSheetRequest, answerActionSheet, registerActionSheet } from '#platform/alerts.ts';
import { showErrorToast } from '#platform/toast.ts';
import { later } from '../later.tsx';

/** On a line that is gone since the first picture a notice is still read, and a question counts as cancelled. */
function ToastInstead({ title, message, buttons }: ActionSheetRequest) {
  useEffect(() => {
    showErrorToast([title, message].filter(Boolean).join('. '));
    answerActionSheet(buttons.length > 1 ? buttons.find((button) => button.style === 'cancel') : buttons[0]);
  }, [title, message, buttons]);
  return null;
}

const Question = later<ActionSheetRequest>(async () => (await import('./question.tsx')).Question, {
  needed: 'anywhere',
  Missing: ToastInstead,
});

/** Mounted once, around the whole app: draws what `showAlert`, `confirm` and their kin ask. */
export function ActionSheetProvider({ children }: { children?: ReactNode }) {
  const [request, setRequest] = useState<ActionSheetRequest | null>(null);
  // Before the screens' own effects, which may raise an alert as they mount.
  useLayoutEffect(() => registerActionSheet(setRequest), []);
  return (
    <>
      {children}
      {/* A new question starts afresh, so that a press aimed at the old one cannot answer it. */}
      {request && <Question key={request.title} {...request} />}
    </>
  );
}
