/*
 * The sheet in which a shelf label is made or renamed. Submitting checks the name and the store,
 * looks for another label of that name, then writes and closes; each failed step throws, so the
 * sheet stays open with what was typed. Whether `label` was given decides between update and
 * create.
 */
import { useState } from 'react';
import { attempt } from '#lib/attempt.ts';
import { namesakeOf } from '#lib/trade/goods/shelf-labels.ts';
import { UserError } from '#lib/user-error.ts';
import { changedFields } from '#lib/values.ts';
import { categoryOnboardingService } from '#services/catalog/category-onboarding.ts';
import { categoryService, type ShelfLabel } from '#services/catalog/category-service.ts';
import { Button, FormError, Sheet, Stack, TextArea, TextField, useForm } from '#ui/index.ts';

interface ShelfLabelEditorProps {
  /** None for a new one. */
  label?: ShelfLabel;
  /**
   * Without it the sheet still opens, but saving is refused.
   */
  storeId: string | null | undefined;
  onClose(): void;
}

export function ShelfLabelEditor({ label, storeId, onClose }: ShelfLabelEditorProps) {
  // Held as state without a setter, so it stays what the sheet opened with even if `label` changes
  // meanwhile. An update is measured against it.
  const [opened] = useState({ name: label?.name ?? '', description: label?.description ?? '' });
  const form = useForm({
    initial: opened,
    async onSubmit(fields) {
      if (!fields.name.trim()) throw new FormError({ name: 'Shelf label name is required' });
      if (!storeId) throw new UserError('No store found');
      // This check stands before the `try`, or its message on the name field would be replaced by
      // the general one about a failed save.
      const namesake = namesakeOf(await categoryService.getAll(storeId), fields.name, label?.id);
      if (namesake) throw new FormError({ name: `There is a shelf label “${namesake.name}” already.` });
      try {
        // Only what differs from the opened values goes along with the id: with a new description
        // alone, the name is not sent.
        if (label) await categoryService.update({ id: label.id, ...changedFields(opened, fields) }, opened);
        else await categoryService.create({ storeId, ...fields });
      } catch (cause) {
        console.error('Error saving category:', cause);
        throw new UserError('Failed to save shelf label', { cause });
      }
      // The label stands: reporting a failure now would have it made a second time.
      const markDone = () => categoryOnboardingService.markSetupCompleted(storeId);
      // Only a first save of a label counts for the setup, so an edit leaves it alone.
      if (!label) await attempt('[CategoriesScreen] Could not mark the setup as completed:', markDone);
      onClose();
    },
  });
  return (
    <Sheet
      visible
      title={label ? 'Edit Shelf Label' : 'New Shelf Label'}
      busy={form.busy}
      onClose={onClose}
      onSubmit={form.submit}
      footer={
        <>
          <Button variant="secondary" title="Cancel" onPress={onClose} />
          <Button type="submit" title="Save" loading={form.busy} />
        </>
      }
    >
      <Stack>
        <TextField label="Name" required placeholder="e.g. Beverages" autoFocus {...form.field('name')} />
        <TextArea
          label="Description (Optional)"
          placeholder="e.g. Soft drinks and juices"
          {...form.field('description')}
        />
      </Stack>
    </Sheet>
  );
}
