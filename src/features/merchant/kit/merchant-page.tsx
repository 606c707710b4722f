import { Fragment, type ReactNode } from 'react';
import { PermissionGate } from '#features/shared/permission-gate.tsx';
import { useRoute } from '#features/shell/navigation.tsx';
import { rightOfPath } from '#features/shell/routing/pages.ts';
import { Page, type PageProps, Placeholder } from '#ui/index.ts';
import { sectionForMerchantPath } from '../shell/nav-items.ts';
import { useMerchantOutletPicker } from '../use-outlet-picker.ts';
import { MerchantOutletPickerChips } from './pieces.tsx';

/** A `Page` that takes its eyebrow from the menu, unless it is given its own. */
export function MerchantPage(props: PageProps) {
  const { pathname } = useRoute();
  return <Page eyebrow={sectionForMerchantPath(pathname)} {...props} />;
}

interface OutletPageProps extends Omit<PageProps, 'children'> {
  /** `storeId` is null for a business without outlets. */
  children(storeId: string | null): ReactNode;
}

/** A page about one outlet at a time: chips to choose it, and the route's right checked again at the chosen one. */
export function MerchantOutletPage({ children, ...page }: OutletPageProps) {
  const { outlets, storeId, selectedOutlet, setManagedStoreId, needsPicker, loading } = useMerchantOutletPicker();
  const right = rightOfPath(useRoute().pathname);
  // No actions and no footer: they would work before the right is known.
  const named: PageProps = selectedOutlet && !needsPicker ? { eyebrow: selectedOutlet.name, ...page } : page;
  const { subtitle, toolbar, actions, footer, onRefresh, ...heading } = named;
  const frame = (state: ReactNode) => <MerchantPage {...heading}>{state}</MerchantPage>;
  const content = (
    <MerchantPage {...named}>
      <MerchantOutletPickerChips scrolls outlets={outlets} selectedId={storeId} onSelect={setManagedStoreId} />
      {loading && !storeId ? <Placeholder /> : <Fragment key={storeId}>{children(storeId)}</Fragment>}
    </MerchantPage>
  );
  if (!right || !storeId) return content;
  return (
    <PermissionGate right={right} storeId={storeId} frame={frame}>
      {content}
    </PermissionGate>
  );
}
