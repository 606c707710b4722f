import { expect, test } from 'vitest';
import { keyValueStorage } from '#platform/storage.ts';
import { useAuthStore } from '#state/auth-store.ts';
import { hidePermissionDenied, usePermissionDeniedStore } from '#state/permission-denied-store.ts';
import { defaultJobAssignment } from '../offered.ts';
import { hasFieldOpsGrant } from './field-grants.ts';
import { effectiveCan, loadCachedPermissions } from './grants.ts';
import { canDeactivateFromProductsList, jobMayAutoFetch, jobWithPacksLabel } from './jobs.ts';
import { describePermission } from './permission-wording.ts';
import { noticeForbidden } from './refusals.ts';
import { roleCan } from './role-table.ts';
import { resolvePermissionRoleFromWarmState } from './warm-role.ts';

test.each([
  ['owner', 'loyalty', 'grant_points', true],
  ['merchant_admin', 'products', 'read', false],
  ['team_member', 'products', 'read', false],
  ['constructor', 'products', 'read', false],
  [' Manager ', 'agreed_prices', 'approve', true],
  [' Manager ', 'products', 'read', false],
  ['admin', 'agreed_prices', 'approve', false],
  ['manager', 'settings', 'update', false],
  ['cashier', 'sales', 'void', false],
  ['storekeeper', 'warehouse', 'transfer_out', true],
])('the role table: %s, %s:%s is %s', (role, resource, action, allowed) => {
  expect(roleCan(role, resource, action)).toBe(allowed);
});

test.each([
  { listed: ['sales:void'], role: 'manager', allowed: false },
  { listed: [], role: 'manager', allowed: true },
  { listed: ['sales:void'], role: 'owner', allowed: true },
  { listed: ['products:read'], role: 'team_member', allowed: true },
  { listed: ['sales:void'], known: ['sales:void'], role: 'manager', allowed: true },
  { listed: ['sales:void'], known: ['sales:void'], role: 'team_member', allowed: false },
  { listed: ['sales:void'], known: ['sales:void', 'products:read'], role: 'manager', allowed: false },
])("the server's list $listed decides before the table of $role what it knows: $known", (server) => {
  const { listed, known, role, allowed } = server;
  const grants = { role: null, fullAccess: false, permissions: listed, known, fetchedAt: '' };
  expect(effectiveCan(grants, role, 'products', 'read')).toBe(allowed);
});

test('a list that an earlier version has kept decides only about the rights of its time', () => {
  const kept = { role: 'manager', fullAccess: false, permissions: ['sales:void'], fetchedAt: '' };
  keyValueStorage.setJson('pos:effective_permissions:s:u', kept);
  const grants = loadCachedPermissions('s', 'u');
  expect(effectiveCan(grants, 'manager', 'products', 'read')).toBe(false);
  expect(grants?.known).toContain('products:read');
});

test.each([
  [{ sqliteRole: 'cashier', previousRole: 'manager' }, 'cashier'],
  [{ sqliteRole: 'merchant_admin' }, 'owner'],
  [{ busy: true, previousRole: 'cashier', peekedStoreRole: 'manager' }, 'manager'],
  [{ previousRole: 'cashier' }, null],
  [{ userId: 'u', storeOwnerUserId: 'u' }, 'owner'],
  [{ userId: null, storeOwnerUserId: null }, null],
  [{ busy: true, accountRole: 'owner', hasStoreId: true }, null],
  [{ busy: true, accountRole: 'merchant_admin' }, 'owner'],
])('%o resolves to %s', (state, role) => {
  expect(resolvePermissionRoleFromWarmState(state)).toBe(role);
});

test.each([
  [{ salesRepReadOnly: true, membershipRole: 'owner' }, false],
  [{ membershipRole: 'cashier', canUpdateOrDelete: true }, false],
  [{ userId: 'u', merchantOwnerUserId: 'u' }, true],
  [{ jwtRole: 'Super_Admin' }, true],
  [{ unresolved: true }, true],
  [{}, false],
])('deactivating a product with %o is %s', (input, offered) => {
  expect(canDeactivateFromProductsList(input)).toBe(offered);
});

test('jobs and denials are put into words', () => {
  expect(describePermission('agreed_prices', 'approve')).toBe("You don't have permission to set dynamic prices.");
  expect(describePermission('loyalty', 'grant_points')).toBe("You don't have permission to grant points loyalty.");
  expect(jobWithPacksLabel('manager', [{ name: 'Night' }, { name: '' }, { name: 'Stock' }])).toBe(
    'Manager · Night, Stock',
  );
  expect(defaultJobAssignment('owner').roleKey).toBe('cashier');
  expect([jobMayAutoFetch(' agent ', 'agent_bag'), jobMayAutoFetch('agent', 'field_plan')]).toEqual([true, false]);
  expect([hasFieldOpsGrant(['*'], 'visits', 'read'), hasFieldOpsGrant('*', 'visits', 'read')]).toEqual([true, false]);
});

test.each([
  ['/sync/push', {}, null],
  ['/stores/s1/bootstrap?since=1', {}, null],
  ['/reports', { reason: 'device_blocked' }, null],
  ['/reports', { reason: 'removed' }, null],
  ['/reports', { error: 'No store associated with user' }, null],
  ['/synchronise', { error: ' Forbidden ' }, "You don't have permission to perform this action."],
  ['/orders', { permission: 'orders:refund' }, "You don't have permission to refund orders."],
  [
    '/payouts',
    { code: 'merchant_kyc_required' },
    'Business identity verification must be approved before this action.',
  ],
])('a 403 on %s with %o shows %s', async (path, body, message) => {
  useAuthStore.setState({ isAuthenticated: true });
  hidePermissionDenied();
  await noticeForbidden(path, body);
  const notice = usePermissionDeniedStore.getState();
  expect(notice.visible ? notice.message : null).toBe(message);
});

test('a late 403 shows nothing to somebody who has signed out', async () => {
  useAuthStore.setState({ isAuthenticated: false });
  await noticeForbidden('/orders', {});
  expect(usePermissionDeniedStore.getState().visible).toBe(false);
});
