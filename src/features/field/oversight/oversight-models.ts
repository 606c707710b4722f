// How a manager reads today's duty days and the visits that are still open.
import { firstText } from '#lib/values.ts';
import { type AgentVisit, isOwnVisit } from '#services/field/agent-visit-service.ts';
import type { AgentDutySession } from '#services/field/duty-session-service.ts';
import { ALL, type ListModel } from '../list-page/list-model.ts';

/**
 * A null or blank name falls back to the role, as the test with ' ' shows.
 */
export const repNameOf = (row: { agent_name: string | null }): string => firstText(row.agent_name) ?? 'Sales Rep';

/**
 * `label` is for the badge, `line` for the sentence with a time. Forced has the chip 'out', so
 * forced days are found under Out and need no chip of their own.
 */
const ROSTER_KINDS = {
  in: { label: 'In', line: 'In', tone: 'success', chip: 'in' },
  inferred: { label: 'Inferred', line: 'Inferred out', tone: 'warning', chip: 'inferred' },
  forced: { label: 'Forced', line: 'Forced out', tone: 'danger', chip: 'out' },
  out: { label: 'Out', line: 'Out', tone: 'neutral', chip: 'out' },
} as const;

type RosterEntry = Pick<AgentDutySession, 'status' | 'checkout_kind' | 'agent_name'>;

export const todayRosterCanForceEnd = (entry: RosterEntry): boolean => entry.status === 'open';

/**
 * The order matters: an open day may still carry an old checkout_kind, and testing that first
 * would show it as ended. An ended day with another kind, or none, is plain Out.
 */
export function todayRosterStatus(entry: RosterEntry) {
  if (entry.status === 'open') return ROSTER_KINDS.in;
  if (entry.checkout_kind === 'inferred') return ROSTER_KINDS.inferred;
  return entry.checkout_kind === 'manager_force' ? ROSTER_KINDS.forced : ROSTER_KINDS.out;
}

/**
 * A forced day with the time '17:05' reads 'Forced out · 17:05'.
 */
export const todayRosterStatusLine = (entry: RosterEntry, time: string): string =>
  `${todayRosterStatus(entry).line} · ${time}`;

export const TODAY_ROSTER_MODEL: ListModel<RosterEntry> = {
  chips: [
    { id: ALL, label: 'All' },
    { id: 'in', label: 'In' },
    { id: 'out', label: 'Out' },
    { id: 'inferred', label: 'Inferred' },
  ],
  chipOf: (entry) => todayRosterStatus(entry).chip,
  // The empty time leaves 'Forced out · ', which lets a search for the whole phrase match although
  // the label is just 'Forced'.
  searchTexts: (entry) => [repNameOf(entry), todayRosterStatus(entry).label, todayRosterStatusLine(entry, '')],
};

type OpenVisit = Pick<AgentVisit, 'agent_user_id' | 'agent_name' | 'customer_name'>;

const OWN = { chip: 'own', label: 'Your visit', tone: 'neutral', action: 'End visit', spoken: 'End visit' } as const;

const LEFTOVER = {
  chip: 'leftover',
  label: 'Leftover',
  tone: 'warning',
  action: 'Force end',
  spoken: 'Force-end leftover visit',
} as const;

/**
 * The title is built here because a leftover's depends on the row: 'Yaw' gives "Yaw's leftover".
 */
export const openVisitStatus = (visit: OpenVisit, viewerId: string) =>
  isOwnVisit(visit, viewerId) ? { ...OWN, title: OWN.label } : { ...LEFTOVER, title: `${repNameOf(visit)}'s leftover` };

/**
 * Made per viewer, since the same visit is 'own' to one person and 'leftover' to another.
 */
export const openVisitsModel = (viewerId: string): ListModel<OpenVisit> => ({
  chips: [
    { id: ALL, label: 'Open' },
    { id: LEFTOVER.chip, label: LEFTOVER.label },
    { id: OWN.chip, label: OWN.label },
  ],
  chipOf: (visit) => openVisitStatus(visit, viewerId).chip,
  searchTexts(visit) {
    const { title, label } = openVisitStatus(visit, viewerId);
    return [repNameOf(visit), visit.customer_name, title, label];
  },
});

/**
 * A blank id is trimmed to '' and matches no visit. The order is kept, so the banner shows the
 * first match.
 */
export const visitsForTillBanner = <Visit extends OpenVisit>(visits: readonly Visit[], userId: string): Visit[] =>
  visits.filter((visit) => isOwnVisit(visit, userId.trim()));
