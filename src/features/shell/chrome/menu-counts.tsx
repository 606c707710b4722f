import { useEffect, useState } from 'react';
import { whenDatabaseRests } from '#db/rest.ts';
import { useCollectionsDrawerBadge } from '#features/customers/collections/use-collections-badge.ts';
import { useStockAlertsBadge } from '#features/inventory/alerts/use-inventory-alerts.ts';
import { useNewOrdersBadge } from '#features/orders/use-new-order-count.ts';
import { useSetupTasksBadge } from '#features/outlets/setup/use-setup-tasks.ts';

function Counting() {
  useNewOrdersBadge();
  useStockAlertsBadge();
  useSetupTasksBadge();
  useCollectionsDrawerBadge();
  return null;
}

/**
 * Counts once the screen beside the menu has what it shows; until then the menu keeps its last figures. A component of
 * its own, so that a new count redraws only the menu.
 */
export function MenuCounts() {
  const [hasRested, setHasRested] = useState(false);
  useEffect(() => {
    const callOff = whenDatabaseRests(() => setHasRested(true));
    return () => {
      callOff();
      setHasRested(false);
    };
  }, []);
  return hasRested && <Counting />;
}
