/*
 * Shows one institution in a sheet where its labelling, minimum order and notices can be changed,
 * each with its own draft and Save button. A draft counts as changed while it differs from the
 * `institution` prop; that comparison enables Save and is passed to `confirmLeave` on closing. The
 * three saves go through `save`, which waits for the write, refreshes the institutions query and
 * reports the outcome, so the prop can catch up with the draft. Department edits belong to the
 * parent and only pass through here.
 */
import { useState } from 'react';
import { refreshQueries } from '#features/shared/use-cloud-query.ts';
import { copyText } from '#platform/share.ts';
import { getDepartmentLabel } from '#services/customers/institutions.ts';
import {
  type Institution,
  institutionService,
  institutionSignupLink,
  parseMinimumOrderCents,
} from '#services/merchant/institutions.ts';
import { institutionsQuery } from '#services/merchant/queries.ts';
import {
  Button,
  confirmLeave,
  Row,
  Section,
  Segmented,
  Sheet,
  Stack,
  showAlert,
  TextArea,
  TextField,
  useAction,
} from '#ui/index.ts';
import { Departments, type UnsavedEdits } from './departments.tsx';
import { reportFailure } from './report-failure.ts';

const LABELS = [
  { id: 'department', label: 'Departments' },
  { id: 'branch', label: 'Branches' },
];

/**
 * Gives the amount as the text field holds it: 5000 becomes "50" and 0 becomes "0".
 */
const inCedis = ({ minimum_order_cents }: Institution) => String(minimum_order_cents / 100);

/**
 * `write` has already been started when it gets here, so input must be checked before the call. If
 * the write or the refresh rejects, the failure is reported and the result is undefined instead of
 * an exception; a caller that uses the answer has to test it first.
 */
async function save(write: Promise<Institution>, news: (answer: Institution) => string, log: string, failure: string) {
  try {
    const answer = await write;
    await refreshQueries(institutionsQuery);
    showAlert('Saved', news(answer));
    return answer;
  } catch (error) {
    reportFailure(log, error, failure);
  }
}

interface SheetProps extends UnsavedEdits {
  institution: Institution;
  storeId: string | null;
  onClose(): void;
}

/** Everything about one institution. Each setting is saved by itself. */
export function InstitutionSheet({ institution, storeId, onClose, ...working }: SheetProps) {
  const { id, name, slug } = institution;
  // `useState` ignores later props, so this stays the institution as it was at mount, even after a
  // save refreshes the prop. The three writes pass it as their last argument. Another institution
  // needs a new mount, which the parent forces with `key`.
  const [opened] = useState(institution);
  const [isBranch, setIsBranch] = useState(institution.is_branch);
  const [minimum, setMinimum] = useState(inCedis(institution));
  const [notices, setNotices] = useState(institution.notices ?? '');
  const changed = {
    labelling: isBranch !== institution.is_branch,
    minimum: minimum !== inCedis(institution),
    notices: notices !== (institution.notices ?? ''),
  };
  // One differing draft is enough to make this true. Department edits aren't counted: the parent
  // holds them, so they outlast the sheet.
  const close = () => confirmLeave(Object.values(changed).includes(true), onClose);

  const saveLabelling = useAction(() =>
    save(
      institutionService.setLabelling(id, isBranch, opened),
      (answer) => `${getDepartmentLabel(answer)} labeling has been updated.`,
      'Failed to update institution settings:',
      'Failed to update institution settings.',
    ),
  );

  const saveMinimum = useAction(async () => {
    const cents = parseMinimumOrderCents(minimum);
    if (cents === null) return showAlert('Validation Error', 'Minimum order must be a non-negative whole number.');
    const answer = await save(
      institutionService.setMinimumOrder(id, cents, opened),
      () => 'Institution minimum order has been updated.',
      'Failed to save minimum order:',
      'Failed to update institution minimum order.',
    );
    // Drafts are compared as text, so "050" would differ from "50". Rewriting the field from the
    // answer gives it the same form as the refreshed prop and lets Save go idle. After a failure
    // the typed text stays.
    if (answer) setMinimum(inCedis(answer));
  });

  const saveNotices = useAction(async () => {
    const answer = await save(
      institutionService.setNotices(id, notices, opened),
      () => 'Institution notices have been updated.',
      'Failed to save notices:',
      'Failed to update institution notices.',
    );
    // The text area is disabled while the save runs, so replacing its content here can't overwrite
    // newer typing. Null becomes an empty string, just as in the initial state and in `changed`.
    if (answer) setNotices(answer.notices ?? '');
  });

  async function copyLink(): Promise<void> {
    // A business without an outlet has no store to put in the link, so this stops before one is
    // built.
    if (!storeId) return showAlert('Missing Data', 'This signup link is missing a store_id.');
    await copyText(institutionSignupLink(institution, storeId)).then(
      () => showAlert('Copied', 'Signup link copied.'),
      (error) => reportFailure('Failed to copy registration link:', error, 'Could not copy signup link.'),
    );
  }

  const button = (what: string, { run, busy }: typeof saveNotices, changed: boolean) => (
    <Button
      size="sm"
      variant="secondary"
      title="Save"
      aria-label={`Save ${what}`}
      loading={busy}
      disabled={!changed}
      onPress={() => void run()}
    />
  );

  return (
    <Sheet visible title={name} subtitle={`@${slug}`} width={600} onClose={close}>
      <Stack gap="group">
        <Departments institution={institution} {...working} />
        <Section title="Split into" action={button('labelling', saveLabelling, changed.labelling)}>
          <Segmented
            label="Split into"
            options={LABELS}
            value={isBranch ? 'branch' : 'department'}
            onChange={(label) => setIsBranch(label === 'branch')}
          />
        </Section>
        <Section title="Minimum order" action={button('minimum order', saveMinimum, changed.minimum)}>
          <TextField
            label="Minimum order"
            labelAt="hidden"
            hint="A whole amount; 0 for none."
            inputMode="numeric"
            disabled={saveMinimum.busy}
            value={minimum}
            onChange={setMinimum}
            onEnter={() => void saveMinimum.run()}
          />
        </Section>
        <Section title="Notices" action={button('notices', saveNotices, changed.notices)}>
          <TextArea
            label="Notices"
            labelAt="hidden"
            disabled={saveNotices.busy}
            value={notices}
            onChange={setNotices}
          />
        </Section>
        <Row>
          <Button variant="ghost" icon="link-outline" title="Copy signup link" onPress={() => void copyLink()} />
        </Row>
      </Stack>
    </Sheet>
  );
}
