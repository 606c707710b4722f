/*
 * Shows a panel anchored to its trigger, open by its own state or by the caller's `open`. Requests
 * to close come from the `Base` popover, from Escape and Back through `useModalDismissControls`,
 * or from the content through `close`, and they meet in `change`, which updates the state and
 * tells the caller.
 */
import { Popover as Base } from '@base-ui/react/popover';
import { type ReactElement, type ReactNode, useState } from 'react';
import { cx } from '../cx.ts';
import { POPUP_PLACEMENT } from './placement.ts';
import styles from './popup.module.css';
import { useModalDismissControls } from './use-modal-dismiss-controls.ts';

export interface PopoverProps {
  /** The button that opens it. */
  trigger: ReactElement;
  label: string;
  children: ReactNode | ((close: () => void) => ReactNode);
  /** Only to open it from outside; it keeps its own state otherwise. */
  open?: boolean;
  onOpenChange?(open: boolean): void;
  busy?: boolean;
  side?: 'top' | 'bottom' | 'left' | 'right';
  align?: 'start' | 'center' | 'end';
  width?: number;
  className?: string;
}

/** A small panel at its button, in which one can type. */
export function Popover(props: PopoverProps) {
  const { trigger, label, children, onOpenChange, busy, side, align = 'end', width = 320, className } = props;
  const [ownOpen, setOwnOpen] = useState(false);
  // A given `false` wins too; only an absent `open` falls back to the own state.
  const open = props.open ?? ownOpen;

  function change(next: boolean) {
    setOwnOpen(next);
    onOpenChange?.(next);
  }
  const close = () => change(false);
  useModalDismissControls({ visible: open, onDismiss: close, disabled: busy });

  // While `busy`, a request by `Base.Root` to close is dropped, but one to open passes. The
  // `close` given to a children function skips this check, so content can still close the panel
  // itself.
  return (
    <Base.Root open={open} onOpenChange={(next) => (next || !busy) && change(next)}>
      <Base.Trigger render={trigger} />
      <Base.Portal>
        <Base.Positioner {...POPUP_PLACEMENT} side={side} align={align} className={styles.positioner}>
          <Base.Popup
            aria-label={label}
            className={cx(styles.popup, styles.popover, className)}
            style={{ width }}
            onClick={(event) => event.stopPropagation()}
            onSubmit={(event) => event.stopPropagation()}
          >
            {typeof children === 'function' ? children(close) : children}
          </Base.Popup>
        </Base.Positioner>
      </Base.Portal>
    </Base.Root>
  );
}
