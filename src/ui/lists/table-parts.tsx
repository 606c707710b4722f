import { Pressable } from '../controls/button.tsx';
import { Icon } from '../controls/icon.tsx';
import { Checkbox } from '../controls/toggles.tsx';
import styles from './data-table.module.css';
import { type GroupHead, RowExpansion } from './table-groups.ts';

export interface Selection<Row> {
  /** The keys of the ticked rows. Those that a search hides stay ticked. */
  keys: ReadonlySet<string>;
  onChange(keys: Set<string>): void;
  /** Names a row's checkbox for screen readers. */
  nameOf(row: Row): string;
  /** The others' boxes are disabled. */
  canTick?(row: Row): boolean;
}

export function withKeys(all: ReadonlySet<string>, keys: readonly string[], included: boolean): Set<string> {
  const next = new Set(all);
  for (const key of keys) {
    if (included) next.add(key);
    else next.delete(key);
  }
  return next;
}

interface TickProps {
  selection: Pick<Selection<unknown>, 'keys' | 'onChange'>;
  /** The rows that it ticks: one, or all. */
  keys: readonly string[];
  label: string;
}

export function Tick({ selection, keys, label }: TickProps) {
  const ticked = keys.filter((key) => selection.keys.has(key)).length;
  return (
    // biome-ignore lint/a11y/noLabelWithoutControl: the checkbox is inside
    <label className={styles.tick}>
      <Checkbox
        aria-label={label}
        disabled={keys.length === 0}
        checked={ticked > 0 && ticked === keys.length}
        indeterminate={ticked > 0 && ticked < keys.length}
        onChange={(checked) => selection.onChange(withKeys(selection.keys, keys, checked))}
      />
    </label>
  );
}

export function GroupTitle({ head, onFold }: { head: GroupHead; onFold?: (head: GroupHead) => void }) {
  if (head instanceof RowExpansion) return head.content;
  if (!onFold) return <div className={styles.group}>{head.content}</div>;
  return (
    <Pressable className={styles.group} aria-expanded={head.open} onPress={() => onFold(head)}>
      <Icon name={head.open ? 'chevron-down' : 'chevron-forward'} size={16} />
      {head.content}
    </Pressable>
  );
}
