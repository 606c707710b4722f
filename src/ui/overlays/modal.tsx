import { Dialog } from '@base-ui/react/dialog';
import { type ComponentProps, type MouseEvent, type RefObject, useRef, useState } from 'react';
import { cx } from '../cx.ts';
import { confirmClose } from '../forms/confirm-leave.ts';
import { useReadingTime } from '../hooks/reading-time.ts';
import { SaidOnce } from '../layout/said-once.tsx';
import { CloseModal } from './close-modal.ts';
import { keepClearOfKeyboard } from './keep-clear-of-keyboard.ts';
import { dismissPressedLayer } from './layers.ts';
import styles from './modal.module.css';
import { useModalDismissControls } from './use-modal-dismiss-controls.ts';

/** On a phone a `sheet` rises from the bottom and a `page` fills the window; elsewhere both stand in the middle. */
export type ModalPlacement = 'center' | 'sheet' | 'page' | 'bottom' | 'side' | 'full';

export interface ModalProps extends Omit<ComponentProps<'div'>, 'ref'> {
  visible: boolean;
  /** Asked for by Escape, the backdrop and Back, which `confirmClose` first. The caller clears `visible`. */
  onClose(): void;
  /** While it works, nothing closes it. */
  busy?: boolean;
  placement?: ModalPlacement;
  /** A small card for a notice or a question: an `IconDisc`, an `h2`, a `p`, and its answers in a `footer`. */
  framed?: boolean;
  closeOnBackdrop?: boolean;
  closeOnBrowserBack?: boolean;
  /** Without this or an `autoFocus` inside, the panel takes the focus: a stray Enter then presses nothing. */
  initialFocus?: RefObject<HTMLElement | null>;
}

/** A panel over the page, without a look of its own unless `framed`. Name it with `aria-label` or a `ModalTitle`. */
export function Modal({ visible, ...rest }: ModalProps) {
  return visible ? <OpenModal {...rest} /> : null;
}

export const ModalTitle = Dialog.Title;
export const ModalDescription = Dialog.Description;

function Backdrop({ closes }: { closes: boolean }) {
  const readingTime = useReadingTime();
  function onClick(event: MouseEvent): void {
    // React would hand the click on to whatever the modal is written in, a pressable row for one.
    event.stopPropagation();
    // The second half of a double click, or a press that a slow device gets to late, was meant for what opened this.
    if (closes && event.detail < 2 && readingTime(event.timeStamp) >= 0) dismissPressedLayer();
  }
  return (
    <Dialog.Backdrop
      forceRender
      className={styles.backdrop}
      onMouseDown={(event) => event.preventDefault()}
      onClick={onClick}
    />
  );
}

function OpenModal(props: Omit<ModalProps, 'visible'>) {
  const { onClose, busy, placement = 'center', closeOnBackdrop = true, closeOnBrowserBack, ...look } = props;
  const { initialFocus, framed, className, children, ...rest } = look;
  const panel = useRef<HTMLDivElement>(null);
  // Read before an `autoFocus` inside takes the focus away.
  const [opener] = useState(() => document.activeElement);
  const close = () => void confirmClose(panel.current, onClose);
  useModalDismissControls({ visible: true, onDismiss: close, disabled: busy, closeOnBrowserBack });

  const firstFocus = () =>
    initialFocus?.current ?? (panel.current?.contains(document.activeElement) ? false : panel.current);
  // Opened by a key with nothing in focus: the focus must not jump to a field that had it long before.
  function lastFocus() {
    if (opener === document.body) return false;
    if (!(opener instanceof HTMLElement && opener.isConnected)) return true;
    // A dialog that takes this one's place has the focus by then, and keeps it.
    queueMicrotask(() => {
      if (document.activeElement === document.body) opener.focus({ preventScroll: true });
    });
    return false;
  }

  return (
    <Dialog.Root open disablePointerDismissal>
      <Dialog.Portal>
        <Backdrop closes={closeOnBackdrop} />
        <div ref={keepClearOfKeyboard} className={cx(styles.stage, styles[placement])}>
          <CloseModal value={close}>
            <Dialog.Popup
              {...rest}
              ref={panel}
              aria-busy={busy || undefined}
              className={cx(styles.panel, framed && styles.framed, className)}
              initialFocus={firstFocus}
              finalFocus={lastFocus}
              onClick={(event) => event.stopPropagation()}
              onSubmit={(event) => event.stopPropagation()}
            >
              <SaidOnce inFront>{children}</SaidOnce>
            </Dialog.Popup>
          </CloseModal>
        </div>
      </Dialog.Portal>
    </Dialog.Root>
  );
}
