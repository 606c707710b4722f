/*
 * Loads the printing code at start if printers are stored, or later when their key is restored.
 * The engine's reconnect hook loads it on demand.
 */
import { durableKeyRestored, durableStorage } from '#platform/durable-storage.ts';
import { STORAGE_KEYS } from '#services/printing/settings.ts';
import { engineHooks } from '#services/sync/engine/hooks.ts';

const loadTriggers = () => import('#services/printing/triggers.ts');

/** Most devices that come to the sign-in have no printer. */
async function resumePrinting(): Promise<void> {
  if (durableStorage.getJson(STORAGE_KEYS.PRINTERS)) await (await loadTriggers()).resumePrinting();
}

export function wirePrinting(): void {
  engineHooks.hang({ forceReconnectPrinter: async () => (await loadTriggers()).forceReconnectPrinter() });
  // Any other restored key ends at the comparison and loads nothing.
  durableKeyRestored.subscribe((key) => key === STORAGE_KEYS.PRINTERS && resumePrinting());
  void resumePrinting();
}
