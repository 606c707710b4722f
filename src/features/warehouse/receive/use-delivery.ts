// What is entered of a delivery, and its way to the cloud.
import { useState } from 'react';
import { usePermission, useSeesCost } from '#features/auth/use-permission.ts';
import { agreesToCosts, costDoubtText } from '#features/catalog/cost-doubt.ts';
import { showSaveFailure } from '#features/inventory/show-save-failure.ts';
import { notedFields } from '#features/shared/use-kept.ts';
import { router } from '#features/shell/navigation.tsx';
import { useTillCurrency } from '#features/till/use-till-currency.ts';
import { localDateString } from '#lib/dates.ts';
import { newSyncUuid } from '#lib/ids.ts';
import { errorMessage } from '#lib/values.ts';
import {
  checkedEntry,
  doubtfulCostOf,
  type ReceiveLine,
  type ReceiveProgress,
  saveReceiveEntry,
  withdrawEntry,
} from '#services/warehouse/receive-entry.ts';
import { showInfo, useAction } from '#ui/index.ts';
import { usePaper } from '../lines/use-paper.ts';

export const LIST = '/warehouse/stock-receive';

interface Delivery {
  supplierId: string | null;
  reference: string;
  /** Today, until another day is chosen. */
  expectedDate?: string;
  warehouseId?: string;
  lines: ReceiveLine[];
  /** From the first try on. */
  progress?: ReceiveProgress;
}

const BLANK_DELIVERY: Delivery = { supplierId: null, reference: '', lines: [] };

export function useDelivery(storeId: string | undefined, onDone: () => void) {
  const currency = useTillCurrency();
  const { guard } = usePermission();
  const seesCost = useSeesCost();
  const form = usePaper<ReceiveLine, Delivery>(`delivery:${storeId}`, BLANK_DELIVERY);
  const { paper, change: changePaper, warehouse } = form;
  // The default date is worked out at each render and is not stored, so a form left open overnight
  // moves on to the new day. A day that was chosen stays.
  const { supplierId, reference, expectedDate = localDateString(), lines } = paper;
  const [tried, setTried] = useState(false);
  // Goes on from the progress kept with the paper, or starts one with a new key. What is noted
  // during a save is written into the paper, so a later try finds it there, `entryId` included.
  const noteProgress = () =>
    notedFields(paper.progress ?? { key: newSyncUuid() }, (progress) => changePaper({ progress }));
  const destinationId = warehouse?.id ?? null;

  // Clears first: `onDone` mounts a new form, which would otherwise start with the old paper.
  function startAnew(): void {
    form.clear();
    onDone();
  }

  // Null for users who do not see costs, so they get neither the hint on the row nor the question
  // on saving.
  function doubtOn(line: ReceiveLine): string | null {
    const doubt = seesCost && doubtfulCostOf(line);
    return doubt ? costDoubtText(doubt, currency) : null;
  }

  const isSaved = Boolean(paper.progress?.entryId);
  const save = useAction(async () => {
    if (!guard('warehouse', 'update')) return;
    setTried(true);
    const entry = { storeId, supplierId, destinationId, reference, expectedDate, lines, seesCost };
    // Returning an empty array drops a line without a doubt, so `doubts` holds one text for each
    // doubtful line.
    const doubts = lines.flatMap((line) => {
      const doubt = doubtOn(line);
      return doubt ? `${line.product?.name}: ${doubt}` : [];
    });
    try {
      // An entry that is already saved skips the check and the question. For a new one the check
      // comes first, so what it throws is reported before anyone is asked about costs. Declining
      // ends here with the form untouched.
      if (!isSaved && checkedEntry(entry) && !(await agreesToCosts(doubts))) return;
      await saveReceiveEntry(entry, noteProgress());
    } catch (error) {
      return showSaveFailure(error, 'Failed to save receive stock entry');
    }
    // Reached only after success, since a failure returns above and keeps what was typed.
    startAnew();
    router.replace(LIST);
  });
  const correct = useAction(async () => {
    try {
      await withdrawEntry(noteProgress());
    } catch (error) {
      showInfo('The entry could not be changed', errorMessage(error));
    }
  });
  // False while a save runs, so the waiting banner goes during a retry, but `locked` stays true.
  const isWaiting = isSaved && !save.busy;
  const locked = save.busy || isSaved;

  return {
    ...form,
    entered: { supplierId, destinationId, reference, expectedDate, lines },
    tried,
    seesCost,
    currency,
    doubtOn,
    save,
    correct,
    startAnew,
    /** Saved, while nobody knows whether it was posted. */
    isWaiting,
    locked,
  };
}
