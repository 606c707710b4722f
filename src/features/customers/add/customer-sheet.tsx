import type { ReactNode } from 'react';
import { Button, type Form, Sheet } from '#ui/index.ts';

interface CustomerSheetProps {
  title: string;
  saveTitle: string;
  form: Pick<Form<object>, 'busy' | 'dirty' | 'submit'>;
  onClose(): void;
  children: ReactNode;
}

/** The frame in which a customer is added or edited. A press beside it loses nothing that was typed. */
export const CustomerSheet = ({ title, saveTitle, form, onClose, children }: CustomerSheetProps) => (
  <Sheet
    visible
    title={title}
    width={560}
    busy={form.busy}
    closeOnBackdrop={!form.dirty}
    onClose={onClose}
    onSubmit={form.submit}
    footer={
      <>
        <Button title="Cancel" variant="secondary" disabled={form.busy} onPress={onClose} />
        <Button title={saveTitle} type="submit" loading={form.busy} />
      </>
    }
  >
    {children}
  </Sheet>
);
