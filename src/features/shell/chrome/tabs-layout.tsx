import { Fragment, type ReactNode } from 'react';
import { useAuthStore } from '#stores/auth-store.ts';

export function TabsLayout({ children }: { children?: ReactNode }) {
  const session = useAuthStore((state) => `${state.user?.id}:${state.selectedStore?.id}`);
  return <Fragment key={session}>{children}</Fragment>;
}
