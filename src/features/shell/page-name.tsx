import { usePermission } from '#features/auth/use-permission.ts';
import { LinkButton } from '#ui/index.ts';
import { type Path, router } from './navigation.tsx';
import { mayOpen, titleOf } from './routing/pages.ts';

/** A page's name within a sentence. It opens the page, for those who may. */
export function PageName({ of: path, children = titleOf(path) }: { of: Path; children?: string }) {
  const { can } = usePermission();
  return mayOpen(path, can) ? <LinkButton onPress={() => router.push(path)}>{children}</LinkButton> : children;
}
