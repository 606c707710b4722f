/*
 * A dialog that asks for a device label and hands it to its caller. What is typed is normalised at
 * each change, so the field, the length check and `onSubmit` share one value. Saving and closing
 * belong to the caller, who steers them through `isSubmitting` and `visible`; the form itself
 * holds only the text and its latest error.
 */
import { useState } from 'react';
import { errorMessage as messageOf } from '#lib/values.ts';
import { normalizeDeviceLabel } from '#platform/device-identity.ts';
import { Button, Icon, Row, Sheet, TextField } from '#ui/index.ts';

interface DeviceLabelModalProps {
  visible: boolean;
  initialValue?: string | null;
  title?: string;
  subtitle?: string;
  confirmLabel?: string;
  cancelLabel?: string;
  isSubmitting?: boolean;
  errorMessage?: string | null;
  onDismiss(): void;
  /** Gets the normalised label. Its failure is shown in the dialog. */
  onSubmit(label: string): Promise<void>;
}

/**
 * Unmounting while hidden drops the typed text and the error, so each opening starts afresh. The
 * key does the same when `initialValue` changes while the dialog is open.
 */
export const DeviceLabelModal = (props: DeviceLabelModalProps) =>
  props.visible ? <LabelForm key={props.initialValue} {...props} /> : null;

function LabelForm(props: DeviceLabelModalProps) {
  const {
    title = 'Name this device',
    subtitle = 'Use 3-7 letters or numbers so you can recognize the hardware later.',
    confirmLabel = 'Save',
    cancelLabel = 'Cancel',
    isSubmitting,
    onDismiss,
  } = props;
  const [label, setLabel] = useState(normalizeDeviceLabel(props.initialValue ?? ''));
  const [error, setError] = useState<string>();
  // Counts the normalised label, which may differ in length from what was typed.
  const tooShort = label.length < 3;

  // Checks the length itself because Enter leads here as well as the button. After success nothing
  // happens here: the dialog stays until the caller hides it.
  function submit(): void {
    if (tooShort) setError('Enter 3-7 characters using letters or numbers.');
    else props.onSubmit(label).catch((failure) => setError(messageOf(failure, 'Unable to save device label.')));
  }

  return (
    <Sheet
      visible
      width={420}
      title={
        <Row gap="sm">
          <Icon name="hardware-chip-outline" />
          {title}
        </Row>
      }
      subtitle={subtitle}
      busy={isSubmitting}
      onClose={onDismiss}
      footer={
        <>
          <Button variant="secondary" title={cancelLabel} disabled={isSubmitting} onPress={onDismiss} />
          <Button title={confirmLabel} unfinished={tooShort} loading={isSubmitting} onPress={submit} />
        </>
      }
    >
      <TextField
        autoFocus
        label="Device label"
        labelAt="hidden"
        placeholder="e.g. FRONT1"
        autoCapitalize="characters"
        autoCorrect="off"
        spellCheck={false}
        readOnly={isSubmitting}
        value={label}
        error={error ?? props.errorMessage}
        onEnter={() => isSubmitting || submit()}
        onChange={(text) => {
          // Clears only the form's own error, which takes precedence over the caller's
          // `errorMessage`; if that is still set, it shows again.
          setError(undefined);
          setLabel(normalizeDeviceLabel(text));
        }}
      />
    </Sheet>
  );
}
