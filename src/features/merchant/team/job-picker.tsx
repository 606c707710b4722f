/*
 * Provides two controlled pickers for a team member's job: one for the role with its extra packs,
 * the other for the van inventory of a sales rep. Neither keeps a choice of its own; each reports
 * a complete new value to its parent, which passes it back in. The van picker does load the
 * existing inventories for the member's store.
 */
import { useCloudQuery } from '#features/shared/use-cloud-query.ts';
import type { FieldStockChoice } from '#services/auth/staff/invitations.ts';
import type { StaffMember } from '#services/auth/staff/staff-member.ts';
import { suggestedRepStockName } from '#services/inventory/field-stock-api.ts';
import { type JobAssignment, jobOptions } from '#services/merchant/job-change.ts';
import { vanInventoriesQuery } from '#services/merchant/queries.ts';
import { BEYOND_OWN_RIGHTS, type MerchantRole, type RolePack } from '#services/merchant/role-packs.ts';
import { Checkbox, Choices, LoadState, Section, TextField } from '#ui/index.ts';
import { TEAM_REP_STOCK_LABEL, TEAM_SALES_REP_LABEL } from './team-view.ts';

interface PickerProps {
  value: JobAssignment;
  onChange(value: JobAssignment): void;
  personas: readonly MerchantRole[];
  /**
   * When left out or empty, the section of extras is not shown, though `packIds` in the value stay
   * as they are.
   */
  packs?: readonly RolePack[];
  disabled?: boolean;
}

/**
 * Uses the first text that is not empty: the names of the pack's items, then its description, then
 * "Custom pack". An item without a display name shows its role key.
 */
const packLine = ({ items, description }: RolePack) =>
  items.map((item) => item.display_name ?? item.role_key).join(', ') || description || 'Custom pack';

export function StaffJobPicker({ value, onChange, personas, packs = [], disabled }: PickerProps) {
  // Copies the value instead of changing it, and leaves the role alone. With packs [a, b],
  // unticking a gives [b], and ticking it again gives [b, a].
  const tick = (id: string, on: boolean) =>
    onChange({ ...value, packIds: on ? [...value.packIds, id] : value.packIds.filter((each) => each !== id) });
  return (
    <>
      <Choices
        label="Job"
        options={jobOptions(personas)}
        value={value.roleKey}
        onChange={(roleKey) => onChange({ ...value, roleKey })}
        disabled={disabled}
      />
      {packs.length > 0 && (
        <Section title="Extra (optional)">
          {packs.map((pack) => (
            <Checkbox
              key={pack.id}
              label={pack.name}
              hint={pack.grantable ? packLine(pack) : `${packLine(pack)}. ${BEYOND_OWN_RIGHTS}`}
              checked={value.packIds.includes(pack.id)}
              onChange={(on) => tick(pack.id, on)}
              disabled={disabled || !pack.grantable}
            />
          ))}
        </Section>
      )}
    </>
  );
}

/**
 * Shares one list of option ids with the real inventories, so it must never equal the id of one.
 */
const NEW_VAN = 'new';

interface VanProps {
  member: StaffMember;
  /**
   * Null means that nothing is chosen yet, so no option is marked.
   */
  value: FieldStockChoice | null;
  onChange(choice: FieldStockChoice): void;
  disabled?: boolean;
}

export function VanInventoryChoice({ member, value, onChange, disabled }: VanProps) {
  const vans = useCloudQuery(vanInventoriesQuery, { storeId: member.storeId });
  // Empty while loading or after a failure, so creating a new inventory stays possible even when
  // the list is not there. The error then appears below the choices.
  const existing = (vans.data ?? []).map(({ id, name, assignee_name, sku_count }) => ({
    id,
    label: name ?? TEAM_REP_STOCK_LABEL,
    meta: `${assignee_name ? `In use by ${assignee_name}` : 'Unassigned'} · ${sku_count} SKUs`,
  }));
  // Translates between the choice and a single option id: a choice to create maps to the `NEW_VAN`
  // id, and one to assign maps to the inventory's id. Picking "new" fills in a suggested name, and
  // typing in the name field then replaces the name but keeps the mode.
  return (
    <Section title={TEAM_REP_STOCK_LABEL} hint={`The stock that this ${TEAM_SALES_REP_LABEL} sells from.`}>
      <Choices
        label={TEAM_REP_STOCK_LABEL}
        options={[{ id: NEW_VAN, label: 'Create new Van Inventory' }, ...existing]}
        value={value && (value.mode === 'create' ? NEW_VAN : value.id)}
        onChange={(id) =>
          onChange(
            id === NEW_VAN
              ? { mode: 'create', name: suggestedRepStockName(member.displayName) }
              : { mode: 'assign', id },
          )
        }
        disabled={disabled}
      />
      {value?.mode === 'create' && (
        <TextField
          label="Name"
          value={value.name}
          onChange={(name) => onChange({ mode: 'create', name })}
          disabled={disabled}
        />
      )}
      {vans.error && <LoadState of={vans}>{() => null}</LoadState>}
    </Section>
  );
}
