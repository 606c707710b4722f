/*
 * Opens what the kit can lay over a page: sheets, a confirmation, an action sheet, a menu, a
 * popover, a tooltip and toasts. One state value decides which of the sheets or the confirmation
 * is open, while the others are opened by a call or by their own trigger. It also pushes
 * addresses, so that layers can be tried together with navigation.
 */
import { useState } from 'react';
import { router, uncheckedPath, useAddress } from '#platform/navigation.ts';
import {
  AnchoredMenu,
  Button,
  ConfirmModal,
  confirm,
  IconButton,
  type MenuItem,
  Popover,
  SearchableSelect,
  Sheet,
  Switch,
  showActionSheet,
  showErrorToast,
  showInfoToast,
  showSuccessToast,
  showWarningToast,
  TextField,
  Tooltip,
} from '../../index.ts';
import { Line, Specimen } from '../specimen.tsx';

const TOWNS = ['Accra', 'Kumasi', 'Tamale'].map((label) => ({ id: label, label }));

/**
 * Each item acts through its own onPress. The separator needs only a key, and Export shows how a
 * disabled item looks.
 */
const SALE_ACTIONS: MenuItem[] = [
  { key: 'print', label: 'Print receipt', icon: 'print-outline', onPress: () => showInfoToast('Saved to Print Queue') },
  {
    key: 'return',
    label: 'Return items',
    icon: 'swap-horizontal-outline',
    onPress: () => showErrorToast('Finish this payment first.'),
  },
  { key: 'rule', type: 'separator' },
  {
    key: 'export',
    label: 'Export',
    icon: 'download-outline',
    disabled: true,
    onPress: () => showSuccessToast('Exported'),
  },
];

/**
 * Only Skip has a handler. Set up now and Cancel carry out nothing further here.
 */
const askAboutPasscode = () =>
  showActionSheet('Skip Passcode Setup?', 'You can set up offline passcode later from settings.', [
    { text: 'Set up now' },
    { text: 'Skip', style: 'destructive', onPress: () => showWarningToast('No passcode yet') },
    { text: 'Cancel', style: 'cancel' },
  ]);

/**
 * Reads the address when called, not when rendered, so it works from the current one. The existing
 * query goes along in the path, which keeps settings such as theme=dark while page is added.
 */
function turnTo(page: string): void {
  const { pathname, search } = useAddress.getState();
  router.push({ pathname: uncheckedPath(pathname + search), params: { page } });
}

export default function Layers() {
  // A single value instead of three booleans, so two of these layers can't be open at once.
  const [open, setOpen] = useState<'sheet' | 'side' | 'confirm' | null>(null);
  // Lives here and not in a layer, so the text outlasts closing, and the popover and the side
  // sheet edit the same note.
  const [note, setNote] = useState('');
  const close = () => setOpen(null);
  // Taken from the address and not from local state, so it changes whenever the address does.
  // Without a page parameter it is null, and the output reads first.
  const page = useAddress(({ search }) => new URLSearchParams(search).get('page'));
  // The side sheet and the confirmation stay in the tree and are switched by visible, whereas the
  // customer sheet is mounted only while open. The popover hands its content a done callback,
  // which the note field calls on Enter.
  return (
    <Specimen
      title="What floats"
      about="A sheet for a short task, a question for a decision, a toast for news that needs no answer."
    >
      <Line>
        <Button variant="secondary" title="Sheet" onPress={() => setOpen('sheet')} />
        <Button variant="secondary" title="Side sheet" onPress={() => setOpen('side')} />
        <Button variant="secondary" title="Confirm" onPress={() => setOpen('confirm')} />
        <Button variant="secondary" title="Action sheet" onPress={askAboutPasscode} />
        <AnchoredMenu items={SALE_ACTIONS}>
          <Button variant="secondary" title="Menu" />
        </AnchoredMenu>
        <Popover label="Line note" trigger={<Button variant="secondary" title="Popover" />}>
          {(done) => <TextField label="Note for the packer" value={note} onChange={setNote} onEnter={done} />}
        </Popover>
        <Tooltip text="Pause this sale" showOnPress>
          <IconButton icon="pause-outline" label="Pause sale" />
        </Tooltip>
        <Button variant="ghost" title="Another page" onPress={() => turnTo('second')} />
        <output aria-label="Page">{page ?? 'first'}</output>
      </Line>
      <Line>
        <Button variant="ghost" title="Success" onPress={() => showSuccessToast('Cash drawer opened')} />
        <Button variant="ghost" title="Info" onPress={() => showInfoToast('Saved to Print Queue')} />
        <Button variant="ghost" title="Warning" onPress={() => showWarningToast('Could not open cash drawer')} />
        <Button variant="ghost" title="Error" onPress={() => showErrorToast('The receipt was not printed.')} />
      </Line>
      <Sheet visible={open === 'side'} placement="side" title="Filters" onClose={close}>
        <TextField label="Note contains" value={note} onChange={setNote} />
      </Sheet>
      {open === 'sheet' && <CustomerSheet onClose={close} />}
      <ConfirmModal
        visible={open === 'confirm'}
        icon="trash-outline"
        title="Clear Cart?"
        message="This will remove all items from the cart. This action cannot be undone."
        confirmText="Clear Cart"
        confirmStyle="destructive"
        onConfirm={close}
        onCancel={close}
      />
    </Specimen>
  );
}

/**
 * Its fields are local state and it is unmounted on closing, so each opening starts empty. The
 * caller must stop rendering it in onClose, because visible is always set here.
 */
function CustomerSheet({ onClose }: { onClose(): void }) {
  const [name, setName] = useState('');
  const [town, setTown] = useState<string | null>(null);
  // Set by hand with the switch in the sheet, to try the working state without real work. The
  // sheet and the Save button both follow it.
  const [busy, setBusy] = useState(false);

  // Closes first, then reports, then moves to another address. The name is still at hand after
  // closing, since this function holds the value from its render.
  function save() {
    onClose();
    showSuccessToast(`Saved ${name}`);
    turnTo('saved');
  }

  // Waits for the answer to a second layer on top of the sheet. Unless it is confirmed, the sheet
  // stays open with what was typed.
  async function discard() {
    if (await confirm('Discard customer?', 'What you typed is lost.', { confirmText: 'Discard', destructive: true }))
      onClose();
  }

  return (
    <Sheet
      visible
      title="New customer"
      subtitle="To sell on account or deliver later"
      busy={busy}
      onClose={onClose}
      onSubmit={save}
      footer={
        <>
          <Button variant="secondary" title="Discard" onPress={discard} />
          <Button type="submit" title="Save" loading={busy} />
        </>
      }
    >
      <TextField label="Name" autoFocus value={name} onChange={setName} />
      <SearchableSelect label="Town" options={TOWNS} value={town} onChange={setTown} />
      <Switch label="Busy" hint="Nothing closes a sheet while it works" checked={busy} onChange={setBusy} />
    </Sheet>
  );
}
