/*
 * Lists the store's open visits and lets the viewer end one of them. A press on a row or its
 * button stores just the visit's id; the panel finds that visit in the loaded list and mounts a
 * dialog for it. The viewer's own visit goes to the ordinary ending flow, somebody else's to the
 * forced one, which loads the visit's breakdown before it shows. Both dialogs close by clearing
 * the id.
 */
import { useState } from 'react';
import { useLocalQuery } from '#features/shared/use-local-query.ts';
import { useStoreTimezone } from '#features/shared/use-store-timezone.ts';
import { useSafeBackHandler } from '#features/shell/navigation.tsx';
import { useTillCurrency } from '#features/till/use-till-currency.ts';
import { formatStoreDateTime } from '#lib/calendar/index.ts';
import { counted } from '#lib/quantity.ts';
import { errorMessage, firstText } from '#lib/values.ts';
import {
  type AgentVisit,
  endVisit,
  getVisitBreakdown,
  isOwnVisit,
  listActiveStoreVisits,
} from '#services/field/agent-visit-service.ts';
import { formatDutyStartTime } from '#services/field/duty/duty-clock.ts';
import { END_VISIT_FAILED_TITLE, type UnproductiveReason } from '#services/field/visits/productivity.ts';
import { formatVisitDuration } from '#services/field/visits/visit.ts';
import { Avatar, Button, ListRow, StatusBadge, showInfo, useAction } from '#ui/index.ts';
import { EndVisitModal } from '../end-visit-modal.tsx';
import { useFieldIds } from '../gate/field-actor.ts';
import { FieldListPage } from '../list-page/field-list-page.tsx';
import { EndOwnVisit } from '../stop/end-own-visit.tsx';
import { OversightMenu } from './oversight-links.tsx';
import { openVisitStatus, openVisitsModel, repNameOf } from './oversight-models.ts';

/**
 * Passed whole to the list page for when there are no rows.
 */
const EMPTY = {
  icon: 'walk-outline',
  title: 'No leftover visits',
  hint: 'When a Sales Rep leaves a visit open, it shows here so you can force-end it without opening Field home.',
} as const;

/**
 * A missing name still gives the table cell and the card's subtitle a word to show.
 */
const customerOf = (visit: AgentVisit) => firstText(visit.customer_name) ?? 'Customer';

/**
 * Mounted only while a visit of somebody else is chosen, so its breakdown is queried on demand and
 * not for the whole list. The reason picked in the modal arrives through onConfirm, and the
 * action's busy state goes back to the modal as `ending`.
 */
function ForceEndVisit({ visit, currency, onClose }: { visit: AgentVisit; currency: string; onClose(): void }) {
  const { storeId, userId } = useFieldIds();
  const breakdown = useLocalQuery((db) => getVisitBreakdown(visit.id, db), [visit.id]);
  const end = useAction(async (unproductiveReason: UnproductiveReason | null) => {
    try {
      // No position: where the manager sits is not where the visit ended.
      const forced = { agentUserId: userId, allowManage: true, coords: null };
      // The dialog closes only after this resolves. On failure the catch shows the message and
      // leaves the modal open, so the manager can try again or cancel.
      await endVisit({ ...forced, visitId: visit.id, storeId, unproductiveReason });
      onClose();
    } catch (error) {
      showInfo(END_VISIT_FAILED_TITLE, errorMessage(error, 'Could not end visit'));
    }
  });
  // Stays invisible while the breakdown loads, so the manager does not confirm on figures that are
  // still to come.
  return (
    <EndVisitModal
      visible={!breakdown.loading}
      durationLabel={formatVisitDuration(visit.started_at)}
      breakdown={breakdown.data}
      currencyCode={currency}
      forceClose={{ agentName: visit.agent_name, customerName: visit.customer_name }}
      ending={end.busy}
      onCancel={onClose}
      onConfirm={end.run}
    />
  );
}

export function StoreOpenVisitsPanel() {
  const { storeId, userId } = useFieldIds();
  const [currency, timezone] = [useTillCurrency(), useStoreTimezone(storeId)];
  const visits = useLocalQuery((db) => listActiveStoreVisits(storeId, db), [storeId]);
  // Holds the id and not the visit, so the dialog gets the row as the current list has it.
  const [endingId, setEndingId] = useState<string | null>(null);
  // Undefined when no id is set, while the list is loading, or once the visit has left the list;
  // in each case no dialog is mounted.
  const ending = visits.data?.find(({ id }) => id === endingId);
  const close = () => setEndingId(null);
  // Wording, tone and action come from one status object, so the badge, the button and the card
  // cannot disagree about whose visit it is.
  const statusOf = (visit: AgentVisit) => openVisitStatus(visit, userId);
  const began = (visit: AgentVisit) => formatStoreDateTime(visit.started_at, timezone);

  const badge = (visit: AgentVisit) => <StatusBadge label={statusOf(visit).label} tone={statusOf(visit).tone} />;
  // The same button serves both cases and merely picks the visit; which dialog opens is decided in
  // the page's children.
  const action = (visit: AgentVisit) => (
    <Button
      size="sm"
      variant="dangerSoft"
      title={statusOf(visit).action}
      aria-label={statusOf(visit).spoken}
      onPress={() => setEndingId(visit.id)}
    />
  );

  // A hook is called inside this JSX for onBack, so no early return may be put above it: React
  // needs the same hooks in the same order on each render.
  return (
    <FieldListPage<AgentVisit>
      subtitle="Leftover Sales Rep visits. Force-end closes their visit — you cannot continue it."
      onBack={useSafeBackHandler('/store/field-plan')}
      actions={<OversightMenu />}
      rows={visits}
      model={openVisitsModel(userId)}
      searchPlaceholder="Search Sales Rep or customer…"
      metaTitle={(count) => counted(count, 'open visit').toUpperCase()}
      columns={[
        { key: 'rep', label: 'Sales Rep', flex: 1, render: repNameOf },
        { key: 'customer', label: 'Customer', flex: 1, render: customerOf },
        { key: 'began', label: 'Began', width: 180, render: began },
        { key: 'status', label: 'Status', width: 120, render: badge },
        { key: 'action', label: 'Action', width: 130, align: 'right', render: action },
      ]}
      renderCard={(visit) => (
        <ListRow
          leading={<Avatar name={repNameOf(visit)} seed={visit.agent_user_id} />}
          title={statusOf(visit).title}
          subtitle={`${customerOf(visit)} · ${formatDutyStartTime(visit.started_at, timezone)}`}
          detail={`Open for ${formatVisitDuration(visit.started_at)}`}
          note={statusOf(visit).action}
          noteTone={statusOf(visit).tone}
          onPress={() => setEndingId(visit.id)}
        />
      )}
      empty={EMPTY}
      phoneHint="Tap a visit for Force end / End visit"
    >
      {ending &&
        (isOwnVisit(ending, userId) ? (
          <EndOwnVisit visit={ending} currency={currency} onCancel={close} onEnded={close} />
        ) : (
          <ForceEndVisit visit={ending} currency={currency} onClose={close} />
        ))}
    </FieldListPage>
  );
}
