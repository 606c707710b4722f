import type { ReactNode } from 'react';
import { Button } from '../controls/button.tsx';
import type { IconName } from '../controls/icon.tsx';
import { IconDisc } from '../controls/icon-disc.tsx';
import styles from './confirm-modal.module.css';
import { Modal, ModalDescription, ModalTitle } from './modal.tsx';

export interface ConfirmModalProps {
  visible: boolean;
  title: string;
  message: ReactNode;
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
  const destructive = props.confirmStyle === 'destructive';
  return (
    <Modal
      framed
      visible={visible}
      busy={busy}
      onClose={onCancel ?? onConfirm}
      closeOnBackdrop={false}
      role="alertdialog"
      className={styles.confirm}
    >
      {icon && (
        <IconDisc icon={icon} size={64} tone={destructive ? 'danger' : 'primary'} className={styles.confirmIcon} />
      )}
      <ModalTitle className={styles.confirmTitle}>{title}</ModalTitle>
      <ModalDescription render={<div />} className={styles.confirmText}>
        {message}
      </ModalDescription>
      <div className={styles.confirmAnswers}>
        {onCancel && (
          <Button variant="secondary" className={styles.cancel} title={cancelText} disabled={busy} onPress={onCancel} />
        )}
        <Button variant={destructive ? 'danger' : 'primary'} title={confirmText} loading={busy} onPress={onConfirm} />
      </div>
    </Modal>
  );
}
