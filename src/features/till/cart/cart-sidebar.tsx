/*
 * Draws the cart in one of two shapes: a single button with icon and count, or a full panel with
 * customer, lines, tools and pay block. Which one it is belongs to the caller, and a press in
 * either shape only reports back through `onToggle`. The count reads the settled lines, so it may
 * trail the cart by a frame.
 */
import { CountBadge, cx, Icon, Panel, Pressable } from '#ui/index.ts';
import { CartLines } from './cart-lines.tsx';
import { CartCustomer, CartPay, CartTools } from './cart-parts.tsx';
import styles from './cart-sidebar.module.css';
import { useSettledLines } from './settled-lines.ts';

function LineCount() {
  // Lines are counted, not units: one line of 5 shows 1. Selecting only the length keeps a changed
  // quantity from redrawing the badge.
  const count = useSettledLines((lines) => lines.length);
  return count > 0 && <CountBadge count={count} />;
}

/** The cart beside the goods. */
export function CartSidebar({ collapsed, onToggle }: { collapsed: boolean; onToggle(): void }) {
  if (collapsed) {
    return (
      <aside aria-label="Cart" className={cx(styles.panel, styles.collapsed)}>
        <Pressable aria-label="Expand cart" className={styles.expand} onPress={onToggle}>
          <Icon name="cart-outline" size={24} />
          <LineCount />
        </Pressable>
      </aside>
    );
  }
  const title = (
    <Pressable aria-label="Collapse cart" className={styles.collapse} onPress={onToggle}>
      Cart <LineCount />
      <Icon name="chevron-forward" size={16} />
    </Pressable>
  );
  return (
    <aside aria-label="Cart" className={styles.panel}>
      <Panel title={title} actions={<CartTools />} top={<CartCustomer />} footer={<CartPay />}>
        <CartLines />
      </Panel>
    </aside>
  );
}
