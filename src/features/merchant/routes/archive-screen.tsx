/*
 * Gathers links to superseded and comparison screens under group headings, as cards of rows. The
 * groups come from the navigation lists of the kit, so a change to those lists shows up here
 * without an edit. Pressing a row pushes its page, which leaves the archive behind it for Back.
 */
import { usePermission } from '#features/auth/use-permission.ts';
import { NavIcon } from '#features/shell/chrome/nav-icons.tsx';
import { router } from '#features/shell/navigation.tsx';
import { Card, FORM_SCREEN_SETTINGS_MAX_WIDTH, ListRow, MetaTitle, Stack } from '#ui/index.ts';
import {
  filterMerchantNavItemsByPermission,
  MERCHANT_NAV_LEGACY_ITEMS,
  MerchantPage,
  PRICING_DESIGN_ITEMS,
  REPORTS_NAV_LEGACY_ITEMS,
  TILL_NAV_FULFILMENT_LEGACY_ITEMS,
  TILL_NAV_LEGACY_ITEMS,
} from '../kit/index.ts';

export function MerchantArchiveScreen() {
  const { can } = usePermission();
  // Only the reports are narrowed by the user's permissions; the other lists are shown whole. The
  // filter at the end comes after that narrowing, so a user who may see no report gets no
  // "Reports" heading above an empty card. Titles serve as React keys below and must stay unique.
  const groups = [
    { title: 'Till inventory', items: TILL_NAV_LEGACY_ITEMS },
    { title: 'Till fulfilment', items: TILL_NAV_FULFILMENT_LEGACY_ITEMS },
    { title: 'Reports', items: filterMerchantNavItemsByPermission(REPORTS_NAV_LEGACY_ITEMS, can) },
    { title: 'Control Centre', items: MERCHANT_NAV_LEGACY_ITEMS },
    { title: 'Pricing designs', items: PRICING_DESIGN_ITEMS },
  ].filter(({ items }) => items.length > 0);
  return (
    <MerchantPage
      eyebrow="Archive"
      subtitle="Superseded till inventory, till fulfilment comparison screens, and Control Centre split views. They remain available for comparison and deep links."
      maxWidth={FORM_SCREEN_SETTINGS_MAX_WIDTH}
    >
      {groups.map(({ title, items }) => (
        <Stack key={title} gap="sm">
          <MetaTitle as="h2" uppercase>
            {title}
          </MetaTitle>
          <Card padded={false}>
            {items.map(({ key, href, icon, label, description }) => (
              <ListRow
                key={key}
                variant="inset"
                leading={<NavIcon name={icon} />}
                title={label}
                subtitle={description}
                showChevron
                onPress={() => router.push(href)}
              />
            ))}
          </Card>
        </Stack>
      ))}
    </MerchantPage>
  );
}
