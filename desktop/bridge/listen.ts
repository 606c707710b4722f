import { ipcRenderer } from 'electron';
import type { IpcChannel } from '#platform/bridge/channels.ts';

/** For preload scripts. The callback gets the payload alone: the event would hand the page every channel. */
export function listen<Payload>(channel: IpcChannel, callback: (payload: Payload) => void): () => void {
  const listener = (_event: unknown, payload: Payload) => callback(payload);
  ipcRenderer.on(channel, listener);
  return () => void ipcRenderer.removeListener(channel, listener);
}
