/*
 * Derives the photo scope from the user's ids and permissions, and packs store, user and scope
 * into one string for query dependencies, so a change in one of them reloads the photos.
 */
import { usePermission } from '#features/auth/use-permission.ts';
import { storeFieldReportScope } from '#services/field/reports/access.ts';
import { useFieldIds } from '../gate/field-actor.ts';

/** Whose photos the user may see. `key` changes when that does. */
export function usePhotoViewer() {
  const { storeId, userId } = useFieldIds();
  const { can, loading, unresolved } = usePermission();
  const viewer = storeFieldReportScope({ can, userId });
  return {
    storeId,
    viewer,
    can,
    key: [storeId, userId, viewer.scope].join(),
    isKnown: !loading && !unresolved && userId !== '',
  };
}
