/*
 * Fields that look like a select but open a sheet, one for a single outlet and one for several
 * warehouses. Both build on `Selector`, which keeps only whether the sheet is open; the chosen ids
 * stay with the caller. The sheet's content gets a `close` function and decides when to call it:
 * at once after picking an outlet, or on Done for warehouses.
 */
import { type ReactNode, useState } from 'react';
import { counted } from '#lib/quantity.ts';
import { toggled } from '#lib/values.ts';
import { Button, Checkbox, Choices, cx, Icon, Pressable, Sheet, Stack } from '#ui/index.ts';
import styles from './selectors.module.css';

interface Wording {
  /** Read out for the button. */
  name: string;
  title: string;
  subtitle?: string;
}

interface SelectorProps extends Wording {
  /** Null while nothing is chosen. */
  chosen: string | null;
  /**
   * Shown in place of `chosen` while that is null, with the unset style.
   */
  placeholder: string;
  children(close: () => void): ReactNode;
}

function Selector({ name, title, subtitle, chosen, placeholder, children }: SelectorProps) {
  const [visible, setVisible] = useState(false);
  const close = () => setVisible(false);
  return (
    <Stack grow>
      <Pressable
        aria-label={name}
        aria-haspopup="dialog"
        className={cx(styles.selector, !chosen && styles.unset)}
        onPress={() => setVisible(true)}
      >
        <span className="clip">{chosen ?? placeholder}</span>
        <Icon name="chevron-down" size={16} />
      </Pressable>
      <Sheet visible={visible} onClose={close} closeLabel="Dismiss" title={title} subtitle={subtitle}>
        {children(close)}
      </Sheet>
    </Stack>
  );
}

interface OutletSelectorProps extends Wording {
  outlets: readonly { id: string; name: string }[];
  value: string | null;
  onChange(id: string): void;
}

/**
 * The shown name is looked up by id, so a `value` that matches none of the outlets reads as
 * nothing chosen.
 */
export const OutletSelector = ({ outlets, value, onChange, ...wording }: OutletSelectorProps) => (
  <Selector {...wording} placeholder="Select outlet" chosen={outlets.find(({ id }) => id === value)?.name ?? null}>
    {(close) => (
      <Choices
        label={wording.title}
        options={outlets.map(({ id, name }) => ({ id, label: name }))}
        value={value}
        onChange={(id) => {
          // One pick completes the choice, so the sheet closes right after the caller has been
          // told.
          onChange(id);
          close();
        }}
      />
    )}
  </Selector>
);

interface WarehouseSelectorProps {
  warehouses: readonly { id: string; name: string; isDefault: boolean }[];
  value: string[];
  onChange(ids: string[]): void;
}

/**
 * Each tick is reported to the caller at once. Done only closes the sheet, and dismissing it takes
 * nothing back. The button counts the ids in `value`: with two it says two are selected, with none
 * it shows the placeholder.
 */
export const WarehouseSelector = ({ warehouses, value, onChange }: WarehouseSelectorProps) => (
  <Selector
    name="Select warehouses to link"
    title="Warehouses to link"
    subtitle="Tick all warehouses this shop can receive stock from."
    placeholder="Select warehouses"
    chosen={value.length > 0 ? `${counted(value.length, 'warehouse')} selected` : null}
  >
    {(close) => (
      <Stack gap="sm">
        {warehouses.map(({ id, name, isDefault }) => (
          <Checkbox
            key={id}
            label={isDefault ? `${name} (Default)` : name}
            checked={value.includes(id)}
            onChange={() => onChange(toggled(value, id))}
          />
        ))}
        <Button title="Done" aria-label="Done selecting warehouses" onPress={close} />
      </Stack>
    )}
  </Selector>
);
