/*
 * Draws a request for an answer as an alert with one button for each choice, and hands the chosen
 * button to `answerActionSheet`. It has no state of its own for being open: `Modal` is mounted
 * visible, and whoever renders this takes it away.
 */
import { type ActionSheetRequest, answerActionSheet } from '#platform/alerts.ts';
import { Pressable } from '../controls/button.tsx';
import { cx } from '../cx.ts';
import { Modal, ModalDescription, ModalTitle } from './modal.tsx';
import { useOnlyAnswer } from './only-answer.ts';
import styles from './question.module.css';

const LOOKS = { default: undefined, cancel: styles.alertAnswerCancel, destructive: styles.alertAnswerDestructive };

export function Question({ title, message, buttons }: ActionSheetRequest) {
  // Needed for a notice only, but a hook cannot be called under a condition.
  const onlyAnswer = useOnlyAnswer();
  const isNotice = buttons.length === 1;
  // Escape, the backdrop and Back give this answer. Without a button of the `cancel` style it is
  // undefined, even in a notice, whose single button is then not counted as pressed.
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
          className={cx(styles.alertAnswer, !isNotice && LOOKS[button.look ?? button.style ?? 'default'])}
          onPress={() => answerActionSheet(button)}
        >
          {button.text}
        </Pressable>
      ))}
    </Modal>
  );
}
