/*
 * Edits the note of an order that is delivered later, kept as checkout.note in the cart store. The
 * button shows the saved note or a prompt, and the sheet works on a draft that reaches the store
 * only through Save, so closing it otherwise drops the edit.
 */
import { useState } from 'react';
import { setCheckout } from '#services/till/cart/prices.ts';
import { useCartStore } from '#state/cart-store.ts';
import { Button, Sheet, TextArea } from '#ui/index.ts';

function NoteSheet({ onClose }: { onClose(): void }) {
  // Read once without subscribing, so a change in the store cannot overwrite what is being typed.
  const [note, setNote] = useState(useCartStore.getState().checkout.note ?? '');
  function save(): void {
    // A note of nothing but spaces is saved as empty, and the button then shows its prompt again.
    setCheckout({ note: note.trim() });
    onClose();
  }
  const footer = <Button title="Save note" type="submit" />;
  return (
    <Sheet visible title="Note for this order" width={400} footer={footer} onSubmit={save} onClose={onClose}>
      <TextArea
        label="When and where"
        hint="Whoever packs and delivers it reads this in Orders."
        placeholder="Tomorrow before 9, blue gate"
        autoFocus
        maxLength={500}
        value={note}
        onChange={setNote}
      />
    </Sheet>
  );
}

/** In a sheet, since the keys of the checkout choose tenders. */
export function OrderNote({ disabled }: { disabled?: boolean }) {
  const { fulfillmentMode, note } = useCartStore((cart) => cart.checkout);
  const [open, setOpen] = useState(false);
  if (fulfillmentMode !== 'deliver_later') return null;
  return (
    <>
      <Button
        variant="ghost"
        size="sm"
        icon="create-outline"
        title={note || 'When? Add a note'}
        disabled={disabled}
        onPress={() => setOpen(true)}
      />
      {open && <NoteSheet onClose={() => setOpen(false)} />}
    </>
  );
}
