/*
 * Offers the institution and department pickers for a customer draft. Institutions are read from
 * the local database by the hook and handed in by the caller, while departments are read here for
 * the chosen institution. When the device is online, each list also starts a refresh that is not
 * awaited, so the pickers show what the local query returns. The chosen institution decides which
 * departments can be offered, so both values live in the same form.
 */
import { useEffect } from 'react';
import { useLocalQuery } from '#features/shared/use-local-query.ts';
import { useNetworkStatus } from '#platform/use-network-status.ts';
import { customerOrgFieldCopy } from '#services/customers/form/inputs.ts';
import {
  formatAssignedDates,
  getDepartmentLabel,
  listDepartments,
  listInstitutions,
  refreshDepartments,
  refreshInstitutions,
} from '#services/customers/institutions.ts';
import { SearchableSelect } from '#ui/index.ts';
import type { DraftForm } from './draft-fields.tsx';

const NONE = { id: 'none', label: 'None' };

/**
 * The picker needs a real id for its None row while the draft stores null: 'none' becomes null,
 * and 'abc' stays 'abc'.
 */
const idOrNull = (id: string) => (id === NONE.id ? null : id);

/** What the device has at once, and what the cloud adds to it. */
export function useInstitutions(storeId: string) {
  const { isOnline } = useNetworkStatus();
  useEffect(() => {
    if (isOnline) void refreshInstitutions(storeId);
  }, [storeId, isOnline]);
  return useLocalQuery((db) => listInstitutions(storeId, db), [storeId]).data ?? [];
}

interface OrganisationFieldsProps {
  form: DraftForm;
  partyType: string;
  institutions: ReturnType<typeof useInstitutions>;
}

/**
 * Choosing another institution also clears the department, which belonged to the old one. Choosing
 * the same one again is ignored, so the department survives.
 */
export function OrganisationFields({ form, partyType, institutions }: OrganisationFieldsProps) {
  const { institutionId, departmentId } = form.values;
  const { isOnline } = useNetworkStatus();
  // Only a person's institution counts here; for other party types this is null, which also stops
  // the refresh below.
  const employerId = partyType === 'person' ? institutionId : null;
  useEffect(() => {
    if (isOnline && employerId) void refreshDepartments(employerId);
  }, [employerId, isOnline]);
  const { data: departments = [] } = useLocalQuery((db) => listDepartments(employerId, db), [employerId]);
  // Stands after the hooks, because React needs the same hooks to run on each render.
  if (partyType === 'business' || institutions.length === 0) return null;

  const { required, ...copy } = customerOrgFieldCopy(partyType);
  return (
    <>
      <SearchableSelect
        {...copy}
        {...form.errorAt('institutionId')}
        options={[...(required ? [] : [NONE]), ...institutions.map(({ id, name }) => ({ id, label: name }))]}
        value={institutionId}
        onChange={(id) => id !== institutionId && form.set({ institutionId: idOrNull(id), departmentId: null })}
      />
      {departments.length > 0 && (
        <SearchableSelect
          label={getDepartmentLabel(institutions.find(({ id }) => id === institutionId))}
          placeholder={NONE.label}
          options={[
            NONE,
            ...departments.map(({ id, name, assigned_dates }) => ({
              id,
              label: name,
              meta: formatAssignedDates(assigned_dates) ?? undefined,
            })),
          ]}
          value={departmentId}
          onChange={(id) => form.set({ departmentId: idOrNull(id) })}
        />
      )}
    </>
  );
}
