/*
 * Closes a rep's own visit, and asks whether a visit that is still open should go on. Three local
 * reads tell the modal what was done, whether the visit may be discarded and whether it was begun
 * here. Ending and discarding share one action: it asks about the cart, writes, and only then
 * drops the visit and tells the parent. The prompt keeps no state, so its parent decides where
 * Continue and End visit lead.
 */
import { useState } from 'react';
import type { LocalDb } from '#db/types.ts';
import { useLocalQuery } from '#features/shared/use-local-query.ts';
import { errorMessage } from '#lib/values.ts';
import {
  type AgentVisit,
  discardBlankVisit,
  endVisit,
  getVisitBreakdown,
  visitHasWork,
  wasBegunHere,
} from '#services/field/agent-visit-service.ts';
import { dropVisit } from '#services/field/visits/cart-visit.ts';
import {
  END_VISIT_FAILED_TITLE,
  isBlankVisitBreakdown,
  type UnproductiveReason,
} from '#services/field/visits/productivity.ts';
import { formatVisitDuration } from '#services/field/visits/visit.ts';
import { Button, Sheet, showInfo, Text, useAction } from '#ui/index.ts';
import { EndVisitModal } from '../end-visit-modal.tsx';
import { agreesToLoseCart } from '../gate/agrees-to-lose-cart.ts';

interface EndOwnVisitProps {
  visit: AgentVisit;
  currency: string;
  onCancel(): void;
  onEnded(): void;
}

/** Ends the visit. One at which nothing was done ends with a reason, or is discarded as begun by mistake. */
export function EndOwnVisit({ visit, currency, onCancel, onEnded }: EndOwnVisitProps) {
  const load = (db?: LocalDb) =>
    Promise.all([getVisitBreakdown(visit.id, db), visitHasWork(visit.id, db), wasBegunHere(visit.id, db)]);
  const work = useLocalQuery(load, [visit.id]);
  const [breakdown, hasWork, isBegunHere] = work.data ?? [];
  // Both reads have to agree: with an empty breakdown but hasWork true, blank is false and the
  // modal gets no onDiscard.
  const blank = isBlankVisitBreakdown(breakdown) && !hasWork;
  const [discarding, setDiscarding] = useState(false);

  // The reason counts only on the ending path; once discarding is set, it is left unused.
  const end = useAction(async (unproductiveReason: UnproductiveReason | null) => {
    if (!(await agreesToLoseCart())) return;
    const own = { visitId: visit.id, storeId: visit.store_id, agentUserId: visit.agent_user_id };
    try {
      // A throw here skips dropVisit and onEnded, so after a failed write the visit is kept and
      // the modal stays up for another try.
      await (discarding ? discardBlankVisit(own) : endVisit({ ...own, unproductiveReason }));
      dropVisit();
      onEnded();
    } catch (error) {
      showInfo(END_VISIT_FAILED_TITLE, errorMessage(error, 'Could not end visit'));
    }
  });

  return (
    <EndVisitModal
      visible={!work.loading}
      durationLabel={formatVisitDuration(visit.started_at)}
      breakdown={breakdown}
      currencyCode={currency}
      blank={discarding}
      begunElsewhere={blank && !isBegunHere}
      onDiscard={blank ? () => setDiscarding(true) : undefined}
      ending={end.busy}
      onCancel={onCancel}
      onConfirm={end.run}
    />
  );
}

export const StillAtStopPrompt = (props: { visible: boolean; onContinue(): void; onEndVisit(): void }) => (
  <Sheet
    visible={props.visible}
    title="Still at this visit?"
    onClose={props.onContinue}
    footer={
      <>
        <Button size="lg" variant="secondary" title="End visit" onPress={props.onEndVisit} />
        <Button size="lg" title="Continue" onPress={props.onContinue} />
      </>
    }
  >
    <Text as="p">You can keep working here, or end this visit.</Text>
  </Sheet>
);
