/*
 * Asks for an outlet and a note, submits a diagnostic report, and then shows how it ended in place
 * of the form. The outlets come from the cloud list, or from the selected store alone while there
 * is no list. The form keeps only what was picked, and a single outlet is filled in both for
 * showing and for submitting. The outcome then decides the texts and whether there is a ticket to
 * copy.
 */
import { useState } from 'react';
import * as v from 'valibot';
import { useCloudQuery } from '#features/shared/use-cloud-query.ts';
import { firstText } from '#lib/values.ts';
import { copyText } from '#platform/share.ts';
import { userOutletsQuery } from '#services/merchant/queries.ts';
import { MAX_NOTE_LENGTH, submitDiagnosticReport } from '#services/support/diagnostic-reports.ts';
import { useAuthStore } from '#state/auth-store.ts';
import {
  Button,
  Choices,
  Field,
  FormError,
  IconDisc,
  Modal,
  Pressable,
  Sheet,
  Stack,
  Text,
  TextArea,
  useForm,
} from '#ui/index.ts';
import styles from './support.module.css';

/**
 * A report that was not sent is kept on the device. A sent one may still come without a ticket, so
 * `ticket` has to be checked by itself.
 */
interface Outcome {
  sent: boolean;
  ticket: string | null;
}

const COPY_LABELS = { idle: 'Copy ticket', copied: 'Copied', failed: 'Could not copy — try again' };

/**
 * Has three cases: not sent, sent with a ticket, and sent without one. `sent` is tested first, so
 * an unsent report always gets the text about waiting for the network.
 */
function bodyOf({ sent, ticket }: Outcome): string {
  if (!sent)
    return 'Saved on this device. We will send it when you are online. A ticket number will appear after it uploads.';
  return ticket
    ? 'Give this ticket number to support if they ask. Keep a copy before you close this screen.'
    : 'Support received the diagnostics snapshot for this device and store.';
}

export function DiagnosticReportSuccessView({ outcome, onDone }: { outcome: Outcome; onDone(): void }) {
  const [copying, setCopying] = useState<keyof typeof COPY_LABELS>('idle');
  const ticket = firstText(outcome.ticket);
  const title = outcome.sent ? 'Report sent' : 'Report saved';
  // The body gets the ticket as `firstText` returned it, not the raw one. Otherwise the text could
  // speak of a ticket number while the copy button, which tests the same value, is not there.
  const body = bodyOf({ ...outcome, ticket });
  // Both endings are handled, so the promise does not reject for a refused copy. After a failure
  // the button says so and can be pressed again. The copy controls appear only with a ticket, so
  // the fallback serves the types.
  const copy = () =>
    copyText(ticket ?? '').then(
      () => setCopying('copied'),
      () => setCopying('failed'),
    );
  // A tap on the backdrop does not close this, as the ticket is to be copied before the screen
  // goes.
  return (
    <Modal framed visible closeOnBackdrop={false} aria-label={`${title}. ${ticket ?? body}`} onClose={onDone}>
      <IconDisc icon={outcome.sent ? 'checkmark' : 'cloud-offline-outline'} size={64} tone="primary" />
      <h2>{title}</h2>
      <p>{body}</p>
      {ticket && (
        <Pressable className={styles.ticket} aria-label={`Ticket ${ticket}. Tap to copy`} onPress={copy}>
          <Text variant="sm" tone="muted">
            Ticket
          </Text>
          <Text variant="xl" weight="bold" numeric>
            {ticket}
          </Text>
        </Pressable>
      )}
      <footer>
        {ticket && (
          <Button
            variant="secondary"
            icon={copying === 'copied' ? 'checkmark' : 'copy-outline'}
            title={COPY_LABELS[copying]}
            aria-label="Copy ticket number"
            onPress={copy}
          />
        )}
        <Button title="Done" onPress={onDone} />
      </footer>
    </Modal>
  );
}

export function DiagnosticReportDialog({ onClose }: { onClose(): void }) {
  const [outcome, setOutcome] = useState<Outcome>();
  const open = useAuthStore((state) => state.selectedStore);
  const listed = useCloudQuery(userOutletsQuery, {}).data;
  // `??` falls back only when there is no list at all. A list that arrived empty stays empty and
  // does not bring the selected store back.
  const outlets = listed ?? (open ? [open] : []);
  // Set only when there is no choice to make. With two outlets it is undefined, and the user has
  // to pick.
  const only = outlets.length === 1 ? outlets[0]?.id : undefined;
  const form = useForm({
    initial: { storeId: open?.id ?? null, note: '' },
    schema: v.object({ storeId: v.nullable(v.string()), note: v.string() }),
    async onSubmit({ storeId = null, note }) {
      // Two outlets and no pick stop here with an error at the outlet field. With one outlet
      // `only` fills the gap below, and with none the report still goes out, just without an
      // outlet.
      if (!storeId && outlets.length > 1) throw new FormError({ storeId: 'Choose the outlet' });
      setOutcome(await submitDiagnosticReport({ storeId: storeId ?? only, note }));
    },
  });
  // Once there is an outcome the form is gone for good, and "Done" closes the whole dialog.
  if (outcome) return <DiagnosticReportSuccessView outcome={outcome} onDone={onClose} />;

  // Must fall back in the same way as `onSubmit`, so that the outlet shown as chosen is the one
  // the report is about.
  const storeId = form.values.storeId ?? only ?? null;
  return (
    <Sheet
      visible
      title="Send a report"
      subtitle="Support gets the state of this device and its sync. No passcodes are sent."
      busy={form.busy}
      onClose={onClose}
      onSubmit={form.submit}
      footer={
        <>
          <Button variant="secondary" title="Cancel" disabled={form.busy} onPress={onClose} />
          <Button type="submit" title="Send report" loading={form.busy} />
        </>
      }
    >
      <Stack>
        <Field bare label="Outlet" {...form.errorAt('storeId')}>
          {(control) => (
            <div {...control} tabIndex={-1}>
              <Choices
                label="Outlet"
                options={outlets.map(({ id, name }) => ({ id, label: name }))}
                value={storeId}
                onChange={(storeId) => form.set({ storeId })}
              />
            </div>
          )}
        </Field>
        <TextArea
          label="What went wrong?"
          hint="Optional"
          rows={4}
          maxLength={MAX_NOTE_LENGTH}
          {...form.field('note')}
        />
      </Stack>
    </Sheet>
  );
}
