import { type ReactNode, useLayoutEffect, useState } from 'react';
import { type ActionSheetRequest, answerActionSheet, registerActionSheet } from '#platform/alerts.ts';
import { Pressable } from '../controls/button.tsx';
import { cx } from '../cx.ts';
import styles from './action-sheet.module.css';
import { Modal, ModalDescription, ModalTitle } from './modal.tsx';
import { useOnlyAnswer } from './only-answer.ts';

const LOOKS = { default: undefined, cancel: styles.alertAnswerCancel, destructive: styles.alertAnswerDestructive };

function ActionSheet({ title, message, buttons }: ActionSheetRequest) {
  const onlyAnswer = useOnlyAnswer();
  const isNotice = buttons.length === 1;
  const cancel = buttons.find((button) => button.style === 'cancel');
  return (
    <Modal
      visible
      role="alertdialog"
      placement="sheet"
      className={styles.alert}
      initialFocus={isNotice ? onlyAnswer.ref : undefined}
      onClose={() => answerActionSheet(cancel)}
    >
      <ModalTitle className={styles.alertTitle}>{title}</ModalTitle>
      {message && <ModalDescription className={styles.alertText}>{message}</ModalDescription>}
      {buttons.map((button, position) => (
        <Pressable
          // biome-ignore lint/suspicious/noArrayIndexKey: two answers may read the same, and their order is fixed
          key={position}
          // An answer is quiet beside another one only.
          {...(isNotice && onlyAnswer)}
          className={cx(styles.alertAnswer, !isNotice && LOOKS[button.style ?? 'default'])}
          onPress={() => answerActionSheet(button)}
        >
          {button.text}
        </Pressable>
      ))}
    </Modal>
  );
}

/** Mounted once, around the whole app: draws what `showAlert`, `confirm` and their kin ask. */
export function ActionSheetProvider({ children }: { children?: ReactNode }) {
  const [request, setRequest] = useState<ActionSheetRequest | null>(null);
  // Before the screens' own effects, which may raise an alert as they mount.
  useLayoutEffect(() => registerActionSheet(setRequest), []);
  return (
    <>
      {children}
      {/* A new question starts afresh, so that a press aimed at the old one cannot answer it. */}
      {request && <ActionSheet key={request.title} {...request} />}
    </>
  );
}
