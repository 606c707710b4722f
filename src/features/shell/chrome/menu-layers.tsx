/*
 * Shows the drawer or the profile above the page, as the caller's `open` says. It holds no state:
 * closing and switching go out through `onOpen`, and the caller passes the new value back in.
 */
import type { ComponentType } from 'react';
import { Modal } from '#ui/index.ts';
import { later } from '#ui/later.tsx';
import styles from './tabs-layout.module.css';

export const ProfileModal = later(async () => (await import('../profile-modal.tsx')).ProfileModal);

/**
 * One value for both layers, so opening the profile from the drawer closes the drawer in the same
 * step.
 */
export type MenuLayer = 'drawer' | 'profile' | null;

interface MenuLayersProps {
  open: MenuLayer;
  onOpen(layer: MenuLayer): void;
  navigation: ComponentType<{ onToggle(): void; onChosen(): void; onOpenProfile(): void }>;
}

/** What a workspace's menu opens above the page: itself, where it has no place beside it, and the profile. */
export function MenuLayers({ open, onOpen, navigation: Navigation }: MenuLayersProps) {
  const close = () => onOpen(null);
  return (
    <>
      <Modal
        visible={open === 'drawer'}
        onClose={close}
        placement="full"
        aria-label="App drawer"
        className={styles.drawer}
      >
        <Navigation onToggle={close} onChosen={close} onOpenProfile={() => onOpen('profile')} />
      </Modal>
      <ProfileModal visible={open === 'profile'} onClose={close} />
    </>
  );
}
