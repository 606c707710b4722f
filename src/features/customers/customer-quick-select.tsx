/*
 * Shows a sheet with two faces, a customer search and a short form for a new customer, and whether
 * the form is open decides between them. The button for a new customer, or Enter on a search
 * without a match, leads to the form or to the caller's own way of adding. The search and the form
 * hook are both given the same choose function, which reports the customer, closes the sheet and
 * clears what was typed.
 */
import { useState } from 'react';
import type { Customer } from '#services/customers/types.ts';
import { Button, cx, PhoneField, Sheet, TextField } from '#ui/index.ts';
import styles from './customer-quick-select.module.css';
import { CustomerSearch } from './customer-search.tsx';
import { useQuickCreate } from './use-quick-create.ts';

export interface CustomerQuickSelectProps {
  visible: boolean;
  storeId: string;
  currencyCode: string;
  currentCustomer?: Pick<Customer, 'id'> | null;
  onSelect(customer: Customer): void;
  onClose(): void;
  /** The caller's own way to add a customer, for where `allowQuickCreate` is off. False: it can't be had now. */
  onAddNew?(searchText: string): Promise<boolean>;
  /** Hides the walk-in customer, for a sale that must name somebody. */
  excludeDefault?: boolean;
  /**
   * Wins over `onAddNew`: when both are given, the form opens and the caller's function isn't
   * called.
   */
  allowQuickCreate?: boolean;
  title?: string;
  closeOnBrowserBack?: boolean;
}

/** Picks the customer of a sale, or adds one, without leaving the sale. What was typed waits until one is chosen. */
export function CustomerQuickSelect(props: CustomerQuickSelectProps) {
  const { storeId, excludeDefault = false, title = 'Select Customer' } = props;
  const [text, setText] = useState('');
  // Handing over choose before its body works because function declarations are hoisted. It
  // touches the form only when called, by which time the form exists.
  const form = useQuickCreate(storeId, choose);
  const draft = form.isOpen ? form.values : null;
  const { allowQuickCreate, onAddNew } = props;
  const mayAdd = allowQuickCreate || onAddNew;

  async function addNew() {
    // True from the caller means that they have taken over, and nothing more happens here. On
    // false the form opens with the typed text after all.
    if (allowQuickCreate || !(await onAddNew?.(text))) form.open(text);
  }

  function onClose() {
    form.cancel();
    props.onClose();
  }

  function choose(customer: Customer) {
    props.onSelect(customer);
    onClose();
    setText('');
    form.forget();
  }

  // Must stay below the hooks, which React needs in the same order in each render. Hiding by null
  // also keeps the component mounted, so the typed text survives.
  if (!props.visible) return null;

  // Save has no press handler: as a submit button it goes through the sheet's onSubmit.
  const footer = draft ? (
    <>
      <Button title="Cancel" variant="secondary" disabled={form.busy} onPress={form.cancel} />
      <Button title="Save customer" type="submit" unfinished={!form.isFilled} loading={form.busy} />
    </>
  ) : (
    mayAdd && <Button title="New customer" icon="add" variant="outline" onPress={addNew} />
  );

  return (
    <Sheet
      visible
      onClose={onClose}
      closeOnBrowserBack={props.closeOnBrowserBack}
      onSubmit={form.submit}
      busy={form.busy}
      title={draft ? 'New customer' : title}
      width={520}
      flush={!draft}
      className={cx(!draft && styles.sheet)}
      footer={footer}
    >
      {draft ? (
        <>
          <TextField label="Name" required autoCapitalize="words" autoFocus={!draft.name} {...form.field('name')} />
          <PhoneField label="Phone" required autoFocus={Boolean(draft.name)} {...form.field('phone')} />
        </>
      ) : (
        <CustomerSearch
          storeId={storeId}
          currencyCode={props.currencyCode}
          currentId={props.currentCustomer?.id}
          excludeDefault={excludeDefault}
          text={text}
          onText={setText}
          onChoose={choose}
          onNobody={mayAdd && addNew}
        />
      )}
    </Sheet>
  );
}
