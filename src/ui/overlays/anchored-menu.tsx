/*
 * Turns a given button into the opener of a menu, or into the action itself when there is only
 * one. `AnchoredMenu` first settles whether the button is disabled, then either clones it with the
 * single item's handler or hands everything to `OpeningMenu`. That one holds the open state, which
 * the trigger, the menu library and the dismiss controls all change. A chosen item runs its own
 * `onPress`.
 */
import { Menu } from '@base-ui/react/menu';
import { type ComponentProps, cloneElement, type ReactElement, type ReactNode, useState } from 'react';
import { Icon, type IconName } from '../controls/icon.tsx';
import { cx } from '../cx.ts';
import { POPUP_PLACEMENT } from './placement.ts';
import styles from './popup.module.css';
import { useModalDismissControls } from './use-modal-dismiss-controls.ts';

export interface MenuAction {
  key: string;
  type?: undefined;
  label: string;
  icon?: IconName;
  disabled?: boolean;
  destructive?: boolean;
  onPress(): void;
}

/**
 * Only a separator has a truthy `type`, so testing `item.type` is enough to tell the two apart.
 */
export type MenuItem = MenuAction | { key: string; type: 'separator' };

export interface AnchoredMenuProps {
  items: readonly MenuItem[];
  /** The button that opens it. */
  children: ReactElement<ComponentProps<'button'>>;
  disabled?: boolean;
  /** A menu of one item is no choice: unless this is false, the button runs the item at once. */
  runSingleItemDirectly?: boolean;
  onOpen?(): void;
  /** Shown under the items. */
  extra?: ReactNode;
  align?: 'start' | 'end';
}

export function AnchoredMenu({ runSingleItemDirectly = true, ...menu }: AnchoredMenuProps) {
  const { items, children } = menu;
  // Opened, a menu of nothing but dead items would only say that the press was in vain.
  const isDead = !menu.extra && items.every((item) => item.type || item.disabled);
  // An empty list counts as dead too, since `every` holds for no items; `extra` keeps the button
  // alive.
  const disabled = menu.disabled || children.props.disabled || isDead;
  const [first] = items;
  // On this path the clone's `onClick` replaces the button's own, and neither `onOpen` nor `extra`
  // is used. A lone separator doesn't qualify.
  if (runSingleItemDirectly && items.length === 1 && first && !first.type) {
    return cloneElement(children, { onClick: () => first.onPress(), disabled: disabled || first.disabled });
  }
  return <OpeningMenu {...menu} disabled={disabled} />;
}

function OpeningMenu({ items, children, disabled, onOpen, extra, align = 'end' }: AnchoredMenuProps) {
  const [open, setOpen] = useState(false);
  useModalDismissControls({ visible: open, onDismiss: () => setOpen(false) });

  // `onOpen` runs before the menu is drawn open, and not on closing.
  function change(next: boolean) {
    if (next) onOpen?.();
    setOpen(next);
  }

  // React passes events from a portal up to the component's parents, so the popup stops its
  // clicks: otherwise choosing an item would also press a row around the button.
  return (
    <Menu.Root open={open} onOpenChange={change} disabled={disabled}>
      <Menu.Trigger render={children} />
      <Menu.Portal>
        <Menu.Positioner {...POPUP_PLACEMENT} align={align} className={styles.positioner}>
          <Menu.Popup className={cx(styles.popup, styles.menu)} onClick={(event) => event.stopPropagation()}>
            {items.map((item) =>
              item.type ? (
                <Menu.Separator key={item.key} className={styles.rule} />
              ) : (
                <Action key={item.key} item={item} />
              ),
            )}
            {extra && <div className={styles.extra}>{extra}</div>}
          </Menu.Popup>
        </Menu.Positioner>
      </Menu.Portal>
    </Menu.Root>
  );
}

function Action({ item }: { item: MenuAction }) {
  return (
    <Menu.Item
      disabled={item.disabled}
      className={cx(styles.item, item.destructive && styles.destructive)}
      onClick={() => item.onPress()}
    >
      {item.icon && <Icon name={item.icon} size={18} />}
      {item.label}
    </Menu.Item>
  );
}
