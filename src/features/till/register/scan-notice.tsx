import { useEffect, useState } from 'react';
import { cartItemCount } from '#services/till/cart/totals.ts';
import { useCartStore } from '#state/cart-store.ts';
import { Banner, cx } from '#ui/index.ts';
import styles from './register.module.css';

/** Why a scan added nothing. With a queue one looks at the goods, so it stays until the next goods, the end of the sale
 * or the way to another screen. */
export function useScanNotice() {
  const [text, setText] = useState<string | null>(null);
  useEffect(() => {
    const stopHearing = useCartStore.subscribe(({ items }, before) => {
      if (items !== before.items && (items.length === 0 || cartItemCount(items) > cartItemCount(before.items)))
        setText(null);
    });
    return () => {
      stopHearing();
      setText(null);
    };
  }, []);
  return [text, setText] as const;
}

interface ScanNoticeProps {
  text: string | null;
  onDismiss(): void;
  className?: string;
}

export const ScanNotice = ({ text, onDismiss, className }: ScanNoticeProps) =>
  text && (
    <Banner tone="warning" className={cx(styles.scanNotice, className)} onDismiss={onDismiss}>
      {text}
    </Banner>
  );
