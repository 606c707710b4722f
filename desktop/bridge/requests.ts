import { type IpcMainEvent, type IpcMainInvokeEvent, ipcMain } from 'electron';
import type { IpcChannel } from '#platform/bridge/channels.ts';
import type { Failed } from '#platform/bridge/payloads.ts';
import { getDesktopHostRendererOrigin } from '../environment.ts';
import { asRecord, asText, messageOf } from '../values.ts';
import { getMainWindow } from '../window/current.ts';

/** Arguments arrive as `unknown`: each handler checks its own. */
type Handler = (...args: unknown[]) => unknown;

/** A link can take the main window to a stranger's page, and the bridge script goes there with it. */
const isFromTill = ({ sender, senderFrame }: IpcMainEvent | IpcMainInvokeEvent): boolean =>
  sender === getMainWindow()?.webContents && senderFrame?.origin === getDesktopHostRendererOrigin();

export function handleRequest(channel: IpcChannel, handler: Handler): void {
  ipcMain.handle(channel, async (event, ...args) => {
    if (!isFromTill(event)) throw new Error('Only the till may use the bridge');
    try {
      return await handler(...args);
    } catch (error) {
      console.error(`[Bridge] ${channel} failed:`, error);
      return { failure: { message: messageOf(error), code: asText(asRecord(error).code) } } satisfies Failed;
    }
  });
}

export function handleNotice(channel: IpcChannel, handler: Handler): void {
  ipcMain.on(channel, (event, ...args) => {
    if (isFromTill(event)) handler(...args);
  });
}
