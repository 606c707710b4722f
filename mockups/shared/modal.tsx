/*
 * Keeps a native dialog in step with `isOpen`; whenever the dialog closes, the owner's `onClose`
 * runs before the redraw, so the page is drawn from the changed state.
 */
import { type ReactNode, useEffect, useRef } from 'react';
import { redraw } from './page.tsx';

export function Modal(props: { title: string; isOpen: boolean; onClose(): void; children: ReactNode }) {
  const { title, isOpen, onClose, children } = props;
  const dialog = useRef<HTMLDialogElement>(null);
  useEffect(() => (isOpen ? dialog.current?.showModal() : dialog.current?.close()), [isOpen]);
  function closed() {
    onClose();
    redraw();
  }
  return (
    <dialog ref={dialog} aria-label={title} onClose={closed}>
      <div className="stack">{children}</div>
    </dialog>
  );
}
