/*
 * Takes files by a native file input, for documents or for a photo. `FileInput` turns the
 * browser's event into a non-empty list, `DropField` checks it against `accept` and then either
 * passes it on or shows a refusal. The two exported fields differ in what they draw inside the
 * zone. The picked files are not kept here: the caller gives back `fileName` or `src` to show
 * them.
 */
import { type ComponentProps, type ReactNode, useState } from 'react';
import { Icon } from '../controls/icon.tsx';
import { IconButton } from '../controls/icon-button.tsx';
import { Spinner } from '../controls/progress.tsx';
import { Field, type FieldProps, splitFieldProps } from './field.tsx';
import styles from './file-field.module.css';

interface PickProps {
  /** As for a file input: `.csv,text/csv` or `image/*`. */
  accept?: string;
  multiple?: boolean;
  /** Never empty. */
  onPick(files: [File, ...File[]]): void;
}

/** Browsers hold `accept` only as advice, and not at all against a drop. */
function isAccepted(file: File, accept: string | undefined): boolean {
  // `.CSV, text/csv` becomes `.csv` and `text/csv`. Without any kinds the result is nullish, and
  // every file is accepted below.
  const kinds = accept?.toLowerCase().match(/[^,\s]+/g);
  const fits = (kind: string) =>
    kind.startsWith('.') ? file.name.toLowerCase().endsWith(kind) : file.type.startsWith(kind.replace('*', ''));
  return kinds?.some(fits) ?? true;
}

function FileInput({ onPick, ...input }: PickProps & ComponentProps<'input'>) {
  return (
    <input
      {...input}
      type="file"
      onChange={({ target }) => {
        // Taken out of the live list before the reset below, which empties it.
        const [first, ...others] = target.files ?? [];
        // Emptied, so that the same file can be picked again.
        target.value = '';
        // A selection that comes back empty is not reported, which keeps the promise of `onPick`.
        if (first) onPick([first, ...others]);
      }}
    />
  );
}

export interface FileFieldProps extends FieldProps, PickProps {
  /** The name of what was picked. */
  fileName?: string | null;
  placeholder?: string;
  busy?: boolean;
  disabled?: boolean;
}

/**
 * `look` styles the wrapper; `beside` stands outside the zone, so that pressing it does not open
 * the file chooser.
 */
function DropField(props: FileFieldProps & { look?: string; beside?: ReactNode; children: ReactNode }) {
  const [field, { accept, multiple, onPick, busy, disabled, look, beside, children }] = splitFieldProps(props);
  const [refused, setRefused] = useState<File>();

  function pick(files: [File, ...File[]]) {
    // One unsupported file refuses the whole pick, and the first such file is named. A later pick
    // that passes clears the message.
    const wrong = files.find((file) => !isAccepted(file, accept));
    setRefused(wrong);
    if (!wrong) onPick(files);
  }

  // A refusal takes precedence over the caller's own error. While busy the input is disabled, so
  // no second pick can start.
  return (
    <Field {...field} bare error={refused ? `${refused.name} is not a supported kind of file` : field.error}>
      {(control) => (
        <div className={look}>
          <div className={styles.zone}>
            {busy ? <Spinner label="Working" /> : children}
            <FileInput {...control} accept={accept} multiple={multiple} disabled={disabled || busy} onPick={pick} />
          </div>
          {beside}
        </div>
      )}
    </Field>
  );
}

export function FileField({ fileName, placeholder = 'Choose a file, or drop it here', ...props }: FileFieldProps) {
  return (
    <DropField {...props}>
      <Icon name={fileName ? 'document-text-outline' : 'cloud-upload-outline'} size={24} />
      {fileName || placeholder}
    </DropField>
  );
}

export function PhotoField(props: Omit<FileFieldProps, 'fileName'> & { src?: string | null; onRemove?(): void }) {
  const { src, onRemove, placeholder = 'Add photo', ...field } = props;
  // Needs both a photo and a handler; otherwise nothing is drawn beside the zone.
  const remove = src && onRemove && (
    <IconButton
      icon="trash-outline"
      label="Remove photo"
      variant="danger"
      disabled={field.disabled || field.busy}
      onPress={onRemove}
    />
  );
  // `accept` stands before the spread, so a caller can narrow the kinds, say to `image/png`.
  return (
    <DropField accept="image/*" {...field} look={styles.photo} beside={remove}>
      {src ? (
        <img src={src} alt="" />
      ) : (
        <>
          <Icon name="camera-outline" size={24} />
          {placeholder}
        </>
      )}
    </DropField>
  );
}
