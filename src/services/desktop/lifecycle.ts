/*
 * Ties the host's close question and its menu to the page. A menu choice goes out first as a
 * window event and then runs its reaction, if it has one. A module flag keeps a second install
 * from subscribing twice.
 */
import type { MenuAction, MenuActionMessage } from '#platform/bridge/payloads.ts';
import { getDesktopHostApi } from '#platform/runtime.ts';
import { printTestPage, reconnectPrinterAndTell } from '#services/printing/triggers.ts';
import { forceSync } from '#services/sync/engine/force-sync.ts';
import { confirmClose } from './confirm-close.ts';

/** The window event that carries every choice from the host's menu. */
export const DESKTOP_HOST_MENU_EVENT = 'vuno:desktop-host-menu';

/**
 * An action without an entry here still reaches the listeners of the window event.
 */
const REACTIONS: Partial<Record<MenuAction, { name: string; run(): Promise<unknown> }>> = {
  'force-sync': { name: 'Force sync', run: forceSync },
  'print-test': { name: 'Print test', run: printTestPage },
  'printer-reconnect': { name: 'Printer reconnect', run: reconnectPrinterAndTell },
};

export async function handleDesktopHostMenuAction(message: MenuActionMessage): Promise<void> {
  if (!message?.action) return;
  globalThis.window?.dispatchEvent(new CustomEvent(DESKTOP_HOST_MENU_EVENT, { detail: message }));
  const reaction = REACTIONS[message.action];
  // A failed reaction is only logged, so the host's menu callback does not reject.
  await reaction?.run().catch((error) => console.warn(`[DesktopHostLifecycle] ${reaction.name} failed:`, error));
}

let installed = false;

/** Answers the host's close question and its menu; returns the function that stops both. */
export function installDesktopHostLifecycle(): () => void {
  const host = getDesktopHostApi();
  if (!host || installed) return () => {};
  installed = true;
  const subscriptions = [host.onBeforeClose(confirmClose), host.onMenuAction(handleDesktopHostMenuAction)];
  return () => {
    installed = false;
    // Emptying the list while reading it means that a repeated call has nothing left to
    // unsubscribe.
    for (const unsubscribe of subscriptions.splice(0)) unsubscribe();
  };
}
