/*
 * Shows the duty days of the store's reps, as a full page and as a card among other field cards.
 * One hook loads the entries, formats their times and renders a row, so both places show the same
 * text and offer the same action. Pressing an open day runs the forced ending with its questions;
 * ended days have nothing to press.
 */
import { useLocalQuery } from '#features/shared/use-local-query.ts';
import { useStoreTimezone } from '#features/shared/use-store-timezone.ts';
import { useToday } from '#features/shared/use-today.ts';
import { router, useSafeBackHandler } from '#features/shell/navigation.tsx';
import { titleOf } from '#features/shell/routing/pages.ts';
import { formatBusinessDate } from '#lib/calendar/index.ts';
import { counted } from '#lib/quantity.ts';
import { dotted } from '#lib/values.ts';
import { formatDutyStartTime } from '#services/field/duty/duty-clock.ts';
import { DUTY_DAY_COPY as COPY, forceEndDayA11y } from '#services/field/duty/duty-copy.ts';
import { storeLocalCalendarDate } from '#services/field/duty/duty-rules.ts';
import { type AgentDutySession, listTodayDutySessions } from '#services/field/duty-session-service.ts';
import { Avatar, Button, Card, ListRow, LoadState, Section, StatusBadge, Text, useAction } from '#ui/index.ts';
import { useFieldIds } from '../gate/field-actor.ts';
import { FieldListPage } from '../list-page/field-list-page.tsx';
import { forceEndDay } from './force-end-day.ts';
import { OversightMenu } from './oversight-links.tsx';
import {
  repNameOf,
  TODAY_ROSTER_MODEL,
  todayRosterCanForceEnd,
  todayRosterStatus,
  todayRosterStatusLine,
} from './oversight-models.ts';

/**
 * Looked up by route, so the card's heading is the title that the menu shows for this page.
 */
const TITLE = titleOf('/store/today-roster');
const EMPTY = { icon: 'sunny-outline', title: 'No duty sessions yet', hint: COPY.rosterEmptyHint } as const;

/**
 * Each caller gets its own query and action; the page and the card share code but no state.
 */
function useTodayRoster() {
  const { storeId, userId } = useFieldIds();
  const timezone = useStoreTimezone(storeId);
  const today = useToday(timezone);
  // `today` is not used in the query itself. It is a dependency so that the roster is read again
  // when the store's date changes while the screen stays open.
  const entries = useLocalQuery(
    (db) => listTodayDutySessions({ storeId, currentUserId: userId, readAll: true }, db),
    [storeId, userId, today],
  );
  /** With the day, where it is not today's: a phone that stays off leaves its day open. */
  const clock = (time: string | null) => {
    // Converted in the store's timezone, like `today`, so the two dates can be compared as text. A
    // null time gives no date part, and a time of today yields false there, leaving the clock time
    // alone.
    const date = time && storeLocalCalendarDate(time, timezone);
    return dotted(date && date !== today && formatBusinessDate(date), formatDutyStartTime(time, timezone));
  };

  // Binds the acting user, so that the rows hand over just the entry.
  const forceEnd = useAction((entry: AgentDutySession) => forceEndDay(entry, userId));

  // Carries its own key because the card maps rows straight through it. An open day shows when it
  // began, an ended one when it ended.
  const renderCard = (entry: AgentDutySession) => (
    <ListRow
      key={entry.id}
      leading={<Avatar name={repNameOf(entry)} seed={entry.agent_user_id} />}
      title={repNameOf(entry)}
      titleBadge={<RosterBadge entry={entry} />}
      subtitle={todayRosterStatusLine(
        entry,
        clock(todayRosterCanForceEnd(entry) ? entry.checkin_at : entry.checkout_at),
      )}
      {...(todayRosterCanForceEnd(entry) && {
        note: COPY.forceEndDay,
        noteTone: 'danger',
        accessibilityLabel: forceEndDayA11y(repNameOf(entry)),
        // Part of the conditional spread: for an ended day that spreads false, which adds no
        // props, so the row gets no press handler.
        onPress: () => forceEnd.run(entry),
      })}
    />
  );
  return { entries, clock, forceEnd, renderCard };
}

/**
 * Used by the table and the cards, so a status has the same label and tone in both.
 */
function RosterBadge({ entry }: { entry: AgentDutySession }) {
  const { label, tone } = todayRosterStatus(entry);
  return <StatusBadge showDot label={label} tone={tone} />;
}

export function StoreTodayRosterPanel() {
  const { entries, clock, forceEnd, renderCard } = useTodayRoster();
  // Gives false for an ended day, which React renders as nothing.
  const action = (entry: AgentDutySession) =>
    todayRosterCanForceEnd(entry) && (
      <Button
        size="sm"
        variant="dangerSoft"
        title={COPY.forceEndDay}
        aria-label={forceEndDayA11y(repNameOf(entry))}
        onPress={() => forceEnd.run(entry)}
      />
    );
  // The back handler is a hook called within the JSX, so this return must stay unconditional. The
  // phone hint appears only if some loaded day is still open; while loading it is undefined.
  return (
    <FieldListPage<AgentDutySession>
      subtitle={COPY.forceEndDayImmediate}
      onBack={useSafeBackHandler('/store/field-plan')}
      actions={<OversightMenu />}
      rows={entries}
      model={TODAY_ROSTER_MODEL}
      searchPlaceholder="Search Sales Rep…"
      metaTitle={(count) => counted(count, 'duty session').toUpperCase()}
      columns={[
        { key: 'rep', label: 'Sales Rep', flex: 1, render: repNameOf },
        { key: 'status', label: 'Status', width: 130, render: (entry) => <RosterBadge entry={entry} /> },
        { key: 'in', label: 'Start day', width: 170, render: (entry) => clock(entry.checkin_at) },
        { key: 'out', label: 'End day', width: 110, render: (entry) => clock(entry.checkout_at) || '—' },
        { key: 'action', label: 'Action', width: 170, align: 'right', render: action },
      ]}
      renderCard={renderCard}
      empty={EMPTY}
      phoneHint={entries.data?.some(todayRosterCanForceEnd) ? 'Tap a Sales Rep for Force end day' : undefined}
    />
  );
}

/** The roster among the cards of Field Activities. */
export function TodayRosterCard() {
  const { entries, renderCard } = useTodayRoster();
  const seeAll = (
    <Button size="sm" variant="ghost" title="See all" onPress={() => router.push('/store/today-roster')} />
  );
  // Replaces the list when there are no entries, with the same title as the page's empty state.
  const nobody = (
    <Card>
      <Text tone="muted">{EMPTY.title}</Text>
    </Card>
  );
  return (
    <Section title={TITLE} action={seeAll}>
      <LoadState of={entries} empty={nobody}>
        {(rows) => <Card padded={false}>{rows.map(renderCard)}</Card>}
      </LoadState>
    </Section>
  );
}
