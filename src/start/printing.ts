import { durableKeyRestored } from '#platform/durable-storage.ts';
import { STORAGE_KEYS } from '#services/printing/settings.ts';
import { forceReconnectPrinter, resumePrinting } from '#services/printing/triggers.ts';
import { engineHooks } from '#services/sync/engine/hooks.ts';

export function wirePrinting(): void {
  engineHooks.hang({ forceReconnectPrinter });
  durableKeyRestored.subscribe((key) => key === STORAGE_KEYS.PRINTERS && resumePrinting());
  void resumePrinting();
}
