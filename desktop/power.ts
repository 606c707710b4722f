/*
 * Passes sleep, wake, lock and unlock of the computer on to the page. Before sleep it also starts
 * closing the serial and network connections to the printers.
 */
import { powerMonitor } from 'electron';
import { IPC_CHANNELS } from '#platform/bridge/channels.ts';
import type { PowerEvent } from '#platform/bridge/payloads.ts';
import { addMainBreadcrumb } from './diagnostics/error-reports.ts';
import { closeAllPeripherals } from './printing/peripherals.ts';
import { sendToPage } from './window/current.ts';

const tellPage = (event: PowerEvent) => sendToPage(IPC_CHANNELS.APP_POWER_MONITOR, event);

export function forwardPowerEvents(): void {
  powerMonitor.on('suspend', () => {
    addMainBreadcrumb('desktop-host-suspend');
    // Not awaited: the page hears of the suspend at once, and a failed close is only logged.
    closeAllPeripherals().catch((error) => console.warn('[Power] Could not close the printers:', error));
    tellPage('suspend');
  });
  powerMonitor.on('resume', () => {
    addMainBreadcrumb('desktop-host-resume');
    tellPage('resume');
  });
  powerMonitor.on('lock-screen', () => tellPage('lock-screen'));
  powerMonitor.on('unlock-screen', () => tellPage('unlock-screen'));
}
