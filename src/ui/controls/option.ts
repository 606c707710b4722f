import type { IconName } from './icon.tsx';

/** One of the things that tabs, segments, choices and selects offer. */
export interface Option<Id extends string = string> {
  id: Id;
  label: string;
  /** A second, quieter line. Searches look at it too. */
  meta?: string;
  /** In a searchable list: a figure at the end, and short tags under the label. */
  hint?: string;
  chips?: readonly string[];
  icon?: IconName;
  /** Null while it is being counted. */
  count?: number | null;
  disabled?: boolean;
}

export interface OneOfProps<Id extends string, Item = Option<Id>> {
  /** Names the group for a screen reader. */
  label: string;
  options: readonly Item[];
  value: Id | null;
  onChange(id: Id): void;
  disabled?: boolean;
  className?: string;
}
