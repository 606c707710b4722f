import { desktopHooks } from '#services/desktop/hooks.ts';
import { forceReconnectPrinter, printTestPage, resumePrintQueue } from '#services/printing/triggers.ts';
import { engineHooks } from '#services/sync/engine/hooks.ts';

export function wirePrinting(): void {
  desktopHooks.hang({ printTestPage, forceReconnectPrinter });
  engineHooks.hang({ forceReconnectPrinter });
  void resumePrintQueue();
}
