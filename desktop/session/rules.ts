import { session } from 'electron';
import { getDesktopHostRendererOrigin } from '../environment.ts';
import { rewriteResponse } from './response-headers.ts';
import { chooseSerialPort } from './serial-chooser.ts';

const PERMISSIONS = new Set(['media', 'mediaKeySystem', 'serial', 'persistent-storage']);
const DEVICE_TYPES = new Set(['camera', 'microphone', 'serial']);

export function installSessionRules(): void {
  const { defaultSession } = session;
  defaultSession.on('select-serial-port', (event, ports, _page, answer) => {
    event.preventDefault();
    void chooseSerialPort(ports).then(answer);
  });
  defaultSession.setPermissionRequestHandler((_page, permission, answer) => answer(PERMISSIONS.has(permission)));
  defaultSession.setPermissionCheckHandler((_page, permission) => PERMISSIONS.has(permission));
  defaultSession.setDevicePermissionHandler(({ deviceType }) => DEVICE_TYPES.has(deviceType));
  defaultSession.webRequest.onHeadersReceived((received, deliver) =>
    deliver(rewriteResponse(received, getDesktopHostRendererOrigin())),
  );
}
