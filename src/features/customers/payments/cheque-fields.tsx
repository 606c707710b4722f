/*
 * Draws the inputs for a cheque and writes each change straight into the host's form, so the
 * cheque is submitted with the rest of it. The only state kept here is the message about the
 * photo. A picture, whether picked or taken, passes through one reader that turns it into a data
 * URL in `photoUrl`, and the upload hook is given that value and a way to replace it.
 */
import { useState } from 'react';
import { attempt } from '#lib/attempt.ts';
import type { ChequeBank } from '#services/customers/cheques/banks.ts';
import { CHEQUE_NUMBER_PLACEHOLDER } from '#services/customers/collecting/collect-rules.ts';
import type { ChequeInput } from '#services/sales/payments/types.ts';
import { DatePickerField, LinkButton, PhotoField, SelectField, Stack, TextField } from '#ui/index.ts';
import { chequePhotoUrl, pickChequePhotoUri } from './cheque-photo.ts';
import styles from './payments.module.css';
import { useChequePhotoUpload } from './use-cheque-photo-upload.ts';

/**
 * Both dates start equal, which lets the due date follow the cheque date from the first pick. Once
 * the due date is set to another day, a new cheque date leaves it alone.
 */
export const EMPTY_CHEQUE: ChequeInput = {
  chequeNumber: '',
  bankCode: '',
  photoUrl: null,
  chequeDate: '',
  dueDate: '',
};

interface ChequeFieldsProps {
  /** The host's `useForm`, whose values hold the cheque's. */
  form: {
    values: ChequeInput;
    set(changes: Partial<ChequeInput>): void;
    errorAt(path: string): { error?: string };
  };
  banks: readonly ChequeBank[];
  readOnly?: boolean;
  autoFocus?: boolean;
}

/** What is written on a cheque, wherever one is taken. */
export function ChequeFields({ form, banks, readOnly, autoFocus }: ChequeFieldsProps) {
  const { values } = form;
  const [photoError, setPhotoError] = useState<string | null>(null);
  useChequePhotoUpload(values.photoUrl, (photoUrl) => form.set({ photoUrl }));
  // Gives a field its error, value and setter by name. `photoUrl` is excluded because it is set
  // from a picture through `attach`.
  const field = (name: Exclude<keyof ChequeInput, 'photoUrl'>) => ({
    ...form.errorAt(name),
    value: values[name] ?? '',
    onChange: (value: string) => form.set({ [name]: value }),
  });

  // Takes a function and not a blob, so that a failure to fetch the picture is handled together
  // with a failure to decode it. Either one shows the message and also clears the photo that was
  // there before.
  async function attach(read: () => Promise<Blob>) {
    const photoUrl = await attempt('[Cheques] Could not read the photo', async () => chequePhotoUrl(await read()));
    setPhotoError(photoUrl ? null : 'This picture could not be read');
    form.set({ photoUrl });
  }

  async function takePhoto() {
    const uri = await pickChequePhotoUri('camera');
    if (!uri) return;
    await attach(async () => (await fetch(uri)).blob());
    // Must wait for `attach`, which fetches from this address. Leaving the camera without a
    // picture returns earlier and keeps the present photo.
    URL.revokeObjectURL(uri);
  }

  return (
    <div className={styles.cheque}>
      <TextField
        label="Cheque number"
        placeholder={CHEQUE_NUMBER_PLACEHOLDER}
        inputMode="numeric"
        autoFocus={autoFocus}
        readOnly={readOnly}
        {...field('chequeNumber')}
      />
      <SelectField
        label="Bank"
        options={banks.map(({ code, name }) => ({ id: code, label: name }))}
        {...field('bankCode')}
      />
      <DatePickerField
        label="Cheque date"
        readOnly={readOnly}
        {...field('chequeDate')}
        // Most cheques are due on their own date.
        onChange={(chequeDate) =>
          form.set({ chequeDate, ...(values.dueDate === values.chequeDate && { dueDate: chequeDate }) })
        }
      />
      <DatePickerField label="Due date" readOnly={readOnly} {...field('dueDate')} />
      <Stack gap="xs" align="start" className={styles.photo}>
        <PhotoField
          label="Photo (optional)"
          src={values.photoUrl}
          error={photoError}
          onPick={([file]) => attach(async () => file)}
          onRemove={() => form.set({ photoUrl: null })}
        />
        <LinkButton disabled={readOnly} onPress={takePhoto}>
          Take photo
        </LinkButton>
      </Stack>
    </div>
  );
}
