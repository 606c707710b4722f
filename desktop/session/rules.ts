/*
 * Decides what Electron's default session lets pages do: which serial port they get, which
 * permissions and device types are granted, and how response headers are rewritten. Permission
 * requests and permission checks share `isGranted`, so the two agree for the same asker. Ports and
 * headers are passed on to `chooseSerialPort` and `rewriteResponse`.
 */
import { session } from 'electron';
import { getDesktopHostRendererOrigin } from '../environment.ts';
import { rewriteResponse } from './response-headers.ts';
import { chooseSerialPort } from './serial-chooser.ts';

const PERMISSIONS = new Set(['media', 'mediaKeySystem', 'serial', 'persistent-storage']);
/** For the till alone: its "Copy" buttons, and a cloud on the shop's own network or on this computer. */
const TILL_PERMISSIONS = new Set([
  'clipboard-sanitized-write',
  'local-network',
  'local-network-access',
  'loopback-network',
]);
const DEVICE_TYPES = new Set(['camera', 'microphone', 'serial']);

const isGranted = (permission: string, askerUrl: string): boolean =>
  PERMISSIONS.has(permission) ||
  (TILL_PERMISSIONS.has(permission) && `${askerUrl}/`.startsWith(`${getDesktopHostRendererOrigin()}/`));

export function installSessionRules(): void {
  const { defaultSession } = session;
  defaultSession.on('select-serial-port', (event, ports, _page, answer) => {
    // The choice arrives later, from a promise, so Electron's own default has to be cancelled
    // before this listener returns.
    event.preventDefault();
    void chooseSerialPort(ports).then(answer);
  });
  defaultSession.setPermissionRequestHandler((_page, permission, answer, { requestingUrl }) =>
    answer(isGranted(permission, requestingUrl)),
  );
  defaultSession.setPermissionCheckHandler((_page, permission, origin) => isGranted(permission, origin));
  defaultSession.setDevicePermissionHandler(({ deviceType }) => DEVICE_TYPES.has(deviceType));
  defaultSession.webRequest.onHeadersReceived((received, deliver) =>
    deliver(rewriteResponse(received, getDesktopHostRendererOrigin())),
  );
}
