/*
 * Hosts the three assignment views behind a row of chips and opens on the one the route asks for.
 * Route parameters are parsed into a view, a mode and a customer, which only seed the workstation;
 * after that the chips decide. The covers and history views are mounted on demand, while the
 * transfer view stays mounted throughout.
 */
import { Activity, useState } from 'react';
import { useLocalQuery } from '#features/shared/use-local-query.ts';
import { useRouteParams, useSafeBackHandler } from '#features/shell/navigation.tsx';
import { firstText } from '#lib/values.ts';
import { countOpenAssignmentCovers, getAssignmentCustomer } from '#services/customers/books/assignment.ts';
import { useAuthStore } from '#state/auth-store.ts';
import { FilterChip, HorizontalCarouselScrollView, LoadState, OfflineNotice, Page, useResponsive } from '#ui/index.ts';
import { ActiveCovers } from './active-covers.tsx';
import {
  ASSIGNMENT_VIEWS,
  type AssignmentMode,
  type AssignmentView,
  assignmentViewTexts,
  parseAssignmentMode,
  parseAssignmentView,
} from './assignment-labels.ts';
import { TransferHistory } from './transfer-history.tsx';
import { TransferView } from './transfer-view.tsx';

interface WorkstationProps {
  storeId: string;
  initialView: AssignmentView;
  initialMode: AssignmentMode;
  customerId: string | null;
}

function AssignmentWorkstation({ storeId, initialView, initialMode, customerId }: WorkstationProps) {
  // The prop counts only at mount; a later change takes effect through the key that
  // `AssignmentScreen` sets.
  const [view, setView] = useState(initialView);
  const { isMobile } = useResponsive();
  // Counted here and not in the covers view, so the chip can show the number while another view is
  // open.
  const openCovers = useLocalQuery((db) => countOpenAssignmentCovers(storeId, db), [storeId]);
  // Looks up the customer named in the route, or gives null when there is none. The result only
  // seeds the transfer view, hence a single load.
  const asked = useLocalQuery(
    async (db) => (customerId ? getAssignmentCustomer(storeId, customerId, db) : null),
    [storeId, customerId],
    { once: true },
  );

  // The page scrolls for covers and history but not for transfer, whose customer list is a virtual
  // list in a pane of its own.
  return (
    <Page
      subtitle="Cover while away and transfer ownership — not a stock move."
      scrollable={view !== 'transfer'}
      onBack={useSafeBackHandler()}
    >
      <HorizontalCarouselScrollView role="group" aria-label="Assignment views">
        {ASSIGNMENT_VIEWS.map((each) => (
          <FilterChip
            key={each}
            label={assignmentViewTexts(each, !isMobile).chip}
            count={each === 'covers' ? (openCovers.data ?? null) : undefined}
            selected={each === view}
            onPress={() => setView(each)}
          />
        ))}
      </HorizontalCarouselScrollView>
      <OfflineNotice>Connect to start a cover or transfer ownership.</OfflineNotice>
      {view === 'covers' && <ActiveCovers storeId={storeId} />}
      {view === 'history' && <TransferHistory storeId={storeId} />}
      {/* Hidden, not removed: a look at the covers must not lose what was ticked. */}
      <Activity mode={view === 'transfer' ? 'visible' : 'hidden'}>
        <LoadState of={asked}>
          {(customer) => <TransferView storeId={storeId} initialMode={initialMode} initialCustomer={customer} />}
        </LoadState>
      </Activity>
    </Page>
  );
}

export function AssignmentScreen() {
  const storeId = useAuthStore((auth) => auth.selectedStore?.id);
  const { view, mode, customerId } = useRouteParams();
  // Nothing is drawn without a store. The key joins the store with the route parameters, so a
  // change in one of them starts a fresh workstation; otherwise the old view, mode and ticks would
  // stay under a new link.
  return (
    storeId && (
      <AssignmentWorkstation
        key={[storeId, view, mode, customerId].join()}
        storeId={storeId}
        initialView={parseAssignmentView(view)}
        initialMode={parseAssignmentMode(mode)}
        customerId={firstText(customerId)}
      />
    )
  );
}
