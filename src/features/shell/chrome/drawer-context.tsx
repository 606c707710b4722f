import { createContext, use } from 'react';
import { IconButton } from '#ui/index.ts';
import { WorkspaceStatusGlyph } from '../status/workspace-status-glyph.tsx';
import styles from './tabs-layout.module.css';

interface Drawer {
  openDrawer(): void;
  /** The side navigation is on the screen, so no screen needs a button for the drawer. */
  hasSideNavigation: boolean;
}

export const DrawerProvider = createContext<Drawer | null>(null);

export function useDrawer(): Drawer {
  const drawer = use(DrawerProvider);
  if (!drawer) throw new Error('useDrawer must be used within a DrawerProvider');
  return drawer;
}

/** A page with a title has it already. One without puts it at the start of its top row. */
export function DrawerButton() {
  const drawer = use(DrawerProvider);
  if (!drawer || drawer.hasSideNavigation) return null;
  return (
    <span className={styles.drawerButton}>
      <IconButton icon="menu-outline" iconSize={24} label="Open app drawer" onPress={drawer.openDrawer} />
      <WorkspaceStatusGlyph variant="badge" />
    </span>
  );
}
