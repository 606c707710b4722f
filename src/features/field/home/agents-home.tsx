/*
 * Chooses what a rep sees as home and feeds it. A workspace notice puts the unavailable screen in
 * its place; otherwise the rep's day, location and van are read here and handed down to the
 * dashboard and the duty bar. A visit begins from a tap on the dashboard or from a link's
 * parameters, and both run through one action, so they share its busy state.
 */
import { useEffect, useEffectEvent, useState } from 'react';
import { usePermission } from '#features/auth/use-permission.ts';
import { useLocalQuery } from '#features/shared/use-local-query.ts';
import { useStoreTimezone } from '#features/shared/use-store-timezone.ts';
import { useToday } from '#features/shared/use-today.ts';
import { useDrawer } from '#features/shell/chrome/drawer-context.tsx';
import { router, useRouteParams } from '#features/shell/navigation.tsx';
import { signOut } from '#features/shell/sign-out.ts';
import type { Coordinates } from '#platform/capabilities/location.ts';
import { canReadAllVisits, canRunOwnVisits } from '#services/auth/permissions/field-grants.ts';
import { parseFieldHubAction } from '#services/field/field-links.ts';
import { captureFieldHomeFix } from '#services/field/home/next-stop.ts';
import { loadRepDay } from '#services/field/rep-day.ts';
import { FIELD_SELL_HUB_HREF, OUTLET_PICKER_HREF } from '#services/navigation/paths.ts';
import { useAuthStore } from '#state/auth-store.ts';
import { useAction, useOnShown, useTabTitle } from '#ui/index.ts';
import { beginCustomerVisit } from '../gate/begin-visit.ts';
import { useFieldIds } from '../gate/field-actor.ts';
import { FieldWorkspaceUnavailableScreen } from '../unavailable-screen.tsx';
import { useMyVan } from '../use-my-van.ts';
import { FieldAccountMenu } from './account-menu.tsx';
import { DutyDayBar } from './duty-day-bar.tsx';
import { FieldAgentDemoDashboard } from './field-dashboard.tsx';
import { useDutyActions } from './use-duty-actions.ts';
import { useFieldWorkspaceNotice } from './use-workspace-notice.ts';

function RepHome() {
  useTabTitle();
  const { storeId, userId } = useFieldIds();
  const user = useAuthStore((auth) => auth.user);
  const timezone = useStoreTimezone(storeId);
  const { can, loading } = usePermission();
  const mayVisit = canRunOwnVisits(can);
  const van = useMyVan();
  // Undefined until the van's data is there. It is among the query's keys below, so the day is
  // read again once the location is known.
  const bagLocationId = van.data?.gate.locationId;
  const today = useToday(timezone);
  // The read does not use `today`, but as a key it makes the day load afresh when the date
  // changes.
  const day = useLocalQuery(
    (db) => loadRepDay(storeId, userId, bagLocationId, db),
    [storeId, userId, bagLocationId, today],
  );
  // Until the first read ends, these nulls look the same as a rep without a session. That is why
  // the day bar and `dayToStart` also test `day.data !== undefined`.
  const { activeVisit = null, session = null, undoable = null } = day.data ?? {};
  const duty = useDutyActions({ session, undoable });

  const [fix, setFix] = useState<Coordinates | null>(null);
  const locate = () => void captureFieldHomeFix().then(setFix);
  useOnShown(locate);

  const begin = useAction(beginCustomerVisit);
  // A link's request is taken once: it leaves the address, or coming back would begin another visit.
  const params = useRouteParams();
  // Holds the customer's id when a sale is asked for: startSale "1" with customerId "c7" gives
  // "c7". Without either one it is falsy, and the effect below does nothing.
  const asked = params.startSale === '1' && params.customerId;
  // As an effect event it sees the latest rights and parameters without making the effect run
  // again when they change.
  const followLink = useEffectEvent((customerId: string) => {
    router.replace('/(tabs)/agents');
    // The van's last answer is from when this screen was last shown.
    if (mayVisit) void begin.run(customerId, { action: parseFieldHubAction(params.action), remoteVan: 'ask' });
  });
  // Waits for the rights, because `followLink` clears the address whether or not the rep may
  // visit. Run too early, it could drop the request for good.
  useEffect(() => {
    if (asked && !loading) followLink(asked);
  }, [asked, loading]);

  return (
    <FieldAgentDemoDashboard
      storeId={storeId}
      userId={userId}
      fix={fix}
      readAll={canReadAllVisits(can)}
      activeVisit={
        activeVisit && {
          customerId: activeVisit.customer_id,
          customerName: activeVisit.customer_name,
          startedAt: activeVisit.started_at,
        }
      }
      canBegin={mayVisit}
      dayToStart={mayVisit && day.data !== undefined && session?.status !== 'open'}
      beginning={begin.busy}
      onBeginVisit={(customerId) => void begin.run(customerId, { remoteVan: van.remoteVan })}
      onResumeVisit={() => router.push(FIELD_SELL_HUB_HREF)}
      onRefresh={() => {
        // The caller gets back the van's refresh alone; the day and the location are renewed
        // beside it and not waited for.
        day.reload();
        locate();
        return van.refresh();
      }}
      dutyBar={
        <DutyDayBar
          session={session}
          onVisit={!!activeVisit}
          undoable={undoable}
          timezone={timezone}
          {...duty}
          identity={user}
          canPunch={mayVisit && day.data !== undefined}
          actions={<FieldAccountMenu />}
          onUndoWindowEnd={day.reload}
        />
      }
    />
  );
}

/** A rep's home, and where a visit begins. */
export function AgentsHome() {
  // `RepHome` mounts when there is no notice, so while one stands, none of its reads run and no
  // link is followed.
  const notice = useFieldWorkspaceNotice();
  const { openDrawer } = useDrawer();
  if (!notice) return <RepHome />;
  return (
    <FieldWorkspaceUnavailableScreen
      notice={notice}
      onOpenMenu={openDrawer}
      onSignOut={signOut}
      onSwitchStore={() => router.push(OUTLET_PICKER_HREF)}
    />
  );
}
