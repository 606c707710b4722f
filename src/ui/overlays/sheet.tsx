import type { CSSProperties, ReactNode, SubmitEvent } from 'react';
import { Pressable } from '../controls/button.tsx';
import { ModalCloseButton } from '../controls/icon-button.tsx';
import { cx } from '../cx.ts';
import { CloseModal } from './close-modal.ts';
import { Modal, ModalDescription, type ModalProps, ModalTitle } from './modal.tsx';
import styles from './sheet.module.css';

export interface SheetProps extends Omit<ModalProps, 'title' | 'onSubmit'> {
  title?: ReactNode;
  subtitle?: ReactNode;
  /** Beside the close button. */
  actions?: ReactNode;
  /** What a screen reader calls the close button. */
  closeLabel?: string;
  /** Buttons that stay in view while the body scrolls. */
  footer?: ReactNode;
  /** 480 by default. */
  width?: number;
  /** For a list that runs from edge to edge. */
  flush?: boolean;
  /** Makes the sheet a form, which Enter and a `type="submit"` button send. */
  onSubmit?(): void;
}

/** A short task: from the bottom on a phone, in the middle elsewhere. */
export function Sheet(props: SheetProps) {
  const { title, subtitle, actions, footer, width, flush, onSubmit, placement = 'sheet', children, ...rest } = props;
  const { closeLabel = 'Close dialog', ...modal } = rest;

  function submit(event: SubmitEvent) {
    event.preventDefault();
    if (!modal.busy) onSubmit?.();
  }

  const content = (
    <>
      {title && (
        <div className={styles.head}>
          <div className={styles.heading}>
            <ModalTitle className={styles.title}>{title}</ModalTitle>
            {subtitle && <ModalDescription className={styles.subtitle}>{subtitle}</ModalDescription>}
          </div>
          {actions}
          <ModalCloseButton label={closeLabel} disabled={modal.busy} />
        </div>
      )}
      <div className={cx(styles.body, flush && styles.flush)}>{children}</div>
      {footer && <div className={styles.foot}>{footer}</div>}
      {/* A screen reader cannot reach the backdrop. */}
      {!title && (
        <CloseModal.Consumer>
          {(close) => (
            <Pressable className="sr" aria-label="Dismiss" tabIndex={-1} disabled={modal.busy} onPress={close} />
          )}
        </CloseModal.Consumer>
      )}
    </>
  );

  return (
    <Modal
      {...modal}
      placement={placement}
      className={cx(styles.panel, styles[placement], modal.className)}
      style={{ '--width': width && `${width}px`, ...modal.style } as CSSProperties}
    >
      {onSubmit ? (
        <form className={styles.form} noValidate onSubmit={submit}>
          {content}
        </form>
      ) : (
        content
      )}
    </Modal>
  );
}
