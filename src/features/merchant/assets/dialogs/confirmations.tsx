// The caller makes the request, says when it is busy, and closes the dialog once it has succeeded.
import { type ReactNode, useState } from 'react';
import { deleteNameMatches } from '#services/catalog/products/delete-product.ts';
import { type CloseAnswer, daysFromToday, isCloseAnswerValid } from '#services/merchant/outlet-closure.ts';
import {
  Button,
  ConfirmModal,
  DatePickerField,
  type IconName,
  OfflineNotice,
  Sheet,
  Stack,
  Text,
  TextArea,
  TextField,
  useForm,
} from '#ui/index.ts';
import styles from '../assets.module.css';

/**
 * Days from today first filled in as the remove-by date; the picker itself starts at today.
 */
const USUAL_NOTICE_DAYS = 14;

/**
 * A missing busy counts as idle.
 */
interface Asking {
  busy?: boolean;
  onClose(): void;
}

interface DangerSheetProps extends Asking {
  title: string;
  message: string;
  cancelLabel: string;
  confirmLabel: string;
  icon: IconName;
  isReady: boolean;
  onConfirm(): void;
  children: ReactNode;
}

/**
 * Shared frame of the two typed confirmations. The caller judges whether the answer is good enough
 * and says so through isReady; the frame holds back the button and the submit until then.
 */
function DangerSheet({ title, busy, onClose, isReady, confirmLabel, ...props }: DangerSheetProps) {
  const footer = (
    <>
      <Button variant="secondary" title={props.cancelLabel} disabled={busy} onPress={onClose} />
      <Button
        type="submit"
        variant="danger"
        icon={props.icon}
        aria-label={confirmLabel}
        title={busy ? 'Working…' : confirmLabel}
        needsNetwork
        disabled={busy || !isReady}
      />
    </>
  );
  // The danger button has no press handler: it submits the sheet, and onSubmit asks for isReady
  // again, so a submit raised some other way cannot confirm early.
  return (
    <Sheet
      visible
      width={440}
      closeLabel="Close"
      title={title}
      busy={busy}
      onClose={onClose}
      footer={footer}
      onSubmit={() => isReady && props.onConfirm()}
    >
      <Stack gap="lg" style={{ overflowWrap: 'anywhere' }}>
        <OfflineNotice />
        <Text as="p">{props.message}</Text>
        {props.children}
      </Stack>
    </Sheet>
  );
}

interface ConfirmDeleteProps extends Asking {
  title: string;
  message: string;
  confirmLabel?: string;
  /** What must be typed first. */
  confirmPhrase?: string;
  /**
   * Replaces the prompt above the field; the phrase itself must still be typed.
   */
  confirmPhraseHint?: string;
  /** The phrase is a few capitals and digits, not a name. */
  confirmAsCode?: boolean;
  /**
   * Gets the text held in the field, or an empty string when no phrase was asked for.
   */
  onConfirm(typed: string): void;
}

export function ConfirmDeleteModal(props: ConfirmDeleteProps) {
  const { confirmLabel = 'Delete', confirmPhrase, confirmPhraseHint, confirmAsCode, onConfirm, ...sheet } = props;
  // A missing phrase and one made of spaces both become '', which leads to the plain dialog below.
  const phrase = confirmPhrase?.trim() ?? '';
  const [typed, setTyped] = useState('');
  // Shapes a code while it is typed: separators go, letters become capitals, and the rest is cut
  // to the length of the phrase. For the phrase K7PX, 'k7-px9' loses its dash, becomes K7PX9 and
  // is cut to K7PX. The cut comes last, so dashes do not use up places.
  const asCode = (text: string) =>
    text
      .replace(/[^a-z\d]/gi, '')
      .toUpperCase()
      .slice(0, phrase.length);
  // Stands after useState because hooks must run in the same order on each render, even if the
  // phrase comes or goes.
  if (!phrase)
    return (
      <ConfirmModal
        visible
        icon="trash-outline"
        confirmStyle="destructive"
        title={sheet.title}
        message={sheet.message}
        confirmText={confirmLabel}
        busy={sheet.busy}
        onConfirm={() => onConfirm('')}
        onCancel={sheet.onClose}
      />
    );
  const hint = confirmAsCode ? `Type these ${phrase.length} characters to confirm` : `Type ${phrase} to confirm`;
  return (
    <DangerSheet
      {...sheet}
      icon="trash-outline"
      cancelLabel="Cancel"
      confirmLabel={confirmLabel}
      isReady={deleteNameMatches(typed, phrase)}
      onConfirm={() => onConfirm(typed)}
    >
      <Stack gap="sm">
        <Text variant="sm" weight="semiBold">
          {confirmPhraseHint ?? hint}
        </Text>
        {confirmAsCode && (
          <Text
            variant="xl"
            weight="bold"
            role="img"
            aria-label={`Confirmation code ${phrase}`}
            className={styles.code}
          >
            {phrase}
          </Text>
        )}
        <TextField
          autoFocus
          labelAt="hidden"
          label={confirmAsCode ? 'Type the confirmation characters' : 'Type the exact name to confirm'}
          placeholder={confirmAsCode ? 'Enter characters' : phrase}
          autoCapitalize={confirmAsCode ? 'characters' : 'none'}
          autoCorrect="off"
          autoComplete="off"
          readOnly={sheet.busy}
          value={typed}
          onChange={(text) => setTyped(confirmAsCode ? asCode(text) : text)}
        />
      </Stack>
    </DangerSheet>
  );
}

/**
 * Wording for each mode. The verb goes into the title, as in Close “Osu”?, while the other two are
 * spread into the sheet as props, so their keys must match DangerSheetProps.
 */
const CLOSING = {
  request: {
    verb: 'Close',
    confirmLabel: 'Request close',
    message:
      'This unlists the store and stops new selling. Paid orders can still be fulfilled. Archive waits until the remove-by date and blockers are clear. Type the store name to confirm; capitalization does not matter.',
  },
  cancel: {
    verb: 'Cancel close for',
    confirmLabel: 'Cancel close',
    message:
      'Cancel restores marketplace listing and new selling if they were on before the close request. Type the store name (capitalization does not matter) and a reason.',
  },
};

interface CloseOutletProps extends Asking {
  storeName: string;
  mode?: keyof typeof CLOSING;
  onConfirm(answer: CloseAnswer): void;
}

/**
 * Asks for the store name and a reason, plus a date for a close request. When a close is being
 * cancelled the date field is not shown, but removeBy keeps its first value, 14 days ahead, and
 * stays among the values that are checked and handed over.
 */
export function CloseOutletModal({ storeName, mode = 'request', onConfirm, ...sheet }: CloseOutletProps) {
  // The values are handed on as the CloseAnswer, so the field names here have to match it.
  const form = useForm({
    initial: { typedStoreName: '', reason: '', removeBy: daysFromToday(USUAL_NOTICE_DAYS) },
    onSubmit: onConfirm,
  });
  const { verb, ...texts } = CLOSING[mode];
  // Locks the fields while the request runs, so what is on screen stays what was sent.
  const field = (name: keyof CloseAnswer) => ({ ...form.field(name), readOnly: sheet.busy });
  return (
    <DangerSheet
      {...sheet}
      {...texts}
      title={`${verb} “${storeName}”?`}
      icon="power-outline"
      cancelLabel="Back"
      isReady={isCloseAnswerValid(form.values, storeName)}
      onConfirm={form.submit}
    >
      <TextField
        autoFocus
        label="Store name"
        placeholder={storeName}
        autoCapitalize="none"
        {...field('typedStoreName')}
      />
      <TextArea rows={2} label="Reason (8+ characters)" placeholder="Why this outlet is closing" {...field('reason')} />
      {mode === 'request' && (
        <DatePickerField label="Remove by" hint="Today or later." min={daysFromToday(0)} {...field('removeBy')} />
      )}
    </DangerSheet>
  );
}
