/*
 * Lists a table's columns as checkboxes in a popover. It holds no state: a tick hands the whole
 * new list of keys to `onChange`, and the owner passes it back as `value`.
 */
import { Button } from '../controls/button.tsx';
import { Checkbox } from '../controls/toggles.tsx';
import { Popover } from '../overlays/popover.tsx';

interface ColumnPickerProps {
  columns: readonly { key: string; label: string }[];
  /** The keys of the columns that show: a table's `visibleColumns`. */
  value: readonly string[];
  onChange: (keys: string[]) => void;
}

/** The first column names the row, and always stays. */
export function ColumnPicker({ columns, value, onChange }: ColumnPickerProps) {
  // Built from `columns`, so the keys come in column order: with columns a, b, c and a value of c,
  // a, ticking b gives a, b, c.
  const choose = (key: string, shown: boolean) =>
    onChange(columns.map((column) => column.key).filter((other) => (other === key ? shown : value.includes(other))));
  return (
    <Popover
      label="Columns"
      trigger={<Button size="chrome" variant="secondary" icon="options-outline" title="Columns" />}
    >
      {columns.map(({ key, label }, index) => (
        <Checkbox
          key={key}
          label={label}
          checked={value.includes(key)}
          disabled={index === 0}
          onChange={(shown) => choose(key, shown)}
        />
      ))}
    </Popover>
  );
}
