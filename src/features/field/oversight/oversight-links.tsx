/*
 * Builds the menu that leads from one field page to the others. The links are narrowed to what the
 * user may open, without the page they are on.
 */
import { usePermission } from '#features/auth/use-permission.ts';
import { router, useRoute } from '#features/shell/navigation.tsx';
import { mayOpen, titleOf } from '#features/shell/routing/pages.ts';
import { AnchoredMenu, IconButton } from '#ui/index.ts';

/**
 * Each key serves as route, permission check and title lookup; the array order is the menu order.
 */
const LINKS = [
  { key: '/store/field-plan', icon: 'flag-outline' },
  { key: '/store/today-roster', icon: 'sunny-outline' },
  { key: '/store/open-visits', icon: 'walk-outline' },
  { key: '/agent-map', icon: 'location-outline' },
  { key: '/store/field-ledger', icon: 'reader-outline' },
  { key: '/store/field-stock', icon: 'truck-outline' },
  { key: '/users', icon: 'people-outline' },
] as const;

/** The manager's other field pages, as far as they may open them. */
export function useOversightLinks() {
  const { can } = usePermission();
  const { pathname } = useRoute();
  // Filtering comes before labelling, so titles are looked up just for links that stay.
  return LINKS.filter(({ key }) => key !== pathname && mayOpen(key, can)).map((link) => ({
    ...link,
    label: titleOf(link.key),
    onPress: () => router.push(link.key),
  }));
}

export const OversightMenu = () => (
  <AnchoredMenu items={useOversightLinks()} runSingleItemDirectly={false}>
    <IconButton icon="ellipsis-horizontal" label="Other field pages" />
  </AnchoredMenu>
);
