/*
 * Shows the SMS batches sent to one department and, when a batch is pressed, its recipients in a
 * sheet. `SmsHistory` reads the batches at once, while the recipients query gets its arguments
 * only when a batch is open. Batch cards and recipient rows share `Heading`, which turns a raw
 * state into a readable badge with a matching tone.
 */
import { useState } from 'react';
import { useCloudQuery } from '#features/shared/use-cloud-query.ts';
import { formatStoreDateTime } from '#lib/calendar/index.ts';
import { keyInWords } from '#lib/key-in-words.ts';
import { dotted, firstText, statusWord } from '#lib/values.ts';
import type { InstitutionSmsBatch, InstitutionSmsRecipient } from '#services/merchant/institutions.ts';
import { smsBatchesQuery, smsRecipientsQuery } from '#services/merchant/queries.ts';
import { Card, LoadState, Row, Section, Sheet, Stack, StatusBadge, Text, type Tone } from '#ui/index.ts';

/**
 * Uses only the last character of the key, and only if it is a digit: "slot_3" gives "Message 3".
 * With null or no final digit the trim leaves plain "Message".
 */
export const slotLabel = (key: string | null): string => `Message ${key?.match(/\d$/)?.[0] ?? ''}`.trim();

/**
 * A state that yields no word is shown as unknown, so the badge is never without a label for lack
 * of a state.
 */
const readable = (state: string | null): string => keyInWords(statusWord(state) || 'unknown');

/**
 * The order matters. Failures are tested first, so "undelivered" is danger, and so is a word with
 * both "partial" and "fail". Success needs exactly "delivered"; words that match nothing stay
 * neutral.
 */
function toneOf(state: string | null): Tone {
  const word = statusWord(state);
  if (/fail|reject|undeliver|expire|error/.test(word)) return 'danger';
  return word === 'delivered' ? 'success' : /pending|queue|partial/.test(word) ? 'warning' : 'neutral';
}

const Heading = ({ title, state }: { title: string; state: string | null }) => (
  <Row justify="space-between">
    <Text weight="semiBold">{title}</Text>
    <StatusBadge label={readable(state)} tone={toneOf(state)} />
  </Row>
);

export function SmsHistory({ institutionId, departmentId }: { institutionId: string; departmentId: string }) {
  const batches = useCloudQuery(smsBatchesQuery, { institutionId, departmentId });
  // Holds the batch itself, not its id, so the sheet keeps its title and recipients even if the
  // batch list changes underneath.
  const [open, setOpen] = useState<InstitutionSmsBatch>();
  const recipients = useCloudQuery(smsRecipientsQuery, open ? { institutionId, batchId: open.id } : null);
  return (
    <Section title="SMS history">
      <LoadState of={batches} empty={<Text tone="muted">No messages have been sent yet.</Text>}>
        {(all) => all.map((batch) => <SmsBatchCard key={batch.id} batch={batch} onPress={() => setOpen(batch)} />)}
      </LoadState>
      {open && (
        <Sheet visible title="Recipients" subtitle={slotLabel(open.slot_key)} onClose={() => setOpen(undefined)}>
          <Stack gap="group">
            <LoadState of={recipients} empty="No recipients">
              {(all) => all.map((recipient) => <SmsRecipientRow key={recipient.id} recipient={recipient} />)}
            </LoadState>
          </Stack>
        </Sheet>
      )}
    </Section>
  );
}

function SmsBatchCard({ batch, onPress }: { batch: InstitutionSmsBatch; onPress(): void }) {
  // Stays empty when there is no creation time, so no date is formatted from a missing value.
  const sent = batch.created_at && formatStoreDateTime(batch.created_at);
  return (
    <Card onPress={onPress}>
      <Stack gap="xs">
        <Heading title={dotted(slotLabel(batch.slot_key), sent)} state={batch.hubtel_status} />
        <Text lines={2}>{batch.content_snapshot || 'No message snapshot available.'}</Text>
        <Text variant="sm" tone="muted">
          {batch.requested_count} requested · {batch.submitted_count} submitted · {batch.failed_count} failed
        </Text>
      </Stack>
    </Card>
  );
}

function SmsRecipientRow({ recipient }: { recipient: InstitutionSmsRecipient }) {
  // The badge prefers `delivery_state` and falls back to the Hubtel status when that is null or
  // empty; the small line below shows the Hubtel status separately, so the two can differ.
  const { hubtel_status, error_message } = recipient;
  // Listed by preference, not by time: a recipient with both a delivery and a submission time
  // shows the delivery.
  const at = firstText(
    recipient.delivered_at,
    recipient.failed_at,
    recipient.status_checked_at,
    recipient.submitted_at,
  );
  return (
    <Stack gap={2}>
      <Heading
        title={firstText(recipient.customer_name) ?? 'Unnamed customer'}
        state={recipient.delivery_state || hubtel_status}
      />
      <Text variant="sm">
        {firstText(recipient.recipient_phone, recipient.normalized_phone) ?? 'No phone recorded'}
      </Text>
      <Text variant="sm" tone="muted">
        {hubtel_status ? `Hubtel: ${readable(hubtel_status)}` : 'Hubtel status unavailable'} ·{' '}
        {at ? formatStoreDateTime(at) : 'No status timestamp yet'}
      </Text>
      {error_message && (
        <Text variant="sm" tone="danger">
          {error_message}
        </Text>
      )}
    </Stack>
  );
}
