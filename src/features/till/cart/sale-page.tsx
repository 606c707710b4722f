// The frame of the cart and checkout screens: the work, and what it comes to beside it or in a bar below.
import type { ReactNode } from 'react';
import { useSafeBackHandler } from '#features/shell/navigation.tsx';
import { formatCurrency } from '#lib/money.ts';
import { counted } from '#lib/quantity.ts';
import { cartTotalCents, getTaxBreakdown } from '#services/till/cart/totals.ts';
import { useCartStore } from '#state/cart-store.ts';
import { IconButton, ScreenWrapper, useTabTitle } from '#ui/index.ts';
import { REGISTER_ROUTE } from '../layout.ts';
import { ScanNotice, useScanNotice } from '../register/scan-notice.tsx';
import { useScanToCart } from '../register/use-scan-to-cart.ts';
import { useShortcut } from '../shortcuts/use-shortcut.ts';
import { useTillCurrency } from '../use-till-currency.ts';
import { CartTools } from './cart-parts.tsx';
import styles from './sale-page.module.css';
import { useOutletTax } from './use-outlet-tax.ts';

interface SalePageProps {
  children: ReactNode;
  /**
   * An empty value such as false leaves out the box around it as well, which is how the cart
   * screen drops its summary when narrow.
   */
  summary: ReactNode;
  pay: ReactNode;
}

/**
 * Whatever screen uses this frame also gets the back shortcut and scanning into the cart, so the
 * screens don't set these up themselves. The arrow in the header and the shortcut share one
 * handler and can't lead to different places.
 */
export function SalePage({ children, summary, pay }: SalePageProps) {
  const goBack = useSafeBackHandler(REGISTER_ROUTE);
  const title = useTabTitle();
  useShortcut('clearSearchOrBack', goBack);
  // Scanning reports through `tellOfScan`, and the text is shown right above the pay block.
  // Dismissing the notice sets it back to null.
  const [scanRefusal, tellOfScan] = useScanNotice();
  useScanToCart(tellOfScan);
  return (
    <ScreenWrapper className={styles.screen}>
      <header className={styles.header}>
        <IconButton icon="arrow-back" label="Go back" iconSize={24} onPress={goBack} />
        <h1>{title}</h1>
        <CartTools />
      </header>
      <div className={styles.body}>
        <div className={styles.scroll}>
          <div className={styles.work}>{children}</div>
          {summary && <div className={styles.summary}>{summary}</div>}
        </div>
        <div className={styles.pay} data-foot>
          <ScanNotice text={scanRefusal} className={styles.scanNotice} onDismiss={() => tellOfScan(null)} />
          {pay}
        </div>
      </div>
    </ScreenWrapper>
  );
}

/**
 * The title is both the visible heading and the name of the region for screen readers.
 */
export function SaleSection({ title, note, children }: { title: string; note?: string; children: ReactNode }) {
  return (
    <section aria-label={title} className={styles.section}>
      <h2>
        {title}
        {note && <span>{note}</span>}
      </h2>
      {children}
    </section>
  );
}

/**
 * The cart's total already contains the tax, so the subtotal is what remains without it: a total
 * of 1200 cents with 200 of tax shows 1000 and 200. Adding the tax on top would count it twice.
 * Children go above the sums; checkout puts the cart's lines there.
 */
export function SaleSummary({ children }: { children?: ReactNode }) {
  const items = useCartStore((cart) => cart.items);
  const tax = useOutletTax();
  const currency = useTillCurrency();
  // While the outlet's tax is unread, or if there is none, the tax shows as 0 and the subtotal
  // equals the whole total.
  const taxCents = tax ? getTaxBreakdown(items, tax).taxCents : 0;
  return (
    <SaleSection title="Summary" note={counted(items.length, 'item')}>
      {children}
      <dl className={styles.sums}>
        <dt>Subtotal</dt>
        <dd className="num">{formatCurrency(cartTotalCents(items) - taxCents, currency)}</dd>
        <dt>Tax</dt>
        <dd className="num">{formatCurrency(taxCents, currency)}</dd>
      </dl>
    </SaleSection>
  );
}
