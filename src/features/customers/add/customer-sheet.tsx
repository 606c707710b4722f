/*
 * Frames a customer form in a sheet with Cancel and save buttons, leaving the fields and the
 * saving to its caller.
 */
import type { ReactNode } from 'react';
import { Button, confirmLeave, type Form, Sheet } from '#ui/index.ts';

interface CustomerSheetProps {
  title: string;
  saveTitle: string;
  /**
   * Only what the frame uses, so forms with different drafts can share it.
   */
  form: Pick<Form<object>, 'busy' | 'dirty' | 'submit'>;
  onClose(): void;
  children: ReactNode;
}

/** The frame in which a customer is added or edited. */
export function CustomerSheet({ title, saveTitle, form, onClose, children }: CustomerSheetProps) {
  // Cancel and the sheet's own closing both come through here, so neither skips confirmLeave.
  const close = () => confirmLeave(form.dirty, onClose);
  return (
    <Sheet
      visible
      title={title}
      width={560}
      busy={form.busy}
      onClose={close}
      onSubmit={form.submit}
      footer={
        <>
          <Button title="Cancel" variant="secondary" disabled={form.busy} onPress={close} />
          <Button title={saveTitle} type="submit" loading={form.busy} />
        </>
      }
    >
      {children}
    </Sheet>
  );
}
