import { useLayoutEffect, useRef } from 'react';
import { type ToastType, useToastStore } from '#platform/toast.ts';
import { Pressable } from '../controls/button.tsx';
import { Icon, type IconName } from '../controls/icon.tsx';
import { cx } from '../cx.ts';
import styles from './toast.module.css';

const LOOKS: Record<ToastType, { icon: IconName; className?: string }> = {
  info: { icon: 'information-circle' },
  success: { icon: 'checkmark-circle', className: styles.toastSuccess },
  error: { icon: 'alert-circle', className: styles.toastError },
  warning: { icon: 'warning', className: styles.toastWarning },
};

/** The bars of a phone float a little above the window's edge. */
const FLOATS_BY = 40;

/** How far a footer or a bar under the toast reaches up. Its buttons are what one needs next. */
function footHeight(): number {
  const feet = [...document.querySelectorAll('[data-foot]')].map((foot) => foot.getBoundingClientRect());
  const middle = innerWidth / 2;
  const under = feet.filter(
    ({ left, right, bottom }) => left < middle && right > middle && bottom >= innerHeight - FLOATS_BY,
  );
  return Math.max(0, ...under.map(({ top }) => innerHeight - top));
}

/**
 * Marks `place` while a dialog stands on the page. Only as long as there is something to read: with a rule of the
 * stylesheet the browser would look through the whole page for a dialog whenever anything on it changes, at each letter
 * of a search and each line of a cart.
 */
function followDialogs(place: HTMLElement): () => void {
  const look = () =>
    void place.toggleAttribute(
      'data-over-dialog',
      document.querySelector('[role=dialog], [role=alertdialog]') !== null,
    );
  look();
  const observer = new MutationObserver(look);
  observer.observe(document.body, { childList: true, subtree: true, attributeFilter: ['role'] });
  return () => observer.disconnect();
}

/** Mounted once: draws what `showToast` and its kin say. */
export function GlobalToast() {
  const { visible, message, type, hide } = useToastStore();
  const { icon, className } = LOOKS[type];
  const place = useRef<HTMLDivElement>(null);
  useLayoutEffect(() => {
    if (visible) place.current?.style.setProperty('--foot', `${footHeight()}px`);
  });
  useLayoutEffect(() => (visible && place.current ? followDialogs(place.current) : undefined), [visible]);
  return (
    <div ref={place} role="status" aria-live="polite" className={styles.place}>
      <Pressable
        hidden={!visible}
        tabIndex={-1}
        className={cx(styles.toast, className)}
        onMouseDown={(event) => event.preventDefault()}
        onPress={hide}
      >
        <Icon name={icon} />
        {message}
      </Pressable>
    </div>
  );
}
