// Which ticket is open, and how a link chooses one.
import { firstText } from '#lib/values.ts';

const TICKET_QUEUE_PICKER_ENTER_AT = 6;
const TICKET_QUEUE_CAROUSEL_RETURN_AT = 4;

export const firstRouteParam = (value: string | readonly string[] | undefined): string | null =>
  firstText(typeof value === 'string' ? value : value?.[0]);

export const ticketsHref = (saleId?: string) =>
  ({ pathname: '/(tabs)/serve', params: saleId ? { saleId } : {} }) as const;

export const canOpenAsTicket = (stage: string | null): boolean => stage !== 'delivered';

export function pickSelectedTicketId(choice: {
  focusSaleId: string | null;
  ticketIds: readonly string[];
  currentId: string | null;
}): string | null {
  const { focusSaleId, ticketIds, currentId } = choice;
  if (focusSaleId) return ticketIds.includes(focusSaleId) ? focusSaleId : null;
  return ticketIds.find((id) => id === currentId) ?? ticketIds[0] ?? null;
}

/** Between the two marks it keeps its form, so that a queue of about five does not flicker. */
export const nextTicketQueueUsesPicker = (count: number, usingPicker: boolean): boolean =>
  count >= TICKET_QUEUE_PICKER_ENTER_AT || (count > TICKET_QUEUE_CAROUSEL_RETURN_AT && usingPicker);

export const ticketQueuePosition = (ticketIds: readonly string[], currentId: string | null) => ({
  index: currentId === null ? 0 : ticketIds.indexOf(currentId) + 1,
  total: ticketIds.length,
});
