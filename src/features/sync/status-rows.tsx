/*
 * Supplies the rows and banners that tell how queued uploads stand. WaitsForOthers turns counts
 * into banners, and OutboundUploadRow shows one upload with its status, detail, age and error. A
 * button in that row needs two things: a rule that allows the step for this item, and a handler
 * from the caller. The rules come from the sync services, so the row itself decides nothing about
 * them.
 */
import type { ChangeCounts } from '#services/outbox/whole-changes.ts';
import { countChanges } from '#services/sync/health/queue-kind.ts';
import type { OutboundStatusItem } from '#services/sync/health/status.ts';
import {
  canDiscardBlockedOutbound,
  canDropBlockedCustomerDelete,
  canRetryBlockedOutbound,
} from '#services/sync/health/stopped-uploads.ts';
import { Banner, Button, Row, Stack, Text, type Tone, useAction } from '#ui/index.ts';
import styles from './sync.module.css';
import { timeText } from './time-text.ts';

/** What is no fault of whoever looks, and nothing for them to do. */
export function WaitsForOthers({ changes }: { changes: ChangeCounts | undefined }) {
  // Counts that have not been read yet become zeros, so no banner flashes up while the screen
  // loads.
  const { needsManager = 0, ofOthers = 0 } = changes ?? {};
  // The two endings are shared by the singular and the plural: a count of 1 takes the form with
  // "waits", and a larger one that with "wait".
  const decision = 'for an owner or manager to decide.';
  const signIn = 'on this device until somebody of another business signs in here again.';
  return (
    <>
      {needsManager > 0 && <Banner>{countChanges(needsManager, `waits ${decision}`, `wait ${decision}`)}</Banner>}
      {ofOthers > 0 && <Banner>{countChanges(ofOthers, `waits ${signIn}`, `wait ${signIn}`)}</Banner>}
    </>
  );
}

/**
 * A status that is not listed here is shown muted, so a new one needs no entry to be displayed.
 */
const TONES: Partial<Record<string, Tone>> = {
  failed: 'danger',
  processing: 'warning',
  pending: 'primary',
};

const Status = ({ value }: { value: string }) => (
  <Text variant="xs" weight="bold" tone={TONES[value] ?? 'muted'} uppercase>
    {value}
  </Text>
);

/**
 * A null or empty message is returned as it is, and React draws nothing for either.
 */
const Failure = ({ message }: { message: string | null }) =>
  message && (
    <Text variant="sm" tone="danger" lines={3} className={styles.prose}>
      {message}
    </Text>
  );

type Handler = (item: OutboundStatusItem) => unknown;

interface UploadRowProps {
  item: OutboundStatusItem;
  /**
   * Matters only for the discard rule. Retry and drop are judged by the item alone.
   */
  canManageQueue: boolean;
  /** A button without its handler is left out. */
  onRetryUpload?: Handler;
  onDropCustomerDelete?: Handler;
  onDiscardUpload?: Handler;
}

/**
 * The error is left out when the detail text already contains it. A detail of "Rejected: no stock"
 * with the error "no stock" shows the words once.
 */
export function OutboundUploadRow({ item, canManageQueue, ...handlers }: UploadRowProps) {
  // The handler is the argument of the action, so one useAction serves all three buttons and each
  // handler gets this row's item.
  const { run } = useAction((handler: Handler) => handler(item));
  // Holds either a falsy value or the handler itself. The same value therefore decides whether the
  // button is drawn and is what the press runs; the next two lines work alike.
  const retry = canRetryBlockedOutbound(item) && handlers.onRetryUpload;
  const drop = canDropBlockedCustomerDelete(item) && handlers.onDropCustomerDelete;
  // The rule takes a single object, so the user's right is merged into a copy and the item stays
  // untouched.
  const discard = canDiscardBlockedOutbound({ ...item, canManageQueue }) && handlers.onDiscardUpload;
  return (
    <Stack gap={2} className={styles.entry}>
      <Status value={item.syncStatus} />
      <Text weight="semiBold" lines={2}>
        {item.entityLabel}
      </Text>
      {item.detail && (
        <Text variant="sm" tone="neutral" lines={6} className={styles.prose}>
          {item.detail}
        </Text>
      )}
      <Text variant="sm" tone="muted">
        Queued {timeText(item.createdAt)}
      </Text>
      {item.retryCount > 0 && (
        <Text variant="sm" tone="muted">
          Retries: {item.retryCount}
        </Text>
      )}
      <Failure message={item.lastError && item.detail?.includes(item.lastError) ? null : item.lastError} />
      {(retry || drop || discard) && (
        <Row wrap style={{ marginTop: 'var(--space-sm)' }}>
          {retry && (
            <Button
              size="sm"
              variant="secondary"
              icon="refresh-outline"
              title="Retry upload"
              aria-label="Retry this upload"
              onPress={() => run(retry)}
            />
          )}
          {drop && (
            <Button
              size="sm"
              variant="dangerSoft"
              icon="trash-outline"
              title="Drop this upload"
              onPress={() => run(drop)}
            />
          )}
          {discard && (
            <Button
              size="sm"
              variant="dangerSoft"
              icon="close-outline"
              title="Discard"
              aria-label="Discard this upload"
              onPress={() => run(discard)}
            />
          )}
        </Row>
      )}
    </Stack>
  );
}
