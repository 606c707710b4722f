/*
 * Keeps unsaved outlet entries apart from the loaded data and works out from both what to show and
 * whether anything changed. useEdits does this for one object; useOutletDraft uses it twice, for
 * the form and for the lists, and offers the pair as one draft. A caller saves the draft's values
 * first and calls forgetSaved after that.
 */
import { useState } from 'react';
import { useOpened } from '#features/shared/use-opened.ts';
import { isSame, type OutletForm } from '#services/merchant/outlet-config/form.ts';
import type { HydratedOutlet } from '#services/merchant/outlet-config/hydrate.ts';
import type { PaymentOption } from '#services/merchant/outlet-config/payment-options.ts';

export interface FormProps {
  form: OutletForm;
  onChange(changes: Partial<OutletForm>): void;
}

/**
 * What was typed, laid over what was loaded. The outlet can be read again (a retry, the network's return) without
 * losing an entry, and what nobody touched follows the cloud.
 */
export function useEdits<Values extends object>(loaded: Values) {
  const [edits, setEdits] = useState<Partial<Values>>({});
  const keep = (keeps: (name: keyof Values, value: unknown) => boolean, all: Partial<Values>) =>
    Object.fromEntries(
      Object.entries(all).filter(([name, value]) => keeps(name as keyof Values, value)),
    ) as Partial<Values>;
  const differs = (name: keyof Values, value: unknown) => !isSame(value, loaded[name]);
  return {
    values: { ...loaded, ...edits },
    dirty: Object.keys(keep(differs, edits)).length > 0,
    // Typing the loaded value back removes the entry: with "A" loaded, setting "B" and then "A"
    // leaves no edits, and dirty is false again.
    set: (changes: Partial<Values>) => setEdits((before) => keep(differs, { ...before, ...changes })),
    discard: () => setEdits({}),
    /** Forgets what a save sent. What was typed while it ran stays. */
    forget: (saved: Partial<Values>) => setEdits((now) => keep((name, value) => !isSame(value, saved[name]), now)),
  };
}

/**
 * Returns a new array in which only the matching option is replaced. An unknown id changes
 * nothing.
 */
export const toggleOption = <Id extends string>(options: PaymentOption<Id>[], id: Id): PaymentOption<Id>[] =>
  options.map((option) => (option.id === id ? { ...option, enabled: !option.enabled } : option));

export function useOutletDraft(loaded: HydratedOutlet) {
  const { payments, posPayments, accountPayments, warehouseIds, supplierIds } = loaded;
  const form = useEdits(loaded.form);
  const lists = useEdits({ payments, posPayments, accountPayments, warehouseIds, supplierIds });
  const dirty = form.dirty || lists.dirty;
  const { store } = useOpened(loaded, dirty);
  return {
    loaded: { ...loaded, store },
    form: form.values,
    onChange: form.set,
    lists: lists.values,
    setLists: lists.set,
    dirty,
    discard() {
      form.discard();
      lists.discard();
    },
    // The values are those of the render that built this draft. Called on the draft that was sent,
    // it keeps whatever was typed later.
    forgetSaved() {
      form.forget(form.values);
      lists.forget(lists.values);
    },
  };
}

export type OutletDraft = ReturnType<typeof useOutletDraft>;
