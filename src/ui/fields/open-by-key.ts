import type { KeyboardEvent } from 'react';

/** The keys of a closed `select` open it. By itself it would change to whatever a letter or an arrow stands for. */
export function openByKey(event: KeyboardEvent<HTMLSelectElement>): void {
  const select = event.currentTarget;
  const isArrow = event.key.startsWith('Arrow');
  if (event.ctrlKey || event.metaKey || !(isArrow || /^\S$/.test(event.key))) return;
  if (isArrow && !('showPicker' in select)) return;
  event.preventDefault();
  if (isArrow) select.showPicker();
}
