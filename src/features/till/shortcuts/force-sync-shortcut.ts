/*
 * Binds the forced sync to its shortcut while mounted, over dialogs too, and draws nothing.
 */
import { attempt } from '#lib/attempt.ts';
import { forceSync } from '#services/sync/engine/force-sync.ts';
import { useShortcut } from './use-shortcut.ts';

export function ForceSyncShortcut(): null {
  useShortcut('forceSync', () => attempt('[KeyboardShortcuts] Force sync failed', forceSync), { inDialog: true });
  return null;
}
