import { usePermission } from '#features/auth/use-permission.ts';
import type { RouteParams } from '#platform/navigation.ts';
import { LinkButton } from '#ui/index.ts';
import { type Path, pathOf, router } from './navigation.tsx';
import { mayOpen, titleOf } from './routing/pages.ts';

interface PageNameProps {
  of: Path;
  children?: string;
  /** Asked for with each press. */
  params?(): RouteParams;
}

/** A page's name within a sentence. It opens the page, for those who may. */
export function PageName({ of: pathname, children = titleOf(pathname), params }: PageNameProps) {
  const { can } = usePermission();
  const open = () => router.push(pathOf({ pathname, params: params?.() }));
  return mayOpen(pathname, can) ? <LinkButton onPress={open}>{children}</LinkButton> : children;
}
