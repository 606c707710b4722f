/*
 * Draws a placeholder page whose title comes from the route's path. useWayOn chooses one main
 * destination from the session, the role and the workspace mode, and its button is left out when
 * it would lead to the page already in view. Outside the tabs, signed-in users also get a way to
 * sign out, and with an outlet open a way to the outlet picker.
 */
import { usePermission } from '#features/auth/use-permission.ts';
import type { Path } from '#platform/navigation.ts';
import { SIGN_IN_ROUTE } from '#services/auth/hooks.ts';
import { isBareTeamMemberRole } from '#services/auth/permissions/jobs.ts';
import { OUTLET_PICKER_HREF, pathsMatch, REGISTER_HREF, TILL_HOME_HREF } from '#services/navigation/paths.ts';
import { useAuthStore } from '#stores/auth-store.ts';
import { isFieldWorkspace, useWorkspaceModeStore } from '#stores/workspace-mode-store.ts';
import { Button, EmptyState, Page, Row } from '#ui/index.ts';
import { router, useRoute, useSafeBackHandler } from '../navigation.tsx';
import { signOut } from '../sign-out.ts';
import { plannedScreenTitle } from './planned-screens.ts';
import { isTabRoute } from './route-table.ts';

function useWayOn(): { title: string; href: Path } {
  const { isAuthenticated, selectedStore } = useAuthStore();
  // This hook and the next run before the first return, because React needs the same hooks at each
  // render.
  const inField = useWorkspaceModeStore(isFieldWorkspace);
  const { role } = usePermission();
  if (!isAuthenticated) return { title: 'Sign in', href: SIGN_IN_ROUTE };
  // The order of the tests decides: a bare team member without an outlet is sent to choose one,
  // not to 'Home'.
  if (!selectedStore) return { title: 'Choose an outlet', href: OUTLET_PICKER_HREF };
  if (isBareTeamMemberRole(role)) return { title: 'Home', href: TILL_HOME_HREF };
  return inField
    ? { title: 'Open customers', href: '/(tabs)/customers' }
    : { title: 'Open the register', href: REGISTER_HREF };
}

/** Stands in for a screen that this version does not have, and shows the ways on. */
export default function PlannedScreen() {
  const route = useRoute();
  const goBack = useSafeBackHandler();
  const wayOn = useWayOn();
  const { isAuthenticated, selectedStore } = useAuthStore();
  const title = plannedScreenTitle(route.path);
  const outsideTabs = !isTabRoute(route);
  // Back is offered at a depth above 0, where an earlier screen lies beneath; a tab screen gets no
  // Back at any depth.
  return (
    <Page title={title} onBack={outsideTabs && route.depth > 0 ? goBack : undefined}>
      <EmptyState icon="construct-outline" title="This screen comes in a later version">
        <Row gap="sm" justify="center" wrap>
          {!pathsMatch(wayOn.href, route.pathname) && (
            <Button title={wayOn.title} onPress={() => router.push(wayOn.href)} />
          )}
          {outsideTabs && isAuthenticated && selectedStore && (
            <Button variant="outline" title="Choose an outlet" onPress={() => router.push(OUTLET_PICKER_HREF)} />
          )}
          {outsideTabs && isAuthenticated && <Button variant="outline" title="Sign Out" onPress={signOut} />}
        </Row>
      </EmptyState>
    </Page>
  );
}
