/*
 * Draws a framed dialog with an optional icon, a title, a message and one or two buttons, on top
 * of `Modal`. Whether `onCancel` is given decides its shape: with it there are two answers and
 * Escape cancels; without it the single button takes the focus, with the key guard of
 * `useOnlyAnswer`. It keeps no open state, so it stays until the caller clears `visible`.
 */
import { Button } from '../controls/button.tsx';
import type { IconName } from '../controls/icon.tsx';
import { IconDisc } from '../controls/icon-disc.tsx';
import { Modal, ModalDescription, ModalTitle } from './modal.tsx';
import { useOnlyAnswer } from './only-answer.ts';

export interface ConfirmModalProps {
  visible: boolean;
  title: string;
  message: string;
  onConfirm(): void;
  /** Without it the dialog is a notice with one button, which Escape presses. */
  onCancel?(): void;
  confirmText?: string;
  cancelText?: string;
  icon?: IconName;
  confirmStyle?: 'default' | 'destructive';
  busy?: boolean;
}

export function ConfirmModal(props: ConfirmModalProps) {
  const {
    visible,
    title,
    message,
    onConfirm,
    onCancel,
    confirmText = 'Confirm',
    cancelText = 'Cancel',
    icon,
    busy,
  } = props;
  // Called even when there is a cancel button, since hooks must run in the same order at each
  // render; the button gets the result in a notice only.
  const onlyAnswer = useOnlyAnswer();
  const destructive = props.confirmStyle === 'destructive';
  return (
    <Modal
      framed
      visible={visible}
      busy={busy}
      onClose={onCancel ?? onConfirm}
      closeOnBackdrop={false}
      role="alertdialog"
      initialFocus={onCancel ? undefined : onlyAnswer.ref}
    >
      {icon && <IconDisc icon={icon} size={64} tone={destructive ? 'danger' : 'primary'} />}
      <ModalTitle>{title}</ModalTitle>
      <ModalDescription>{message}</ModalDescription>
      <footer>
        {onCancel && <Button variant="secondary" title={cancelText} disabled={busy} onPress={onCancel} />}
        <Button
          {...(!onCancel && onlyAnswer)}
          variant={destructive ? 'danger' : 'primary'}
          title={confirmText}
          loading={busy}
          onPress={onConfirm}
        />
      </footer>
    </Modal>
  );
}
