/*
 * Draws one fiscal document as a card, with its state, its facts, its last error and the actions
 * open to this person. The caller says whether the document needs somebody; only then are actions
 * worked out, from the event and the permission at its store. Each action gets its own button with
 * its own busy state, which sends the write and names the inbox query to be refreshed, so the
 * card's new state comes from the next read and not from local changes.
 */
import { usePermission } from '#features/auth/use-permission.ts';
import { useCloudWrite } from '#features/shared/use-cloud-write.ts';
import { formatStoreDateTime } from '#lib/calendar/index.ts';
import { dotted } from '#lib/values.ts';
import { showErrorToast } from '#platform/toast.ts';
import { useNetworkStatus } from '#platform/use-network-status.ts';
import { fiscalApiError } from '#services/sales/fiscal/fiscal-service.ts';
import {
  type FiscalInboxAction,
  type FiscalInboxEvent,
  fetchFiscalCallback,
  fiscalChannelLabel,
  fiscalDocTypeLabel,
  fiscalInboxActions,
  fiscalModeLabel,
  fiscalNeedsYouLabel,
  markFiscalReprintDone,
  retryFiscalEvent,
} from '#services/sales/fiscal/inbox.ts';
import { fiscalInboxQuery } from '#services/sales/fiscal/queries.ts';
import { FISCAL_ACTION_PERMISSION } from '#services/sales/fiscal/receipt-stamp.ts';
import { Button, Card, Row, Stack, StatusBadge, Text, type Tone } from '#ui/index.ts';

/**
 * Keyed by the action names that the inbox service hands out. Every sender takes the store id and
 * then the event id, which lets one button serve them all.
 */
const ACTIONS = {
  retry: { title: 'Retry', send: retryFiscalEvent },
  callback: { title: 'Fetch callback', send: fetchFiscalCallback },
  reprint_done: { title: 'Mark reprinted', send: markFiscalReprintDone },
};

function toneOf({ status, needs_you_reason, reprint_needed }: FiscalInboxEvent): Tone {
  // A word counts whether it stands in the status or in the reason, so a "sent" event whose reason
  // is "callback_needed" still gets the warning tone.
  const is = (word: string) => status === word || needs_you_reason === word;
  if (is('failed')) return 'danger';
  if (is('callback_needed')) return 'warning';
  // Tested before "stamped": a stamped document that still needs a reprint shows as primary, not
  // as success.
  if (reprint_needed || is('reprint_needed')) return 'primary';
  return status === 'stamped' ? 'success' : 'neutral';
}

function ActionButton({ event, action }: { event: FiscalInboxEvent; action: FiscalInboxAction }) {
  const { title, send } = ACTIONS[action];
  const { isOnline } = useNetworkStatus();
  const { run, busy } = useCloudWrite(() => send(event.store_id, event.id), {
    refreshes: [fiscalInboxQuery],
    onError: (error) => showErrorToast(fiscalApiError(error).message),
  });
  // Locked without a network, since the write goes to the cloud.
  return <Button variant="secondary" size="sm" title={title} loading={busy} disabled={!isOnline} onPress={run} />;
}

interface InboxEventCardProps {
  event: FiscalInboxEvent;
  /** False while it is on its way. */
  needsYou: boolean;
  outletName?: string;
}

export function InboxEventCard({ event, needsYou, outletName }: InboxEventCardProps) {
  // Asked for the event's own store, because one inbox can span outlets where the person's rights
  // differ.
  const mayAct = usePermission(event.store_id).can(...FISCAL_ACTION_PERMISSION);
  const actions = needsYou ? fiscalInboxActions(event, mayAct) : [];
  // Any status but "sent" reads as queued. The word is used only on cards that need nobody.
  const waiting = event.status === 'sent' ? 'Sent' : 'Queued';
  const facts = [
    event.created_at && formatStoreDateTime(event.created_at),
    fiscalChannelLabel(event.channel),
    fiscalModeLabel(event.mode),
    event.original_invoice_number && `corrects ${event.original_invoice_number}`,
    event.reprinted_at && `printed ${formatStoreDateTime(event.reprinted_at)}`,
    outletName,
  ];
  return (
    <Card>
      <Stack gap="sm">
        <Row wrap justify="space-between">
          <Text weight="semiBold">{`${fiscalDocTypeLabel(event.doc_type)} ${event.invoice_number ?? ''}`}</Text>
          <StatusBadge tone={toneOf(event)} label={needsYou ? fiscalNeedsYouLabel(event) : waiting} />
        </Row>
        <Text variant="sm" tone="muted">
          {dotted(...facts)}
        </Text>
        {event.last_error && (
          <Text variant="sm" tone="danger">
            {event.last_error}
          </Text>
        )}
        {actions.length > 0 && (
          <Row wrap>
            {actions.map((action) => (
              <ActionButton key={action} event={event} action={action} />
            ))}
          </Row>
        )}
      </Stack>
    </Card>
  );
}
