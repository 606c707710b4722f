import { createContext, use } from 'react';
import { IconButton } from '#ui/index.ts';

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

/** For the `leading` place of a tab screen's header. */
export function DrawerButton() {
  const drawer = use(DrawerProvider);
  if (!drawer || drawer.hasSideNavigation) return null;
  return <IconButton icon="menu-outline" label="Open app drawer" onPress={drawer.openDrawer} />;
}
