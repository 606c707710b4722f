import { useCartStore } from '#stores/cart-store.ts';
import { CountBadge, cx, Icon, Panel, Pressable } from '#ui/index.ts';
import { CartLines } from './cart-lines.tsx';
import { CartCustomer, CartPay, CartTools } from './cart-parts.tsx';
import styles from './cart-sidebar.module.css';

/** The cart beside the goods. */
export function CartSidebar({ collapsed, onToggle }: { collapsed: boolean; onToggle(): void }) {
  const lineCount = useCartStore((cart) => cart.items.length);
  const count = lineCount > 0 && <CountBadge count={lineCount} />;
  if (collapsed) {
    return (
      <aside aria-label="Cart" className={cx(styles.panel, styles.collapsed)}>
        <Pressable aria-label="Expand cart" className={styles.expand} onPress={onToggle}>
          <Icon name="cart-outline" size={24} />
          {count}
        </Pressable>
      </aside>
    );
  }
  const title = (
    <Pressable aria-label="Collapse cart" className={styles.collapse} onPress={onToggle}>
      Cart {count}
      <Icon name="chevron-forward" size={16} />
    </Pressable>
  );
  return (
    <aside aria-label="Cart" className={styles.panel} data-work-panel="beside">
      <Panel title={title} actions={<CartTools />} top={<CartCustomer />} footer={<CartPay />}>
        <CartLines />
      </Panel>
    </aside>
  );
}
