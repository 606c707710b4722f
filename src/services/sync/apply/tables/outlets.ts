/*
 * Builds the appliers for outlets and for the people, roles and devices that belong to them, with
 * merchants and stores ahead of the rest. Tables without special needs take what `mirror` gives by
 * default, and the others replace just its write or its removal step.
 */
import { SQL_DROP_DEVICE_MADE_MEMBER } from '#services/auth/passcodes/local-users.ts';
import { applyIncomingStockAuthority } from '#services/inventory/floor-stock.ts';
import { type Applier, mapped, markDeleted, mirror } from '../applier.ts';
import { applyMappedRows } from '../mapped-row.ts';
import { runForEach, textOf } from '../stored-rows.ts';

const switchedOffOnDelete = (table: 'merchant_members' | 'role_definitions') =>
  mirror(table, { remove: markDeleted(table, { switchOff: true }) });

const storeSettings = mirror('store_settings', {
  async write(rows, { db, now }) {
    for (const row of rows) {
      const storeId = textOf(row.store_id ?? row.tenant_id);
      // The authority is settled for each store before its settings are written, and the result
      // replaces the value that the row brought. That is why the rows go one at a time.
      const stock_authority = await applyIncomingStockAuthority(db, storeId, row.stock_authority);
      await applyMappedRows(db, 'store_settings', [{ ...row, stock_authority }], {}, now);
    }
  },
});

const users = mirror('users', {
  write: mapped('users', { from: { role: (user) => user.role ?? 'staff' }, preserveIfNull: ['account_kind'] }),
  // The user's row stays and turns inactive, so older records that name the user still find it.
  remove: (rows, { db }) =>
    runForEach(db, 'UPDATE users SET is_active = 0, updated_at = ? WHERE id = ?', rows, ['deleted_at', 'id']),
});

const storeMembers = mirror('store_members', {
  async write(rows, { db, now }) {
    // The cloud's membership is stored before the statement below runs with its store, user and
    // id.
    await applyMappedRows(db, 'store_members', rows, { preserveIfNull: ['role_version', 'role_updated_at'] }, now);
    await runForEach(db, SQL_DROP_DEVICE_MADE_MEMBER, rows, ['store_id', 'user_id', 'id']);
  },
  remove: markDeleted('store_members', { switchOff: true }),
});

export const OUTLET_APPLIERS: Applier[] = [
  mirror('merchants'),
  mirror('stores', {
    write: mapped('stores', {
      from: { platform_channel_id: (store) => store.platform_channel_id ?? store.platform_category_id },
    }),
  }),
  storeSettings,
  users,
  switchedOffOnDelete('role_definitions'),
  switchedOffOnDelete('merchant_members'),
  storeMembers,
  mirror('store_devices'),
];
