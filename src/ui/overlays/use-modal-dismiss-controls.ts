import { useEffect, useEffectEvent } from 'react';
import { openLayer } from './layers.ts';

interface ModalDismissOptions {
  visible: boolean;
  onDismiss(): void;
  /** Stays open, and keeps Escape and Back from reaching what lies under it. */
  disabled?: boolean;
  closeOnEscape?: boolean;
  closeOnBrowserBack?: boolean;
}

/** Lets Escape and the browser's Back close something that lies over the page. The kit's overlays use it already. */
export function useModalDismissControls(options: ModalDismissOptions): void {
  const { visible, onDismiss, disabled = false, closeOnEscape = true, closeOnBrowserBack = true } = options;
  const dismiss = useEffectEvent(() => {
    if (!disabled) onDismiss();
  });
  useEffect(() => {
    if (visible) return openLayer({ dismiss: () => dismiss(), closeOnEscape, closeOnBrowserBack });
  }, [visible, closeOnEscape, closeOnBrowserBack]);
}
