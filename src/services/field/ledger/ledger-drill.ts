// Links into the field ledger, and what they narrow it to.
import { firstText } from '#lib/values.ts';
import { type Path, pathOf } from '#platform/navigation.ts';
import { FIELD_LEDGER_ROW_KINDS, type FieldLedgerKind, type FieldLedgerRow } from './ledger-rows.ts';

/**
 * A null field does not narrow the ledger.
 */
export interface FieldLedgerDrill {
  agentUserId: string | null;
  visitId: string | null;
  dateYmd: string | null;
  kind: FieldLedgerKind | null;
}

/**
 * The pattern fixes the layout, because `Date.parse` accepts others too; the parse then refuses a
 * month such as 2024-13-01.
 */
const isIsoDateYmd = (text: string): boolean => /^\d{4}-\d{2}-\d{2}$/.test(text) && !Number.isNaN(Date.parse(text));

/** What is malformed is left out, which opens the wider scope. */
export function parseFieldLedgerDrill(params: Record<string, unknown>): FieldLedgerDrill {
  // A parameter may come as one value or as a list; of a list the first counts, so `['a', 'b']`
  // reads as `a`.
  const read = (key: string) => firstText([params[key]].flat()[0]);
  const date = read('date');
  return {
    agentUserId: read('agentUserId'),
    visitId: read('visitId'),
    dateYmd: date && isIsoDateYmd(date) ? date : null,
    kind: FIELD_LEDGER_ROW_KINDS.find((kind) => kind === read('kind')) ?? null,
  };
}

/**
 * Runs its input through the same parser that reads the address, so a link carries only what will
 * be understood on arrival. The field `dateYmd` travels as the parameter `date`.
 */
export function fieldLedgerHref(drill: Partial<Record<keyof FieldLedgerDrill, unknown>> = {}): Path {
  const { visitId, agentUserId, dateYmd, kind } = parseFieldLedgerDrill({ ...drill, date: drill.dateYmd });
  // Nulls are removed, so they do not end up in the address as text.
  const given = Object.entries({ visitId, agentUserId, date: dateYmd, kind }).filter(([, value]) => value);
  return pathOf({ pathname: '/store/field-ledger', params: Object.fromEntries(given) as Record<string, string> });
}

type ReportRow = Partial<Record<'id' | 'agent_id' | 'date' | 'store_id', unknown>>;

/** The ledger reads this device, which holds the open outlet only. */
const isElsewhere = ({ store_id }: ReportRow, openStoreId?: string) => Boolean(store_id) && store_id !== openStoreId;

/**
 * Null means that there is nothing to link to: the row names no rep, or it belongs to an outlet
 * that is not open.
 */
export const scoreboardLedgerHref = (row: ReportRow, openStoreId?: string): Path | null =>
  firstText(row.agent_id) && !isElsewhere(row, openStoreId)
    ? fieldLedgerHref({ agentUserId: row.agent_id, dateYmd: row.date })
    : null;

/**
 * Needs the visit's id; the rep and the day go along when they are known.
 */
export const runLedgerHref = (stop: ReportRow, openStoreId?: string): Path | null =>
  firstText(stop.id) && !isElsewhere(stop, openStoreId)
    ? fieldLedgerHref({ visitId: stop.id, agentUserId: stop.agent_id, dateYmd: stop.date })
    : null;

/** A visit goes before a rep. */
export function matchesFieldLedgerScope(row: FieldLedgerRow, { visitId, agentUserId }: FieldLedgerDrill): boolean {
  // With a visit given, the rep is not looked at; with neither, every row matches. The day and the
  // kind are not tested here.
  return visitId ? row.visitId === visitId : !agentUserId || row.agentUserId === agentUserId;
}
