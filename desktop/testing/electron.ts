// What the host gets for "electron" where Electron can't be had: the names it uses, on an installed Chromium.
export { app } from './app.ts';
export { BrowserWindow } from './browser-window.ts';
export { ipcMain } from './ipc-main.ts';
export { dialog, Menu, nativeImage, powerMonitor, screen, shell } from './machine.ts';
export { net, protocol, session } from './session.ts';
