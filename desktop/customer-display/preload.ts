/*
 * Gives the customer display page one function, onUpdate, through which it hears each state the
 * main process sends. What listen returns is handed on to the page.
 */
import { contextBridge } from 'electron';
import type { CustomerDisplayApi } from '#platform/bridge/api.ts';
import { IPC_CHANNELS } from '#platform/bridge/channels.ts';
import type { CustomerDisplayState } from '#platform/bridge/payloads.ts';
import { listen } from '../bridge/listen.ts';

const api: CustomerDisplayApi = {
  onUpdate(callback) {
    if (typeof callback !== 'function') return () => {};
    return listen(IPC_CHANNELS.CUSTOMER_DISPLAY_UPDATE, (state: CustomerDisplayState) => {
      // A state that cannot be drawn is logged here, and the listener stays for the next one.
      try {
        callback(state);
      } catch (error) {
        console.error('[Customer display] Could not show the update:', error);
      }
    });
  },
};

contextBridge.exposeInMainWorld('customerDisplayAPI', api);
