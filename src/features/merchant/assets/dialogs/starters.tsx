// Dialogs that only start something: the work is done in another dialog, or on another screen.
import { useState } from 'react';
import type { AssetType } from '#services/merchant/assets/records.ts';
import { OUTLET_DISPLAY_NAME_MAX } from '#services/merchant/outlet-config/form.ts';
import { Button, ListRow, Sheet, Text, TextField } from '#ui/index.ts';
import { ASSET_TYPE_META, AssetTypeIcon } from '../asset-types.tsx';

/**
 * The second button carries no handler. Being a submit button, it sets off the onSubmit of its
 * sheet, so a sheet with this footer has to pass one.
 */
const footerOf = (title: string, onClose: () => void) => (
  <>
    <Button variant="secondary" title="Cancel" onPress={onClose} />
    <Button type="submit" title={title} />
  </>
);

/**
 * Offers the types it is given, in that order; which ones to offer is for the caller to decide.
 */
export function PickAssetTypeSheet(props: { types: AssetType[]; onClose(): void; onPick(type: AssetType): void }) {
  return (
    <Sheet visible flush width={420} title="What do you want to create?" closeLabel="Close" onClose={props.onClose}>
      {props.types.map((type) => (
        <ListRow
          key={type}
          showChevron
          leading={<AssetTypeIcon type={type} />}
          title={ASSET_TYPE_META[type].label}
          onPress={() => {
            // Closes before picking. If the caller holds the open dialog in one state, the other
            // order would let onClose wipe out the dialog that onPick has just opened.
            props.onClose();
            props.onPick(type);
          }}
        />
      ))}
    </Sheet>
  );
}

/**
 * The keys are the types CreateAssetModal accepts, each with its title and hint.
 */
const ELSEWHERE = {
  product: ['Create Product', 'Product creation uses the full Add Product form. Continue to open it.'],
  staff: ['Invite Staff', 'Staff invite uses the Team screen. Continue to open it.'],
};

export function CreateAssetModal(props: { type: keyof typeof ELSEWHERE; onClose(): void; onCreate(): void }) {
  const [title, hint] = ELSEWHERE[props.type];
  // Closes first for the same reason as the type picker: what onCreate opens must not be closed
  // again.
  function goOn() {
    props.onClose();
    props.onCreate();
  }
  return (
    <Sheet
      visible
      title={title}
      closeLabel="Close"
      onClose={props.onClose}
      onSubmit={goOn}
      footer={footerOf('Continue', props.onClose)}
    >
      <Text as="p">{hint}</Text>
    </Sheet>
  );
}

export function AddOutletModal({ onClose, onProvision }: { onClose(): void; onProvision(name: string): void }) {
  const [name, setName] = useState('');
  // A name of spaces alone is ignored and the sheet stays open. Otherwise the trimmed name is
  // passed on, so '  Osu ' arrives as 'Osu'.
  function provision() {
    if (!name.trim()) return;
    onClose();
    onProvision(name.trim());
  }
  return (
    <Sheet
      visible
      width={420}
      title="Provision New Outlet"
      onClose={onClose}
      onSubmit={provision}
      footer={footerOf('Provision Store', onClose)}
    >
      <TextField
        autoFocus
        label="Store Outlet Name"
        placeholder="e.g. Takoradi Harbor Branch"
        maxLength={OUTLET_DISPLAY_NAME_MAX}
        value={name}
        onChange={setName}
      />
    </Sheet>
  );
}
