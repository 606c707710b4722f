import { useLocalQuery } from '#features/shared/use-local-query.ts';
import { router } from '#platform/navigation.ts';
import { listActiveStoreVisits } from '#services/field/visits/visit-lists.ts';
import { FIELD_SELL_HUB_HREF } from '#services/navigation/paths.ts';
import { useCartStore } from '#state/cart-store.ts';
import { Banner, Button } from '#ui/index.ts';
import { useFieldIds } from '../gate/field-actor.ts';
import { visitsForTillBanner } from './oversight-models.ts';

/** Reminds somebody who is back at the till of a visit that they left open. */
export function OpenVisitBanner() {
  const { storeId, userId } = useFieldIds();
  const sellingAt = useCartStore((cart) => cart.activeVisit?.visitId);
  const open = useLocalQuery((db) => listActiveStoreVisits(storeId, db), [storeId]).data;
  const [visit] = visitsForTillBanner(open ?? [], userId);
  // Whoever sells at a visit is there: what was read at the last shop would push the goods down for a moment.
  if (!visit || sellingAt) return null;
  const resume = (
    <Button size="sm" variant="secondary" title="Open visit" onPress={() => router.push(FIELD_SELL_HUB_HREF)} />
  );
  return (
    <Banner tone="warning" icon="walk-outline" action={resume}>
      Your visit at {visit.customer_name ?? 'a customer'} is still open.
    </Banner>
  );
}
