// What the field home knows of the rep's customers, as against their own visits.
import { usePermission } from '#features/auth/use-permission.ts';
import { useLocalQuery } from '#features/shared/use-local-query.ts';
import { isSalesRepJob } from '#services/auth/permissions/jobs.ts';
import {
  EMPTY_FIELD_REP_OUTSTANDING,
  loadFieldRepOutstanding,
  readLocalFieldRepOutstanding,
} from '#services/field/home/outstanding.ts';
import { countLocalRecruiting } from '#services/field/home/recruiting.ts';

/** A failed load keeps the last figures. On a weak signal the device's own stand in until the cloud has answered. */
export function useFieldRepOutstanding(storeId: string, agentUserId: string) {
  const [rep, deps] = [{ storeId, agentUserId }, [storeId, agentUserId]];
  const asked = useLocalQuery((db) => loadFieldRepOutstanding(rep, db), deps);
  const local = useLocalQuery((db) => readLocalFieldRepOutstanding(rep, db), deps);
  const known = asked.data ?? local.data;
  return {
    ...(known ?? EMPTY_FIELD_REP_OUTSTANDING),
    /** Only the device knows since when a balance is open. */
    datedTickets: local.data?.tickets ?? [],
    loading: !known && !asked.error,
    error: asked.error,
    reload: asked.reload,
  };
}

export function useFieldHomeMyCustomers({ storeId, userId }: { storeId: string; userId: string }) {
  const { role } = usePermission(storeId);
  const { data, error } = useLocalQuery((db) => countLocalRecruiting({ storeId, userId }, db), [storeId, userId]);
  return { visible: isSalesRepJob(role) && !error, recruited: data?.created ?? 0, book: data?.owned ?? 0 };
}
